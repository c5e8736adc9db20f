import { readFileSync } from './patient-files.ts'

/** For manifests and the like. The launcher's own state is read with `readStateFile`, which trusts less. */
export function readJsonFile(path: string): unknown {
  return JSON.parse(readFileSync(path, 'utf8'))
}
