/** The part of JSON Schema that tools use, with `required` written on the property itself. */
export type ValueSchema = { readonly description?: string; readonly required?: boolean } & (
  | { readonly type: 'string'; readonly enum?: readonly string[] }
  | { readonly type: 'boolean' | 'integer' | 'number' }
  | { readonly type: 'array'; readonly items: ValueSchema }
  | { readonly type: 'object'; readonly properties: Properties; readonly additionalProperties?: boolean }
)

export type Properties = Readonly<Record<string, ValueSchema>>

type RequiredKeys<P> = { [K in keyof P]: P[K] extends { required: true } ? K : never }[keyof P]

export type RecordOf<P> = { [K in RequiredKeys<P>]: ValueOf<P[K]> } & {
  [K in Exclude<keyof P, RequiredKeys<P>>]?: ValueOf<P[K]>
}

export type ValueOf<S> = S extends { enum: readonly (infer Choice)[] }
  ? Choice
  : S extends { items: infer Item }
    ? ValueOf<Item>[]
    : S extends { properties: infer P }
      ? RecordOf<P>
      : S extends { type: 'string' }
        ? string
        : S extends { type: 'boolean' }
          ? boolean
          : number

/** Everything that is wrong with the value, each naming its place. */
export function problemsOf(schema: ValueSchema, value: unknown, path: string): string[] {
  const unless = (holds: boolean, expected: string) => (holds ? [] : [`${path} must be ${expected}`])
  switch (schema.type) {
    case 'array':
      if (!Array.isArray(value)) return unless(false, 'an array')
      return value.flatMap((item, index) => problemsOf(schema.items, item, `${path}[${index}]`))
    case 'object': {
      if (typeof value !== 'object' || value === null || Array.isArray(value))
        return unless(false, 'an object')
      const given = new Map(Object.entries(value))
      const declared = Object.entries(schema.properties).flatMap(([key, property]) => {
        if (given.get(key) !== undefined) return problemsOf(property, given.get(key), `${path}.${key}`)
        return property.required ? [`${path}.${key} is required`] : []
      })
      if (schema.additionalProperties !== false) return declared
      const others = [...given.keys()].filter((key) => !Object.hasOwn(schema.properties, key))
      return [...declared, ...others.map((key) => `${path}.${key} is not allowed`)]
    }
    case 'integer':
      return unless(Number.isInteger(value), 'an integer')
    default:
      if (schema.type === 'string' && schema.enum) {
        return unless(
          schema.enum.some((choice) => choice === value),
          `one of ${schema.enum.join(', ')}`,
        )
      }
      return unless(typeof value === schema.type, `a ${schema.type}`)
  }
}

export function toJsonSchema({ required: _, ...schema }: ValueSchema): object {
  if (schema.type === 'array') return { ...schema, items: toJsonSchema(schema.items) }
  if (schema.type !== 'object') return schema
  const properties = Object.entries(schema.properties)
  return {
    ...schema,
    properties: Object.fromEntries(properties.map(([key, property]) => [key, toJsonSchema(property)])),
    required: properties.filter(([, property]) => property.required).map(([key]) => key),
  }
}
