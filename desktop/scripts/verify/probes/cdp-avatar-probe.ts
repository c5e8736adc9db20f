// For a developer: the avatar's radius rules as the style elements spell them, and what the page computes.
import { runCommand } from '../../command.ts'
import { type AvatarSelectors, runProbe } from './devtools.ts'

function probeAvatar({ avatarClass, railClass }: AvatarSelectors) {
  const css = [...document.querySelectorAll('style')].map((style) => style.textContent).join('')
  // Anchored at a brace, or a long run without a match would be searched again from each of its characters.
  const rule = new RegExp(`(?<=^|[{}])[^{}]*${avatarClass}[^{}]*\\{[^}]*border-radius[^}]*\\}`, 'g')
  const rules = (css.match(rule) ?? []).slice(0, 3).map((text) => text.slice(0, 160))

  function box(element: Element) {
    const { borderRadius, backgroundColor, width } = getComputedStyle(element)
    return { borderRadius, background: backgroundColor, width }
  }
  const avatar = document.querySelector(`.${railClass} .${avatarClass}`)
  const button = avatar?.closest('button')
  return {
    ruleCount: rules.length,
    rules,
    avatar: avatar && box(avatar),
    button: button ? { ...box(button), height: getComputedStyle(button).height } : null,
  }
}

await runCommand(() => runProbe('RULES:', 15_000, probeAvatar))
