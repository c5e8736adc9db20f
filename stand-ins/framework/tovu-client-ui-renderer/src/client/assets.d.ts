/**
 * Types an imported style sheet as text, as `addStyles` expects it.
 */
declare module '*.scss' {
  const text: string
  export default text
}
