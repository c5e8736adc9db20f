export function desktopFrameIsVisible(search: string): boolean {
  return new URLSearchParams(search).get('frame') === 'true'
}

/** The strip under the system's window controls, in windows whose title bar is hidden. */
export function DesktopFrame() {
  if (!desktopFrameIsVisible(location.search)) return null
  const platform = new URLSearchParams(location.search).get('platform')
  return (
    // biome-ignore lint/a11y/noAriaHiddenOnFocusable: an empty header takes no focus
    <header
      aria-hidden="true"
      className="tovuNativeFrame"
      data-platform={platform === 'darwin' || platform === 'win32' ? platform : 'linux'}
    />
  )
}
