/**
 * Lets TypeScript accept imports of style sheets, which have no types.
 */
declare module '*.css'
