/*
 * Composes patches into rows and indexes the top-level ones by id, for callers that look up a row
 * and its configuration before writing patches against it.
 */
import { isGroup, type Patch, type Row } from '@tarnel-ai/korvel-plugin-loader'
import { composeEntries } from '@tarnel-ai/tovu-app-boot'
import { desktopError } from '../../contracts/errors.ts'
import { isRecord } from '../../contracts/records.ts'

/** Composed top-level rows by id. */
export type RowIndex = ReadonlyMap<string, Row>

/** Composes the patches, refusing an id that occurs twice in one list of rows. */
export function composeRowIndex(patches: readonly Patch[]): RowIndex {
  return indexRows(composeEntries([patches]))
}

function indexRows(rows: readonly Row[]): RowIndex {
  const index = new Map<string, Row>()
  for (const row of rows) {
    if (typeof row.id === 'string') {
      if (index.has(row.id))
        throw desktopError(`duplicate loader entry id "${row.id}" in the composed profile`)
      index.set(row.id, row)
    }
    // Called only for its duplicate check; the nested index is dropped. An id may therefore occur
    // both in a group and outside it, and `get` never finds a grouped row.
    if (isGroup(row)) indexRows(row.config)
  }
  return index
}

export function requiredRow(rows: RowIndex, id: string): Row {
  const row = rows.get(id)
  if (!row) throw desktopError(`desktop profile has no ${id} row`)
  return row
}

/**
 * A missing or non-map configuration reads as empty, so callers can spread the result.
 */
export function rowConfig(row: Row): Record<string, unknown> {
  return isRecord(row.config) ? row.config : {}
}
