/**
 * Turns byte counts into a percentage and a line of text.
 */
const MEGABYTE = 1_048_576

/**
 * Missing, negative and non-finite counts become 0, which keeps NaN out of the text.
 */
const positive = (bytes: number | undefined) =>
  bytes !== undefined && Number.isFinite(bytes) && bytes > 0 ? bytes : 0
const megabytes = (bytes: number | undefined) => `${(positive(bytes) / MEGABYTE).toFixed(1)} MB`

/** Nothing while the size is unknown. */
export function desktopDialogProgressPercent(
  received: number,
  total: number | undefined,
): number | undefined {
  if (positive(total) === 0) return undefined
  // Capped, because more bytes may arrive than were announced.
  return Math.min(100, Math.round((positive(received) / positive(total)) * 100))
}

export function desktopDialogProgressText(received: number, total: number | undefined): string {
  const percent = desktopDialogProgressPercent(received, total)
  // 1,572,864 of 3,145,728 bytes reads `50% · 1.5 MB / 3.0 MB`; without a total it reads `1.5 MB`.
  return percent === undefined
    ? megabytes(received)
    : `${percent}% · ${megabytes(received)} / ${megabytes(total)}`
}
