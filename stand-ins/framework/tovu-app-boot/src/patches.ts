/*
 * Reads YAML patch files and turns patches into plugin rows. Text is parsed with a custom tag that
 * keeps expressions as unevaluated `$js` objects, then checked for its shape before it counts as
 * patches. The optional loader reports a missing file as undefined, and the overlay loader builds
 * on it to make that an error.
 */
import { applyPatches, isExpression, type Patch, type Row } from '@tarnel-ai/korvel-plugin-loader'
import { parseDocument, type ScalarTag, stringify } from 'yaml'
import { failure, isMap, readOptionalText } from './documents.ts'

const EXPRESSION_TAG: ScalarTag = {
  tag: 'tag:yaml.org,2002:js',
  resolve: (source) => ({ $js: source }),
  identify: isExpression,
  // Written as a quoted string, so that characters special to YAML cannot break the expression:
  // `a: b` becomes `"a: b"`.
  stringify: ({ value }) => JSON.stringify(isExpression(value) ? value.$js : value),
}

export function loadOptionalPatches(name: string, path: string): Patch[] | undefined {
  const text = readOptionalText(name, path)
  if (text === undefined) return undefined
  const document = parseDocument(text, { customTags: [EXPRESSION_TAG] })
  // Warnings are refused like errors, and the first problem found is the one reported.
  const [problem] = [...document.errors, ...document.warnings]
  if (problem) throw failure(`${name}: failed to parse patches ${path}`, problem)
  const patches: unknown = document.toJS()
  if (Array.isArray(patches) && patches.every(isPatch)) return patches
  throw new Error(`${name}: ${path} must be a top-level YAML array of loader patch entries`)
}

export function loadOverlayPatches(name: string, path: string): Patch[] {
  const patches = loadOptionalPatches(name, path)
  if (!patches) throw new Error(`${name}: failed to read patches ${path}: there is no such file`)
  return patches
}

/**
 * Flattening keeps the order of the lists, so a later list can change rows that an earlier one
 * inserted.
 */
export function composeEntries(patchLists: readonly (readonly Patch[])[]): Row[] {
  return applyPatches([], patchLists.flat())
}

/** Rows or patches as a patch file would spell them. */
export function stringifyRows(rows: readonly Patch[]): string {
  return stringify(rows, { customTags: [EXPRESSION_TAG] })
}

function isPatch(value: unknown): value is Patch {
  if (!isMap(value)) return false
  // A patch without `insert` changes an existing row; the fields of inserted rows are not checked
  // here.
  return value.insert === undefined || (Array.isArray(value.insert) && value.insert.every(isMap))
}
