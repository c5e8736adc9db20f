export type LogType = 'error' | 'warn' | 'info' | 'debug'

export interface Message {
  /** Milliseconds since the epoch. */
  readonly ts: number
  readonly name: string
  readonly type: LogType
  readonly args: readonly unknown[]
}

export interface Exporter {
  /** Renderers of further placeholders, by the letter that follows `%`. */
  readonly formatters?: Readonly<Record<string, (value: unknown) => string>>
  readonly maxLength?: number
  /** The most verbose level wanted, by logger name or as `default`: error 0, warn 1, info 2, debug 3. */
  readonly levels?: Readonly<Record<string, number>>
  export(message: Message): void
}

export interface Logger extends Record<LogType, (...args: unknown[]) => void> {
  /** A logger of another name with the same exporters. */
  (name: string): Logger
  /** Adds an exporter for every logger of the root, and returns its remover. */
  exporter(exporter: Exporter): () => void
}

const LEVELS: Record<LogType, number> = { error: 0, warn: 1, info: 2, debug: 3 }
const FORMATTERS: Exporter['formatters'] = { s: show, o: show, O: show, d: (value) => `${Number(value)}` }

export const Logger = {
  /** The body of a message: placeholders filled, further arguments appended, cut to the exporter's length. */
  format(exporter: Pick<Exporter, 'formatters' | 'maxLength'>, message: Pick<Message, 'args'>): string {
    const [first = '', ...rest] = message.args
    const head = show(first).replace(/%([a-zA-Z])/g, (placeholder, letter: string) => {
      const formatter = exporter.formatters?.[letter] ?? FORMATTERS?.[letter]
      return formatter && rest.length > 0 ? formatter(rest.shift()) : placeholder
    })
    return [head, ...rest.map(show)].join(' ').slice(0, exporter.maxLength)
  },
}

function show(value: unknown): string {
  if (value instanceof Error) return value.stack ?? value.message
  if (typeof value !== 'object') return String(value)
  try {
    return JSON.stringify(value)
  } catch {
    return Object.prototype.toString.call(value)
  }
}

export function createLogger(name: string, exporters: Set<Exporter>): Logger {
  const method =
    (type: LogType) =>
    (...args: unknown[]) =>
      deliver({ ts: Date.now(), name, type, args }, exporters)
  return Object.assign((other: string) => createLogger(other, exporters), {
    error: method('error'),
    warn: method('warn'),
    info: method('info'),
    debug: method('debug'),
    exporter(exporter: Exporter) {
      exporters.add(exporter)
      return () => void exporters.delete(exporter)
    },
  })
}

function deliver(message: Message, exporters: Set<Exporter>): void {
  const level = LEVELS[message.type]
  // A problem must not pass unseen just because nobody has attached an exporter.
  if (exporters.size === 0 && level <= LEVELS.warn)
    console[message.type](`[${message.name}]`, ...message.args)
  for (const exporter of exporters) {
    if (level > (exporter.levels?.[message.name] ?? exporter.levels?.default ?? LEVELS.info)) continue
    try {
      exporter.export(message)
    } catch (cause) {
      console.error('a log exporter failed', cause)
    }
  }
}
