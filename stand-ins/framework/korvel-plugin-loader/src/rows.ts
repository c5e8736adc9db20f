/** Code that a patch file marks with `!!js`. Plain data, so that it survives copying and JSON. */
export interface Expression {
  $js: string
}

export interface Row {
  id?: string
  /** The specifier of the plugin's module. */
  name?: string
  disabled?: boolean | Expression | null
  /** For a group, its rows. */
  config?: unknown
  group?: boolean | null
}

/** Inserts rows, or changes the row with its id. */
export interface Patch extends Row {
  insert?: Row[]
}

export function isExpression(value: unknown): value is Expression {
  return typeof value === 'object' && value !== null && '$js' in value && typeof value.$js === 'string'
}

/** Runs the expression with the scope's entries as variables, which hide globals of the same name. */
export function evaluate(scope: Readonly<Record<string, unknown>>, expression: Expression | string): unknown {
  const source = typeof expression === 'string' ? expression : expression.$js
  return new Function(...Object.keys(scope), `return (${source}\n)`)(...Object.values(scope))
}

/** A copy of the value with every expression in it evaluated. */
export function interpolate(scope: Readonly<Record<string, unknown>>, value: unknown): unknown {
  if (isExpression(value)) return evaluate(scope, value)
  if (Array.isArray(value)) return value.map((item) => interpolate(scope, item))
  if (typeof value !== 'object' || value === null) return value
  return Object.fromEntries(Object.entries(value).map(([key, item]) => [key, interpolate(scope, item)]))
}

export function isGroup(row: Row): row is Row & { config: Row[] } {
  return (row.group === true || row.name === 'korvel:group') && Array.isArray(row.config)
}

/**
 * The rows after the patches; the inputs stay untouched. A change replaces the fields that it gives, `config`
 * as a whole. It is ignored when no row has its id, or when it names another package than the row's.
 */
export function applyPatches(rows: readonly Row[], patches: readonly Patch[]): Row[] {
  const result = structuredClone([...rows])
  for (const patch of patches) {
    const { insert, id, name, ...fields } = structuredClone(patch)
    const target = id === undefined ? undefined : findRow(result, id)
    if (insert && id === undefined) result.push(...insert)
    if (!target || (name !== undefined && name !== target.name)) continue
    if (!insert) Object.assign(target, fields)
    else if (isGroup(target)) target.config.push(...insert)
  }
  return result
}

function findRow(rows: Row[], id: string): Row | undefined {
  const nested = () => rows.flatMap((row) => (isGroup(row) && findRow(row.config, id)) || [])
  return rows.find((row) => row.id === id) ?? nested()[0]
}
