/*
 * Runs the local services that the application talks to, and writes their addresses into the
 * environment object it was given. Three of them start together; the ERP follows, because it is
 * handed the gateway. The caller gets a single `close` for all four.
 */
import { randomUUID } from 'node:crypto'
import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { startErp } from 'stand-in-services/erp'
import { startImageRelay } from 'stand-in-services/image-relay'
import { startModelGateway } from 'stand-in-services/model-gateway'
import { startReleaseStorage } from 'stand-in-services/release-storage'
import { desktopProductVersion } from '../desktop/src/base/package-paths.ts'
import { replaceFile } from '../desktop/src/base/state-file.ts'
import { WORKSPACE_ROOT } from './workspace.ts'

/** Kept between runs: the application remembers who signed in, so their token has to stay good. */
function tokenKey(): string {
  const path = join(WORKSPACE_ROOT, '.cache', 'erp-token-key')
  if (!existsSync(path)) replaceFile(path, randomUUID())
  return readFileSync(path, 'utf8')
}

/** Starts the stand-ins of the firm's services, and points whatever the environment leaves unset at them. */
export async function startLocalServices(env: NodeJS.ProcessEnv): Promise<{ close(): Promise<unknown> }> {
  const [gateway, relay, releases] = await Promise.all([
    startModelGateway(),
    startImageRelay(),
    startReleaseStorage(),
  ])
  const erp = await startErp({ gateway, tokenKey: tokenKey() })
  releases.publish(desktopProductVersion())

  // Replaces any value already there, whereas the next two settings give way to one.
  env.DESKTOP_OFFICIAL_API_BASE_URL = erp.root
  // An empty value counts as unset. The endpoint already set wins, then `GEMINI_RELAY_BASE`, then
  // the local relay.
  env.TOVU_GENERATE_IMAGE_ENDPOINT ||= env.GEMINI_RELAY_BASE || relay.root
  if (!env.DESKTOP_RELEASE_BASE) Object.assign(env, releases.environment)

  console.log('No ERP is configured, so the local services are running. Sign in with:')
  console.log(
    `  account:  ${erp.accounts.map(({ userName }) => userName).join(' or ')}\n  password: ${erp.password}`,
  )
  // Each service is told to close at once, and the first failure rejects the whole.
  return { close: () => Promise.all([erp, gateway, relay, releases].map((service) => service.close())) }
}
