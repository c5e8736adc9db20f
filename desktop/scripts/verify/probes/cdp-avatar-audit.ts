// For a developer: which loaded style rules give the rail's avatar its corner radius, and where each is from.
import { runCommand } from '../../command.ts'
import { type AvatarSelectors, runProbe } from './devtools.ts'

/**
 * Runs in the page, not in Node, which is why its helpers are nested in it. The result has to
 * survive `JSON.stringify`.
 */
function auditAvatar({ avatarClass, railClass }: AvatarSelectors) {
  const avatar = document.querySelector(`.${railClass} .${avatarClass}`)
  if (!avatar) return { error: 'avatar not rendered yet' }

  function styleRules(rules: CSSRuleList): CSSStyleRule[] {
    return [...rules].flatMap((rule) => {
      if ('cssRules' in rule && rule.cssRules instanceof CSSRuleList && rule.cssRules.length > 0) {
        return styleRules(rule.cssRules)
      }
      return rule instanceof CSSStyleRule ? [rule] : []
    })
  }
  function readableRules({ sheet }: LinkStyle): CSSStyleRule[] {
    try {
      return sheet ? styleRules(sheet.cssRules) : []
    } catch {
      return [] // A sheet of another origin.
    }
  }

  const owners = document.querySelectorAll<HTMLStyleElement | HTMLLinkElement>(
    'style, link[rel="stylesheet"]',
  )
  const radiusRules = [...owners].flatMap((owner) => {
    const source =
      owner instanceof HTMLLinkElement
        ? owner.getAttribute('href')
        : owner.dataset.pluginCss || 'runtime-cssinjs'
    // Both tests are plain substring matches: a longer class name that contains the avatar's also
    // counts, while a rule that sets just `border-top-left-radius` does not.
    return readableRules(owner)
      .filter((rule) => rule.selectorText.includes(avatarClass) && rule.cssText.includes('border-radius'))
      .map((rule) => ({ source, selector: rule.selectorText.slice(0, 90), radius: rule.style.borderRadius }))
  })
  const { borderRadius, backgroundColor, width, height } = getComputedStyle(avatar)
  // The computed values show the outcome and the rules the candidates, in document order and not
  // by precedence.
  return {
    avatarClass: avatar.getAttribute('class'),
    computed: { borderRadius, background: backgroundColor, width, height },
    radiusRules: radiusRules.slice(0, 10),
  }
}

await runCommand(() => runProbe('AUDIT:', 20_000, auditAvatar))
