const AT_LAUNCH = { ...process.env }

/** The variables that the launcher has set itself. */
const ours = new Set(['TOVU_HOME'])

/** Notes which variables `load` adds to the environment. */
export function noteAdditions<Result>(load: () => Result): Result {
  const before = { ...process.env }
  const result = load()
  for (const name of Object.keys(process.env)) if (process.env[name] !== before[name]) ours.add(name)
  return result
}

/**
 * Takes back what the launcher itself put into the environment, for a process that will start the application
 * again. Inherited, our `TOVU_HOME` would pass for an explicit one and turn off the sign-in, and what came from a
 * file would outlive the file.
 */
export function restoreInheritedEnvironment(environment: NodeJS.ProcessEnv = process.env): void {
  delete environment.TOVU_DESKTOP_LOGIN_TOKEN
  for (const name of ours) {
    if (AT_LAUNCH[name] === undefined) delete environment[name]
    else environment[name] = AT_LAUNCH[name]
  }
}
