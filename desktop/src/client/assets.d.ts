/** The compiled text. */
declare module '*.scss' {
  const text: string
  export default text
}

/** A data address. */
declare module '*.png' {
  const url: string
  export default url
}
