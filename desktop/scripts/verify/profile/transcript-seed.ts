// The transcript view is seeded once, as a user's value, and never over a choice that the user has made.
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Context } from '@tarnel-ai/korvel'
import { isRecord } from '../../../src/contracts/records.ts'
import { check } from '../check.ts'
import type { Installation } from '../installation.ts'
import { withTemporaryFolder, writeFolder } from '../scratch.ts'

const read = (path: string) => readFileSync(path, 'utf8')
const report = (label: string, value: unknown) => console.log(`[verify-profile-boot] ${label} = ${value}`)
/**
 * A section that is absent or not a record gives undefined instead of throwing, so a caller's
 * comparison fails with its own message.
 */
const transcriptView = (section: unknown) => (isRecord(section) ? section.transcriptView : undefined)

/**
 * The module comes from the installation under test. Callers read a true result as "the document
 * was changed" and false as "it was left alone".
 */
async function seed(installation: Installation, document: string): Promise<boolean> {
  const { seedChatTranscriptView } = await installation.load('transcript-view-seed')
  return seedChatTranscriptView(document)
}

/**
 * Both the answer and the text are checked. A seed that answered false but still reformatted the
 * file would pass the first check and fail the second.
 */
export function checkStoredChoiceIsKept(installation: Installation): Promise<void> {
  return withTemporaryFolder('tovu-desktop-transcript-', async (folder) => {
    const stored = 'ui-chat:\n  transcriptView: compact\n'
    writeFolder(folder, { 'settings.yaml': stored })
    const document = join(folder, 'settings.yaml')
    check(
      !(await seed(installation, document)),
      'transcript seed claims it rewrote a user-selected compact mode',
    )
    check(read(document) === stored, 'transcript seed disturbed a user-selected compact document')
  })
}

/** The Host makes the same call before it boots. */
export async function seedFreshProfile(installation: Installation, document: string): Promise<void> {
  // The document must already exist, or the read throws. This is a plain text search, run first
  // because the seed can only be shown to fill a gap if the section is absent.
  check(!read(document).includes('ui-chat'), 'fresh desktop profile already stored a ui-chat section')
  check(
    await seed(installation, document),
    'transcript seed did not fill the missing ui-chat.transcriptView leaf',
  )
}

export function checkCompatibilityProfile(installation: Installation): Promise<void> {
  return withTemporaryFolder('tovu-desktop-compat-transcript-', async (home) => {
    const { prepareDesktopProfile } = await installation.load('profile')
    // The document starts with a section of its own but none for the chat, so the seed has to add
    // to existing content instead of filling an empty file.
    writeFolder(home, { 'settings.yaml': 'tovu-desktop:\n  mode: compatibility\n' })
    const { mode, settingsDocument } = prepareDesktopProfile('1', home, 'win32')
    check(mode === 'compatibility', `compatibility profile composed the wrong shell mode: ${mode}`)
    check(
      await seed(installation, settingsDocument),
      'compatibility profile did not accept the seeded transcript view',
    )
    const text = read(settingsDocument)
    check(
      text.includes('transcriptView: normal'),
      'compatibility profile settings document is missing the seeded transcript view',
    )
    // Line breaks of either kind become a separator, which keeps the report on one line. A break
    // followed by two spaces of indentation prints as a bar and three spaces.
    report('compatibility settings document', text.trim().replace(/\r?\n/g, ' | '))
  })
}

export function checkSeededView({ settings }: Context): void {
  const view = transcriptView(settings.get('ui-chat'))
  check(view === 'normal', `assembled Host resolved ui-chat.transcriptView as ${view}`)
  // The empty fallback lets a namespace that was never described reach the check below as
  // undefined values, instead of failing in the destructuring.
  const { base, user, value } = settings.describe().find(({ ns }) => ns === 'ui-chat') ?? {}
  // An undefined base together with a user value of normal shows that the view came from the
  // user's document and not from a default beneath it.
  check(
    base === undefined && transcriptView(user) === 'normal',
    `assembled Host did not read the transcript view from the user layer: ${JSON.stringify({ base, user, value })}`,
  )
  report('ui-chat.transcriptView', view)
  report('settings.yaml ui-chat section', JSON.stringify(user))
}

/** Changes the view as the framework's Settings row does, and seeds again as the next start would. */
export async function checkUserChangeSurvives(
  installation: Installation,
  { settings }: Context,
  document: string,
): Promise<void> {
  // The update is awaited first, so that the seed meets a stored choice. After it, both the
  // running settings and the file have to say compact, since either could be disturbed without the
  // other.
  await settings.update('ui-chat', { transcriptView: 'compact' })
  check(
    !(await seed(installation, document)),
    'transcript seed claims it rewrote the user-selected compact mode',
  )
  const view = transcriptView(settings.get('ui-chat'))
  check(view === 'compact', 'assembled Host did not keep the user-selected compact mode')
  check(
    read(document).includes('transcriptView: compact'),
    'user-selected compact mode is missing from the settings document',
  )
  report('user-selected compact preserved', view)
}
