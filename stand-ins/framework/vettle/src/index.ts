import { array, boolean, dict, number, object, oneOf, string, unknown } from './schema.ts'

export { type Infer, type Schema, ValidationError } from './schema.ts'

/** Calling it is short for `object`. */
const vettle = Object.assign(object, { array, boolean, dict, enum: oneOf, number, object, string, unknown })

// The second name is what `require` returns, so both module kinds share one instance.
export { vettle as default, vettle as 'module.exports' }
