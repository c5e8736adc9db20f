// Until it is acknowledged, the Web client greets a first start with a notice meant for developers.
import { DESKTOP_PACKAGE_NAME } from '../../base/identity.ts'
import { readSeedDocument, writeSeedDocument } from './seed-file.ts'
import { readYamlLeaf, withYamlLeaf } from './yaml-leaf.ts'

export const WELCOME_NOTICE_VERSION = '2026-08-13.1'

const LEAF = { namespace: 'ui-onboarding', field: 'welcomeNoticeVersion', value: WELCOME_NOTICE_VERSION }

/** Raises a missing or older acknowledgement; never lowers a newer one. */
export async function seedWelcomeNoticeAcknowledgement(
  settingsPath: string,
  { logger }: { readonly logger?: { info(message: string): void } } = {},
): Promise<void> {
  const document = readSeedDocument(settingsPath)
  if (document === undefined) return
  const stored = readYamlLeaf(document, LEAF) ?? ''
  if (typeof stored === 'object' || String(stored) >= WELCOME_NOTICE_VERSION) return
  const text = withYamlLeaf(document, LEAF)
  if (!text) return
  await writeSeedDocument(settingsPath, text)
  logger?.info(
    `${DESKTOP_PACKAGE_NAME}: seeded welcome notice acknowledgement (${WELCOME_NOTICE_VERSION}) into ${settingsPath}`,
  )
}
