/*
 * Shows a notification for a version that differs from the last one announced, and remembers it in
 * a small JSON file. Loading starts in the constructor, and announcing waits for it, so a version
 * stored by an earlier start stays quiet. A damaged file counts as nothing announced and is
 * rewritten. Once the lifetime signal is aborted, no new write starts and no notification is
 * shown.
 */
import { createReadStream } from 'node:fs'
import { DESKTOP_PRODUCT_NAME, DESKTOP_PRODUCT_NAME_EN } from '../../base/identity.ts'
import { errorCode } from '../../contracts/errors.ts'
import { type DesktopLocale, pairedTexts } from '../../contracts/locale.ts'
import { hasExactKeys } from '../../contracts/records.ts'
import type { DesktopNotification, DesktopUpdateAdapter } from '../../contracts/runtime.ts'
import { writeAtomically } from '../../profiles/state/atomic-write.ts'
import { readCappedJson } from '../capped-json.ts'
import { isSupportedVersion } from '../channels.ts'

const MAX_STATE_BYTES = 4096
const CURRENT_FORMAT = { version: 3, key: 'lastNotifiedVersion' }
const EARLIER_FORMAT = { version: 2, key: 'lastPromptedVersion' }

const ANNOUNCEMENT = pairedTexts<(version: string) => DesktopNotification>({
  en: (version) => ({
    title: `${DESKTOP_PRODUCT_NAME_EN} Update Available`,
    body: `Version ${version} is ready to download. Open ${DESKTOP_PRODUCT_NAME_EN} to continue.`,
  }),
  zh: (version) => ({
    title: `${DESKTOP_PRODUCT_NAME} 有可用更新`,
    body: `版本 ${version} 已可下载。打开 ${DESKTOP_PRODUCT_NAME} 即可继续。`,
  }),
})

interface StoredState {
  readonly lastNotifiedVersion?: string
  /** The file is damaged or in the earlier format. */
  readonly needsRewrite: boolean
}

/** Announces a version once, across starts. Its file is optional: the worst loss is a repeated notification. */
export class UpdateAnnouncer {
  readonly stateReady: Promise<void>
  readonly #adapter: DesktopUpdateAdapter
  readonly #lifetime: AbortSignal
  #lastNotifiedVersion: string | undefined

  constructor(adapter: DesktopUpdateAdapter, lifetime: AbortSignal) {
    this.#adapter = adapter
    this.#lifetime = lifetime
    this.stateReady = this.#load()
  }

  async announce(version: string, locale: () => DesktopLocale): Promise<void> {
    await this.stateReady
    if (version === this.#lastNotifiedVersion) return
    // Set before the save is awaited, so that a second call for the same version returns above
    // instead of notifying twice.
    this.#lastNotifiedVersion = version
    await this.#save()
    // Disposal may have come during the save, hence another look at the signal. The locale is read
    // only now, after the waits.
    if (!this.#lifetime.aborted) this.#adapter.notify(ANNOUNCEMENT[locale()](version))
  }

  async #load(): Promise<void> {
    const state = await readState(this.#adapter.statePath)
    this.#lastNotifiedVersion = state.lastNotifiedVersion
    if (state.needsRewrite) await this.#save()
  }

  async #save(): Promise<void> {
    if (this.#lifetime.aborted) return
    // With no version known, JSON.stringify drops the undefined key, and the file holds just the
    // format version, which parses as valid.
    const state = { version: CURRENT_FORMAT.version, [CURRENT_FORMAT.key]: this.#lastNotifiedVersion }
    await writeAtomically(this.#adapter.statePath, `${JSON.stringify(state, null, 2)}\n`).catch(() => {})
  }
}

async function readState(path: string): Promise<StoredState> {
  try {
    // The stream's end is inclusive, so up to 4097 bytes arrive, one more than allowed. That extra
    // byte gives away an oversized file.
    return parseState(await readCappedJson(createReadStream(path, { end: MAX_STATE_BYTES }), MAX_STATE_BYTES))
  } catch (cause) {
    // A missing file is the normal first start and is not created here. Any other failure asks for
    // a rewrite.
    return { needsRewrite: errorCode(cause) !== 'ENOENT' }
  }
}

function parseState(value: unknown): StoredState {
  for (const format of [CURRENT_FORMAT, EARLIER_FORMAT]) {
    // The key and the number must belong together: version 3 with the earlier key fits neither
    // format and counts as damage.
    if (!hasExactKeys(value, ['version'], [format.key]) || value.version !== format.version) continue
    const lastNotifiedVersion = value[format.key]
    if (lastNotifiedVersion === undefined || isSupportedVersion(lastNotifiedVersion))
      return { lastNotifiedVersion, needsRewrite: format !== CURRENT_FORMAT }
  }
  return { needsRewrite: true }
}
