import { type Exporter, Logger, type Message } from '@tarnel-ai/korvel'
import type { LogLevel } from '../../contracts/logging.ts'
import type { LogFileSink } from './file-sink.ts'
import { shouldEmit, VERBOSITY } from './levels.ts'
import { localLogTimestamp } from './local-time.ts'

/** Writes the messages of Korvel's loggers to the log files. */
export class FileExporter implements Exporter {
  readonly formatters = {}
  readonly maxLength = 10_240
  /** Korvel hands over everything, so that the threshold can change while the Host runs. */
  readonly levels = { default: VERBOSITY.debug }
  readonly #sink: LogFileSink
  #threshold: LogLevel

  constructor(sink: LogFileSink, threshold: LogLevel = 'info') {
    this.#sink = sink
    this.#threshold = threshold
  }

  setThreshold(threshold: LogLevel): void {
    this.#threshold = threshold
  }

  export(message: Message): void {
    const { ts, type, name } = message
    if (!shouldEmit(type, this.#threshold)) return
    const prefix = `${localLogTimestamp(new Date(ts))} [${type.charAt(0).toUpperCase()}] [${name}]`
    this.#sink.write(type, `${prefix} ${Logger.format(this, message)}`)
  }

  close(): void {
    this.#sink.close()
  }
}
