const HOME_AT_LAUNCH = process.env.TOVU_HOME

/**
 * Takes back what the launcher itself put into the environment, for a process that will start the
 * application again. Inherited, our `TOVU_HOME` would pass for an explicit one and turn off the sign-in.
 */
export function restoreInheritedEnvironment(environment: NodeJS.ProcessEnv = process.env): void {
  delete environment.TOVU_DESKTOP_LOGIN_TOKEN
  if (HOME_AT_LAUNCH === undefined) delete environment.TOVU_HOME
  else environment.TOVU_HOME = HOME_AT_LAUNCH
}
