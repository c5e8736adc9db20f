/**
 * Maps the command line to a single action, or throws for the caller to report.
 */
export type DesktopCliAction = 'export-diagnostics' | 'help' | 'version' | 'launch'

export const DESKTOP_CLI_HELP = `Usage: tovu-plugin-desktop [options]

Launch the packaged application with the selected Web-capable profile.

Options:
  --export-diagnostics  export logs and crash evidence without launching the app
  -h, --help            display help
  -V, --version         display version
`

const OPTIONS = new Map<string, DesktopCliAction>([
  ['--export-diagnostics', 'export-diagnostics'],
  ['--help', 'help'],
  ['-h', 'help'],
  ['--version', 'version'],
  ['-V', 'version'],
])

/** At most one option; nothing is passed on to the application. */
export function parseDesktopCli(args: readonly string[]): DesktopCliAction {
  const [option, ...others] = args
  // An unknown option gives undefined and falls through to the error. So does a known one with
  // company: "-h 3000" throws "unknown arguments: -h 3000".
  const action = option === undefined ? 'launch' : OPTIONS.get(option)
  if (action && others.length === 0) return action
  throw new Error(`unknown arguments: ${args.join(' ')}`)
}
