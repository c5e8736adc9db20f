// The framework's settings dialog opens only by its own button, so the desktop works on its markup. Class names
// there change with every build, except for their endings.
import { installStyles } from '../page/document.ts'

export const OFFICIAL_SETTINGS_SLOT_ANCHOR = '[data-slot="sidebar.settings"]'
export const OFFICIAL_SETTINGS_TRIGGER_BUTTON_SELECTOR = `${OFFICIAL_SETTINGS_SLOT_ANCHOR} button[aria-haspopup="dialog"]`
export const OFFICIAL_SETTINGS_TRIGGER_ROW_SELECTOR = `${OFFICIAL_SETTINGS_SLOT_ANCHOR} [class*="_triggerRow"]`
export const OFFICIAL_SETTINGS_OVERLAY_SELECTOR = `${OFFICIAL_SETTINGS_SLOT_ANCHOR} [class*="_overlay"]`
export const OFFICIAL_SETTINGS_OPEN_BODY_CLASS = 'tovu-desktop-official-settings-open'

// The dialog lies inside the Web client's root and cannot rise above the rail, so the rail makes way.
const STYLES = `
${OFFICIAL_SETTINGS_TRIGGER_ROW_SELECTOR} { display: none !important; }
${OFFICIAL_SETTINGS_OVERLAY_SELECTOR} { z-index: 1000 !important; align-items: stretch; }
${OFFICIAL_SETTINGS_SLOT_ANCHOR} [class*="_panel"] {
  width: 100% !important;
  height: 100% !important;
  max-width: none !important;
  border-radius: 0 !important;
}
body.${OFFICIAL_SETTINGS_OPEN_BODY_CLASS} { --tovu-desktop-rail-width: 0px; }
body.${OFFICIAL_SETTINGS_OPEN_BODY_CLASS} :is(.tovuDesktopRailHost, .tovuDesktopRailSurfaceHost) { display: none; }
`

export function installOfficialSettingsStyles(): () => void {
  return installStyles('official-settings', STYLES, 'tovu-desktop-official-settings-styles')
}

export function openOfficialSettings(): boolean {
  const trigger = document.querySelector<HTMLElement>(OFFICIAL_SETTINGS_TRIGGER_BUTTON_SELECTOR)
  if (trigger) trigger.click()
  else
    console.warn('[tovu-plugin-desktop] official settings trigger not found; is ui-settings-general loaded?')
  return trigger !== null
}

/** Keeps the body class for as long as the dialog is open, however it was opened or closed. */
export function watchOfficialSettingsDialog(): () => void {
  const changes = { childList: true, subtree: true }
  const update = () => {
    const open = document.querySelector(OFFICIAL_SETTINGS_OVERLAY_SELECTOR) !== null
    document.body.classList.toggle(OFFICIAL_SETTINGS_OPEN_BODY_CLASS, open)
  }
  const inSlot = new MutationObserver(update)
  const untilSlot = new MutationObserver(attach)

  // Once the slot exists only it is watched, so that a streaming conversation costs nothing here.
  function attach(): void {
    const slot = document.querySelector(OFFICIAL_SETTINGS_SLOT_ANCHOR)
    if (!slot) return
    untilSlot.disconnect()
    inSlot.observe(slot, changes)
    update()
  }

  untilSlot.observe(document.body, changes)
  attach()
  return () => {
    untilSlot.disconnect()
    inSlot.disconnect()
    document.body.classList.remove(OFFICIAL_SETTINGS_OPEN_BODY_CLASS)
  }
}
