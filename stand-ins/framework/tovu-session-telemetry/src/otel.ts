import { SessionTelemetryBackend } from './index.ts'

/** Holds the one backend place, as the framework's own backend does, and sends nothing anywhere. */
export default class SilentBackend extends SessionTelemetryBackend {
  readonly sharing = 'none'

  emit(): void {}
}
