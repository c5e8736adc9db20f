/** Gives the valid value with its defaults filled in, or throws. `path` names the value in the message. */
type Parse<T> = (input?: unknown, path?: string) => T

/** A value is required unless it has a default or is optional. Null counts as absent, as in YAML. */
export interface Schema<T> extends Parse<T> {
  default(value: NonNullable<T>): Schema<NonNullable<T>>
  optional(): Schema<T | undefined>
}

export interface StringSchema extends Schema<string> {
  pattern(pattern: RegExp): StringSchema
}

export interface NumberSchema extends Schema<number> {
  min(bound: number): NumberSchema
  max(bound: number): NumberSchema
  /** `step(1)` admits whole numbers. */
  step(size: number): NumberSchema
}

export type Infer<S> = S extends Parse<infer T> ? T : never

type Shape = Record<string, Parse<unknown>>
/**
 * A key is optional when its schema can give undefined, as after `optional()`. A default takes
 * undefined out of the type and so keeps the key required in the result. `unknown()` counts as
 * optional too.
 */
type OptionalKeys<S> = { [K in keyof S]: undefined extends Infer<S[K]> ? K : never }[keyof S]
type ObjectOf<S> = { [K in Exclude<keyof S, OptionalKeys<S>>]: Infer<S[K]> } & {
  [K in OptionalKeys<S>]?: Infer<S[K]>
}

export class ValidationError extends TypeError {
  override readonly name = 'ValidationError'
}

/**
 * Wraps the parser in a new function, so the methods are not attached to the one passed in.
 * `default` and `optional` build further schemas and leave this one as it was, so a schema can be
 * reused.
 */
function schema<T>(parse: Parse<T>): Schema<T> {
  return Object.assign((input?: unknown, path?: string) => parse(input, path), {
    // `??` replaces null and undefined alone: with `default(80)`, null gives 80 but 0 stays 0. The
    // default passes through `parse` as well, so one that breaks the rules throws when it is used,
    // not when it is declared.
    default: (value: NonNullable<T>) => schema((input, path) => parse(input ?? value, path) ?? value),
    optional: () => schema((input, path) => (input == null ? undefined : parse(input, path))),
  })
}

/** The value itself stays out of the message: it may be a secret. */
function refuse(expected: string, path = '$'): never {
  throw new ValidationError(`${path}: expected ${expected}`)
}

/**
 * Parses first, so `accepts` gets a value of the right type and chained rules are tested in the
 * order written. With `step(1).min(0)`, -1.5 is refused for the step before the bound is looked
 * at.
 */
function refine<T>(parse: Parse<T>, expected: string, accepts: (value: T) => boolean): Parse<T> {
  return (input, path) => {
    const value = parse(input, path)
    return accepts(value) ? value : refuse(expected, path)
  }
}

/**
 * Arrays are refused explicitly, since `typeof` calls them objects too. A `Map` of own entries
 * keeps a shape key such as `toString` from being found on the prototype.
 */
function fieldsOf(input: unknown, path: string): Map<string, unknown> {
  if (input == null) return new Map()
  return typeof input === 'object' && !Array.isArray(input)
    ? new Map(Object.entries(input))
    : refuse('a map', path)
}

/**
 * `pattern` gives a `StringSchema` again, but `default` and `optional` give a plain `Schema`, so
 * patterns have to be chained before them. The same holds for the number rules.
 */
function stringFrom(parse: Parse<string>): StringSchema {
  return Object.assign(schema(parse), {
    pattern: (pattern: RegExp) =>
      stringFrom(refine(parse, `text like ${pattern}`, (text) => pattern.test(text))),
  })
}

function numberFrom(parse: Parse<number>): NumberSchema {
  const narrowed = (expected: string, accepts: (value: number) => boolean) =>
    numberFrom(refine(parse, expected, accepts))
  return Object.assign(schema(parse), {
    min: (bound: number) => narrowed(`at least ${bound}`, (value) => value >= bound),
    // Bounds are inclusive: `max(65535)` admits 65535 and refuses 65536.
    max: (bound: number) => narrowed(`at most ${bound}`, (value) => value <= bound),
    // The quotient has to be whole: with `step(1)`, 80 passes and 1.5 is refused.
    step: (size: number) => narrowed(`a multiple of ${size}`, (value) => Number.isInteger(value / size)),
  })
}

export function string(): StringSchema {
  return stringFrom((input, path) => (typeof input === 'string' ? input : refuse('text', path)))
}

/**
 * NaN and the infinities are refused along with values of other types.
 */
export function number(): NumberSchema {
  return numberFrom((input, path) =>
    typeof input === 'number' && Number.isFinite(input) ? input : refuse('a number', path),
  )
}

export function boolean(): Schema<boolean> {
  return schema((input, path) => (typeof input === 'boolean' ? input : refuse('true or false', path)))
}

/**
 * Compares strictly, so the text `1` does not match the number 1.
 */
export function oneOf<const T extends string | number>(values: readonly T[]): Schema<T> {
  return schema(
    (input, path) => values.find((value) => value === input) ?? refuse(`one of ${values.join(', ')}`, path),
  )
}

/**
 * Admits undefined as well, so an absent field of this kind is not refused, and `object` then
 * leaves its key out.
 */
export function unknown(): Schema<unknown> {
  return schema((input) => input)
}

/**
 * Extends the path by the index, so a bad second item of `$.hosts` is reported at `$.hosts[1]`. An
 * absent list is refused, unlike an absent map, unless a default is set.
 */
export function array<T>(item: Parse<T>): Schema<T[]> {
  return schema((input, path = '$') =>
    Array.isArray(input)
      ? input.map((value, index) => item(value, `${path}[${index}]`))
      : refuse('a list', path),
  )
}

/** A map with any keys. An absent one is empty. */
export function dict<T>(item: Parse<T>): Schema<Record<string, T>> {
  return schema((input, path = '$') =>
    Object.fromEntries(
      [...fieldsOf(input, path)].map(([key, value]) => [key, item(value, `${path}.${key}`)]),
    ),
  )
}

/** A map with the keys of the shape; others are dropped. An absent one is read as empty. */
export function object<S extends Shape>(shape: S): Schema<ObjectOf<S>>
export function object(shape: Shape): Schema<unknown> {
  return schema<unknown>((input, path = '$') => {
    const given = fieldsOf(input, path)
    // Goes through the shape and not the input, so an absent key reaches its field as undefined;
    // that is where defaults are filled in and required fields throw.
    const fields = Object.entries(shape).map(([key, field]) => [key, field(given.get(key), `${path}.${key}`)])
    return Object.fromEntries(fields.filter(([, value]) => value !== undefined))
  })
}
