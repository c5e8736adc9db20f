export type Section = Record<string, unknown>

export type SettingsPathOp =
  | { readonly op: 'set'; readonly path: readonly string[]; readonly value: unknown }
  | { readonly op: 'unset'; readonly path: readonly string[] }

export function isSection(value: unknown): value is Section {
  return typeof value === 'object' && value !== null && !Array.isArray(value)
}

/** A copy of the section after the operation. */
export function applyOperation(section: Section, operation: SettingsPathOp): Section {
  const [key, ...path] = operation.path
  if (key === undefined) throw new Error('a settings operation needs a path')
  const { [key]: current, ...others } = section
  if (path.length === 0) return operation.op === 'set' ? { ...section, [key]: operation.value } : others
  if (!isSection(current) && operation.op === 'unset') return section
  return { ...section, [key]: applyOperation(isSection(current) ? current : {}, { ...operation, path }) }
}

/** Maps are merged at every depth; anything else of the upper layer replaces the lower. */
export function overlay(lower: unknown, upper: unknown): unknown {
  if (!isSection(lower) || !isSection(upper)) return upper ?? lower
  const merged = Object.entries(upper).map(([key, value]) => [key, overlay(lower[key], value)])
  return { ...lower, ...Object.fromEntries(merged) }
}
