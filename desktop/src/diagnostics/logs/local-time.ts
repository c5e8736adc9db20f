const padded = (value: number, width = 2) => String(value).padStart(width, '0')

/** `YYYY-MM-DD` in the user's time zone. */
export function localDateSuffix(time: Date): string {
  return `${time.getFullYear()}-${padded(time.getMonth() + 1)}-${padded(time.getDate())}`
}

/** `YYYY-MM-DD HH:MM:SS.mmm` in the user's time zone. */
export function localLogTimestamp(time: Date): string {
  const clock = `${padded(time.getHours())}:${padded(time.getMinutes())}:${padded(time.getSeconds())}`
  return `${localDateSuffix(time)} ${clock}.${padded(time.getMilliseconds(), 3)}`
}
