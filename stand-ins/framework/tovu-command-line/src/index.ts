import type { Context } from '@tarnel-ai/korvel'

declare module '@tarnel-ai/korvel' {
  interface Services {
    commandLine: CommandLine
    appExit: (code: number) => void
  }
}

export interface CommandLine {
  readonly args: readonly string[]
  /** The value that follows a flag such as `--port`. */
  option(flag: string): string | undefined
}

/** Provides the services `commandLine` and `appExit`. */
export function provideCommandLine(
  ctx: Context,
  { args, exit }: { args: readonly string[]; exit: (code: number) => void },
): void {
  const option = (flag: string) => (args.includes(flag) ? args[args.indexOf(flag) + 1] : undefined)
  ctx.provide('commandLine', { args, option })
  ctx.provide('appExit', exit)
}
