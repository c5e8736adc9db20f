/** Where the built page and its shell script lie. */
export const FRONTEND_ROOT = new URL('../dist/', import.meta.url)
