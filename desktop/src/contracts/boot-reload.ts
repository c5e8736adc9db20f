/** The page's function that loads it again if its boot lacked an answer to a request. It says whether it does so. */
export const DESKTOP_BOOT_RELOAD = '__TOVU_DESKTOP_BOOT_RELOAD__'
