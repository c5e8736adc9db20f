import { homedir } from 'node:os'
import { join, resolve } from 'node:path'

export function defaultTovuHome(): string {
  return join(homedir(), '.tovu')
}

/** The explicit home, else `TOVU_HOME`, else the default; always absolute. A blank value counts as none. */
export function resolveTovuHome(
  explicit?: string,
  environment: Readonly<Record<string, string | undefined>> = process.env,
): string {
  return resolve([explicit, environment.TOVU_HOME].find((home) => home?.trim()) ?? defaultTovuHome())
}
