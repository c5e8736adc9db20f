/*
 * Finds the `.env.<name>` file for an environment and copies its assignments into a variables
 * object, by default `process.env`. The name becomes a list of candidate paths, resources root
 * before workspace root, and only the first one that exists is read. Its lines are parsed into a
 * map, which is then merged into the target where that has no value. The loader takes the name as
 * given, so a caller resolves it beforehand.
 */
import { existsSync } from 'node:fs'
import { dirname, join, resolve } from 'node:path'
import { fileURLToPath, pathToFileURL } from 'node:url'
import { outputPath } from '../../base/package-paths.ts'
import { readFileSync } from '../../base/patient-files.ts'
import { isOneOf } from '../../contracts/records.ts'

export const DESKTOP_ENV_VARIABLE = 'TOVU_DESKTOP_ENV'

const ENVIRONMENT_NAMES = ['dev', 'e2e', 'prod'] as const
export type DesktopEnvironmentName = (typeof ENVIRONMENT_NAMES)[number]

export interface DesktopEnvironmentRoots {
  readonly workspaceRoot?: string
  readonly resourcesRoot?: string
}

export interface DesktopEnvironmentLoad {
  readonly loaded: boolean
  /** The file that was read, or the last candidate when none exists. */
  readonly path: string
  readonly applied: readonly string[]
}

export function resolveDesktopEnvironmentName(
  packaged: boolean,
  environment = process.env,
): DesktopEnvironmentName {
  // Blanks and case do not matter, so ` PROD ` selects `prod`. An unset variable gives undefined,
  // which falls through to the packaging default.
  const requested = environment[DESKTOP_ENV_VARIABLE]?.trim().toLowerCase()
  if (isOneOf(ENVIRONMENT_NAMES, requested)) return requested
  return packaged ? 'prod' : 'dev'
}

/** Only one pair of quotes is interpreted: no escapes, no expansion, no trailing remarks. */
export function parseEnvLine(line: string): { key: string; value: string } | undefined {
  const text = line.trim()
  const equals = text.indexOf('=')
  // An index of -1 means no equals sign and 0 an empty key; neither is an assignment.
  if (text.startsWith('#') || equals <= 0) return undefined
  const value = text.slice(equals + 1).trim()
  // The back-reference demands the same mark at both ends: `"x y"` becomes `x y`, while a lone `"`
  // stays as it is.
  return { key: text.slice(0, equals).trim(), value: value.replace(/^(["'])(.*)\1$/s, '$2') }
}

export function parseEnvFile(text: string): Map<string, string> {
  // A rejected line becomes an empty array, which `flatMap` removes.
  const assignments = text.split(/\r?\n/).flatMap((line) => parseEnvLine(line) ?? [])
  // When a key is repeated, its last value wins.
  return new Map(assignments.map(({ key, value }) => [key, value]))
}

/** The parent of the package that holds this build output. */
export function workspaceRootForEnv(moduleUrl: string | URL): string {
  // For example, `/w/desktop/dist/main.js` gives `/w`.
  return resolve(dirname(fileURLToPath(moduleUrl)), '..', '..')
}

export function desktopEnvironmentCandidates(
  name: DesktopEnvironmentName,
  roots: DesktopEnvironmentRoots = {},
): string[] {
  const workspaceRoot = roots.workspaceRoot ?? workspaceRootForEnv(pathToFileURL(outputPath('main.js')))
  // The order is the precedence. An absent or empty resources root adds no candidate, so the
  // workspace path is last.
  return [roots.resourcesRoot, workspaceRoot].flatMap((root) => (root ? join(root, `.env.${name}`) : []))
}

/** Fills unset and empty variables from the first candidate, so that what the user exported always wins. */
export function loadDesktopEnvironment(
  name: DesktopEnvironmentName,
  roots: DesktopEnvironmentRoots = {},
  target = process.env,
): DesktopEnvironmentLoad {
  const candidates = desktopEnvironmentCandidates(name, roots)
  const path = candidates.find((candidate) => existsSync(candidate))
  if (!path) return { loaded: false, path: candidates.at(-1) ?? '', applied: [] }
  // An empty string counts as unset here. The list is complete before the first write, so it names
  // just the variables that this call sets, including those that the file sets to an empty value.
  const missing = [...parseEnvFile(readFileSync(path, 'utf8'))].filter(([key]) => !target[key])
  for (const [key, value] of missing) target[key] = value
  return { loaded: true, path, applied: missing.map(([key]) => key) }
}
