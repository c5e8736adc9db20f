// The framework folds a finished turn's reasoning and tool rows by default; this product shows them.
import { DESKTOP_PACKAGE_NAME } from '../../base/identity.ts'
import { attemptJson } from '../../contracts/attempt.ts'
import { isRecord } from '../../contracts/records.ts'
import { isJsonDocument, printJson, withChanges } from './document.ts'
import { readSeedDocument, writeSeedDocument } from './seed-file.ts'
import { readYamlLeaf, withYamlLeaf } from './yaml-leaf.ts'

export const CHAT_SETTINGS_NAMESPACE = 'ui-chat'
export const TRANSCRIPT_VIEW_FIELD = 'transcriptView'
export const TRANSCRIPT_VIEW_NORMAL = 'normal'
export const DESKTOP_DEFAULT_TRANSCRIPT_VIEW = TRANSCRIPT_VIEW_NORMAL

/**
 * Shared by the YAML and JSON paths and by the log message, so all three name the same leaf.
 */
const LEAF = {
  namespace: CHAT_SETTINGS_NAMESPACE,
  field: TRANSCRIPT_VIEW_FIELD,
  value: DESKTOP_DEFAULT_TRANSCRIPT_VIEW,
}

export interface TranscriptViewSeedLogger {
  info(message: string): void
  warn(message: string): void
}

/** Neither text nor problem: the user has chosen already. */
interface Seeded {
  /**
   * The complete new document, not just the added field.
   */
  readonly text?: string
  readonly problem?: string
}

/** Stores the product's default where no value is stored. Answers whether it wrote. */
export async function seedChatTranscriptView(
  settingsPath: string,
  { logger }: { readonly logger?: TranscriptViewSeedLogger } = {},
): Promise<boolean> {
  // The path alone decides the format; the content is not sniffed.
  const seed = isJsonDocument(settingsPath) ? seedJson : seedYaml
  const { text, problem } = seed(readSeedDocument(settingsPath))
  if (problem) logger?.warn(`${DESKTOP_PACKAGE_NAME}: ${settingsPath} ${problem}`)
  // A problem comes without text, so this also ends the run after a warning.
  if (!text) return false
  await writeSeedDocument(settingsPath, text)
  // Logged after the write has finished, so a failed write rejects without claiming success.
  logger?.info(
    `${DESKTOP_PACKAGE_NAME}: seeded ${LEAF.namespace}.${LEAF.field}=${LEAF.value} into ${settingsPath}`,
  )
  return true
}

function seedYaml(document: string | undefined): Seeded {
  // Undefined stands for bytes that are not valid UTF-8. They skip both steps and end in the
  // problem below.
  if (document !== undefined) {
    // A field that is present but empty is not undefined, so it counts as a choice.
    if (readYamlLeaf(document, LEAF) !== undefined) return {}
    const text = withYamlLeaf(document, LEAF)
    if (text) return { text }
  }
  return {
    problem:
      'stores ui-chat in a form this seed cannot extend safely; leaving transcriptView at the upstream default (transcriptView stays absent)',
  }
}

function seedJson(document: string | undefined): Seeded {
  // A blank or missing document starts as an empty map. Undecodable bytes become an empty string,
  // which fails to parse and is reported as invalid JSON.
  const root = document?.trim() === '' ? {} : attemptJson(document ?? '')
  if (root === undefined) return { problem: 'is not valid JSON; leaving it untouched' }
  if (!isRecord(root)) return { problem: 'is not a map of namespace sections; leaving it untouched' }
  const { [LEAF.namespace]: section = {} } = root
  // `hasOwn` looks for the key rather than a value, so a stored null is respected. A section that
  // is not a map is left alone without a warning.
  if (!isRecord(section) || Object.hasOwn(section, LEAF.field)) return {}
  return { text: printJson(withChanges(root, { [LEAF.namespace]: { [LEAF.field]: LEAF.value } })) }
}
