import { join } from 'node:path'
import { attempt } from '../../contracts/attempt.ts'
import { openHostLogSink } from '../../diagnostics/logs/host-log.ts'
import { migrateRetiredSessionPresets } from '../../profiles/sessions/preset-migration.ts'
import { seedChatTranscriptView } from '../../profiles/settings/transcript-view-seed.ts'
import { seedWelcomeNoticeAcknowledgement } from '../../profiles/settings/welcome-notice-seed.ts'
import type { DesktopHostServices } from '../options.ts'
import { bootGeneration, type Generation } from './generation.ts'

/** Boots the generation of a child process, which keeps a log of its own. The result inspects the root. */
export async function bootDesktopHost(generation: Generation): Promise<() => DesktopHostServices> {
  const { homeDir, logDirectory, prepared } = generation.options
  const logSink = openHostLogSink(logDirectory)
  // A line that cannot be written must not fail the step that it tells of.
  const logger = {
    info: (line: string) => attempt(() => logSink?.write('info', line)),
    warn: (line: string) => attempt(() => logSink?.write('warn', line)),
  }

  const root = await bootGeneration(generation, {
    logSink,
    releases: { 'Host log sink': () => logSink?.close() },
    async beforeBoot() {
      await migrateRetiredSessionPresets(join(homeDir, 'sessions'), logger)
      await seedWelcomeNoticeAcknowledgement(join(homeDir, 'settings.yaml'), { logger })
      await seedChatTranscriptView(prepared.settingsDocument, { logger })
    },
  })
  return () => ({
    frRuntime: root.get('ferrowRuntime') !== undefined,
    frOnboarding: root.get('ferrowOnboarding') !== undefined,
  })
}
