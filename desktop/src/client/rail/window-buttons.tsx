/*
 * Draws the window's close, minimize and maximize buttons, and sends each click to the Host as a
 * menu action through the settings client.
 */
import { createDesktopSettingsApi } from '../settings/api.ts'

/**
 * `as const` keeps each action a literal type, so the compiler checks it against what
 * `runMenuAction` accepts. The action also ends up in the class name and the test id, so renaming
 * one affects the styles as well.
 */
const BUTTONS = [
  { action: 'close', label: '关闭', glyph: <path d="M2.5 2.5l5 5m0-5l-5 5" /> },
  { action: 'minimize', label: '最小化', glyph: <path d="M2 5h6" /> },
  {
    action: 'toggleMaximize',
    label: '最大化/还原',
    glyph: <path d="M2 2h4.4L2 6.4zM8 8H3.6L8 3.6z" fill="currentColor" stroke="none" />,
  },
] as const

/**
 * Creating the client sends nothing; requests start with a click.
 */
const api = createDesktopSettingsApi()

/** The Windows window has no native caption buttons. A failed request is the launcher's to log. */
export function WindowButtons() {
  // The empty `catch` keeps a refused action from becoming an unhandled rejection.
  return (
    <div className="tovuDesktopRail__windowControls">
      {BUTTONS.map(({ action, label, glyph }) => (
        <button
          key={action}
          type="button"
          className={`tovuDesktopRail__windowButton tovuDesktopRail__windowButton--${action}`}
          data-testid={`button-window-${action}`}
          title={label}
          aria-label={label}
          onClick={() => api.runMenuAction(action).catch(() => {})}
        >
          <span className="tovuDesktopRail__windowDot" />
          <svg className="tovuDesktopRail__windowGlyph" viewBox="0 0 10 10" aria-hidden="true">
            {glyph}
          </svg>
        </button>
      ))}
    </div>
  )
}
