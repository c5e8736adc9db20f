// When client plugins fail to load, the framework's boot page shows a report with no way forward. These two
// rows add one. The page's language is unknown at that point, so the texts carry both.
import type { IndexInjection } from '@tarnel-ai/tovu-host-webserver'
import { DESKTOP_PRODUCT_NAME } from '../../base/identity.ts'
import { DESKTOP_RECOVERY_RESTART_PATH } from '../../contracts/routes.ts'

/**
 * Both the styles and the script's check for an existing panel find the panel by this attribute.
 */
const MARK = 'data-tovu-desktop-recovery'
const PANEL = `[${MARK}]`
const LABEL = '打开恢复模式 / Open Recovery Mode'
const EXPLANATION = `部分插件加载失败，可能与当前 Tovu 版本不兼容。你可以进入恢复模式卸载有问题的插件，或新建 Profile 后重新启动。 / Some plugins failed to load and may be incompatible with this Tovu version. Open Recovery Mode to uninstall the affected plugins or create a new Profile, then restart ${DESKTOP_PRODUCT_NAME}.`

/**
 * Written into the script as JSON, so it may hold only values that survive JSON.stringify.
 * Freezing is shallow, which is why the headers are frozen on their own.
 */
export const DESKTOP_RECOVERY_RESTART_REQUEST = Object.freeze({
  method: 'POST',
  headers: Object.freeze({ 'content-type': 'application/json' }),
  body: '{}',
  credentials: 'same-origin',
})

/** The theme may be among the plugins that failed, so every token has a fallback. */
function colours(text: string, fill: string, hover: string): string {
  // The text colour, for example, is the theme's label colour if that is defined, else the boot
  // page's own, else the literal passed in. The colour on the button has no boot page step and
  // falls straight back to white.
  return `
  --recovery-text: var(--vrx-alias-label-secondary, var(--tovu-boot-label-secondary, ${text}));
  --recovery-fill: var(--vrx-alias-button-primary-fill, var(--tovu-boot-brand, ${fill}));
  --recovery-hover: var(--vrx-alias-button-primary-hover, var(--tovu-boot-brand, ${hover}));
  --recovery-on-fill: var(--vrx-alias-label-primary-foreground, #ffffff);`
}

/**
 * Used twice below: for a page that is marked as dark, and for a system that prefers dark.
 */
const DARK_COLOURS = colours('#b4b8c0', '#2f6fe4', '#467fea')

/**
 * The order of the rules counts. Inside a media query the panel selector is no more specific than
 * outside, so the dark and the narrow rules win only by coming after the base rule. A window 600
 * px wide gets a panel of 480 px; one of 500 px gets 468 px from the last rule, where the base
 * rule would give 452 px.
 */
export const DESKTOP_BOOT_RECOVERY_STYLE = `
${PANEL} {${colours('#5c626d', '#2563eb', '#1d4fd0')}
  display: flex;
  flex-direction: column;
  align-items: flex-start;
  gap: 16px;
  width: min(480px, calc(100vw - 48px));
  margin: 16px auto 0;
}
body[data-tn-dark-theme] ${PANEL} {${DARK_COLOURS}
}
@media (prefers-color-scheme: dark) {
  ${PANEL} {${DARK_COLOURS}
  }
}
${PANEL} p { margin: 0; color: var(--recovery-text); font-size: 13px; line-height: 1.6; }
${PANEL} button {
  min-height: 40px;
  padding: 0 20px;
  border: 0;
  border-radius: 999px;
  background: var(--recovery-fill);
  color: var(--recovery-on-fill);
  font: inherit;
  font-size: 14px;
  font-weight: 500;
  cursor: pointer;
}
${PANEL} button:enabled:hover { background: var(--recovery-hover); }
${PANEL} button:focus-visible { outline: 2px solid var(--recovery-fill); outline-offset: 2px; }
${PANEL} button:disabled { cursor: progress; opacity: 0.52; }
@media (max-width: 520px) {
  ${PANEL} { width: calc(100vw - 32px); }
  ${PANEL} button { width: 100%; }
}
`

/**
 * Runs in the page, where nothing can be imported, so texts, path and request are written in as
 * JSON literals. The whole document is observed because the report may appear after the script has
 * run; the direct call at the end covers one that is already there. Adding the panel is itself a
 * change that wakes the observer, and the check for an existing panel ends that round. A click
 * disables the button before the request is sent, which prevents a second post meanwhile. An ok
 * answer leaves it disabled; a refusal or a failed request enables it again.
 */
export const DESKTOP_BOOT_RECOVERY_SCRIPT = `(() => {
  const label = ${JSON.stringify(LABEL)}
  const isTitle = (div) => div.childElementCount === 0 && div.textContent.trim() === 'Failed to load plugins'
  const attach = () => {
    const root = document.querySelector('[data-tovu-boot]')
    if (!root || root.querySelector('${PANEL}')) return
    const report = [...root.querySelectorAll('div')].find(isTitle)?.parentElement
    if (!report) return

    const explanation = document.createElement('p')
    explanation.textContent = ${JSON.stringify(EXPLANATION)}
    const button = document.createElement('button')
    button.type = 'button'
    button.textContent = label
    button.setAttribute('aria-label', label)
    button.addEventListener('click', async () => {
      button.disabled = true
      const request = fetch(${JSON.stringify(DESKTOP_RECOVERY_RESTART_PATH)}, ${JSON.stringify(DESKTOP_RECOVERY_RESTART_REQUEST)})
      button.disabled = await request.then((answer) => answer.ok, () => false)
    })
    const panel = document.createElement('section')
    panel.setAttribute('aria-label', label)
    panel.setAttribute('${MARK}', '')
    panel.append(explanation, button)
    report.append(panel)
  }
  new MutationObserver(attach).observe(document, { childList: true, subtree: true })
  attach()
})()`

/**
 * The script goes into the body and starts itself; the style row is what gives its panel a look.
 */
export function desktopBootRecoveryInjections(): IndexInjection[] {
  return [
    { kind: 'style', text: DESKTOP_BOOT_RECOVERY_STYLE },
    { kind: 'script', placement: 'body', text: DESKTOP_BOOT_RECOVERY_SCRIPT },
  ]
}
