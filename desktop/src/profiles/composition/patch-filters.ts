import { isGroup, type Patch, type Row } from '@tarnel-ai/korvel-plugin-loader'
import { isOneOf } from '../../contracts/records.ts'

export type RowMatcher = (row: Row) => boolean

/** Earlier releases offered these two markets, and users' files may still name them. */
export const isRemovedMarketEntry: RowMatcher = ({ id, name }) =>
  isOneOf(['community-market', 'tovu-market'], id) || isOneOf(['tovu-community-market', 'tovumarket'], name)

/** Drops every patch and every inserted row that matches, and says whether there was any. */
export function scrubPatches(
  patches: readonly Patch[],
  matches: RowMatcher,
): { patches: Patch[]; removed: boolean } {
  let removed = false
  const drop: RowMatcher = (row) => {
    const matched = matches(row)
    removed ||= matched
    return matched
  }
  const kept = withoutInsertedRows(
    patches.filter((patch) => !drop(patch)),
    drop,
  )
  return { patches: kept, removed }
}

/** Asks about each inserted row once, in the order written, through groups. The input is left as it is. */
export function withoutInsertedRows(patches: readonly Patch[], drop: RowMatcher): Patch[] {
  return patches.map((patch) =>
    Array.isArray(patch.insert) ? { ...patch, insert: withoutRows(patch.insert, drop) } : patch,
  )
}

function withoutRows(rows: readonly Row[], drop: RowMatcher): Row[] {
  return rows.flatMap((row) => {
    if (drop(row)) return []
    return [isGroup(row) ? { ...row, config: withoutRows(row.config, drop) } : row]
  })
}
