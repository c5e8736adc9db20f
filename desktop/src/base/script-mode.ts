/**
 * Either of these, set to "1", makes the application's executable run a script instead of the desktop
 * shell. The first is the product's name for the switch; the second is the one that Electron obeys.
 */
export const SCRIPT_MODE_VARIABLES = ['DESKTOP_RUN_AS_SCRIPT', 'ELECTRON_RUN_AS_NODE'] as const

/** Removes variables in any letter case, as Windows treats all spellings as one name. */
export function removeVariables(environment: NodeJS.ProcessEnv, names: readonly string[]): void {
  for (const name of Object.keys(environment)) {
    if (names.includes(name.toUpperCase())) delete environment[name]
  }
}

/** A copy of the environment in which the application's executable runs a script. */
export function withScriptMode<Value extends string | undefined>(
  environment: Readonly<Record<string, Value>>,
): Record<string, Value | string> {
  const copy: Record<string, Value | string> = { ...environment }
  leaveScriptMode(copy)
  for (const name of SCRIPT_MODE_VARIABLES) copy[name] = '1'
  return copy
}

/** Keeps the switch from descendants, where it would turn any Electron application into bare Node. */
export function leaveScriptMode(environment: NodeJS.ProcessEnv): void {
  removeVariables(environment, SCRIPT_MODE_VARIABLES)
}
