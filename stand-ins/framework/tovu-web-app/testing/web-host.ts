/*
 * Gives browser tests a running host and a page to open it with. `bootWebHost` boots the app and
 * returns its context, `webClientUrl` derives the client's address from that context, and
 * `openPage` starts Chromium. The context and the browser are both released through
 * `onTestFinished`, so the two functions have to be called while a test runs.
 */
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import type { Context } from '@tarnel-ai/korvel'
import type { Patch } from '@tarnel-ai/korvel-plugin-loader'
import { boot, loadOverlayPatches } from '@tarnel-ai/tovu-app-boot'
import type {} from '@tarnel-ai/tovu-web-app'
import { chromium, type Page } from 'playwright-core'
import { onTestFinished, type TestContext } from 'vitest'
import { writeFiles } from '../../../../desktop/testing/files.ts'
import { requireProgram } from '../../../../desktop/testing/programs.ts'

/** Boots the base and web-app bundles in the home, which also serves as the profile. */
export async function bootWebHost(home: string, patches: Patch[] = []): Promise<Context> {
  // The root config has no rows, so what the host runs is given by the patch list below.
  writeFiles(home, { 'root.yml': '[]' })
  const bundles = ['tovu-base', 'tovu-web-app'].flatMap((name) =>
    loadOverlayPatches('test', fileURLToPath(new URL(`../../${name}/korvel.patch.yml`, import.meta.url))),
  )
  const ctx = await boot('test', join(home, 'root.yml'), [
    ...bundles,
    { id: 'settings', config: { tovuHome: home } },
    { id: 'web-runtime', config: { printUrl: false } },
    ...patches,
  ])
  onTestFinished(() => ctx.fiber.dispose())
  return ctx
}

export async function openPage(context: TestContext): Promise<Page> {
  const browser = await chromium.launch({ executablePath: requireProgram('chromium', context) })
  onTestFinished(() => browser.close())
  return browser.newPage({ locale: 'en-US' })
}

/**
 * Call it after `bootWebHost` has resolved, because the port is read from the running web server.
 */
export function webClientUrl(ctx: Context): string {
  return ctx.connection.authenticatedUrl(`http://127.0.0.1:${ctx.webServer.port}`)
}
