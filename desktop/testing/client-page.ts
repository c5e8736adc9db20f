// The main window's page in Chromium, served by a real Host. The package and the framework must have been built.

import type { ClientContext } from '@tarnel-ai/tovu-web-frontend/types'
import { chromium, type Page } from 'playwright-core'
import { expect, onTestFinished, type TestContext } from 'vitest'
import type { DesktopUser } from '../src/client/index.ts'
import { DESKTOP_PAGE_MARKERS } from '../src/contracts/page-markers.ts'
import { clientPluginFiles } from './client-plugin.ts'
import { bootTestHost, type TestHostOptions } from './host.ts'
import { requireProgram } from './programs.ts'

declare global {
  interface Window {
    /** The context of a plugin that loads beside the desktop's. */
    neighbour: ClientContext
    /** What the page's plugins share. */
    shared: { react: typeof import('react'); antd: typeof import('antd') }
  }
}

const NEIGHBOUR = `{
  inject: ['slots'],
  apply(ctx) {
    Object.assign(window, { neighbour: ctx, shared: { react: require('react'), antd: require('antd') } })
  },
}`
const NEIGHBOUR_FILES = {
  'korvel.patch.yml': '- insert: [{ id: neighbour, name: neighbour }]',
  ...clientPluginFiles('neighbour', NEIGHBOUR, 'profiles/desktop/node_modules'),
}

export const eventually = <Value>(read: () => Value) => expect.poll(read, { timeout: 30_000 })

export type Markers = Partial<Record<keyof typeof DESKTOP_PAGE_MARKERS, string>>

/** `load` opens the page at the Host's own address for it, with the given markers replaced. */
export async function startClientPage(context: TestContext, options: TestHostOptions = {}) {
  const [host, browser] = await Promise.all([
    bootTestHost({ ...options, files: { ...NEIGHBOUR_FILES, ...options.files } }),
    chromium.launch({ executablePath: requireProgram('chromium', context) }),
  ])
  onTestFinished(() => browser.close())
  const page = await browser.newPage({
    locale: 'en-US',
    viewport: { width: 1440, height: 900 },
    extraHTTPHeaders: host.rendererHeader,
  })
  await page.request.get(host.spec.authenticationUrl, { maxRedirects: 0 })
  const errors: string[] = []
  page.on('pageerror', (error) => errors.push(error.message))

  async function load(markers: Markers = {}): Promise<void> {
    const url = new URL(host.spec.url)
    const changed: Record<string, string | undefined> = markers
    for (const [name, key] of Object.entries(DESKTOP_PAGE_MARKERS)) {
      const value = changed[name]
      if (value !== undefined) url.searchParams.set(key, value)
    }
    await page.goto(url.href)
    await page.getByRole('textbox').or(page.getByText('Failed to load plugins')).waitFor()
  }
  return { host, page, errors, load }
}

/** Replaces the market's sign-in provider with one whose user is signed in. */
export function signIn(
  page: Page,
  user: DesktopUser = { id: '7', userName: 'admin', displayName: '测试管理员' },
): Promise<void> {
  return page.evaluate((user) => {
    window.neighbour.get('desktopUser')?.setProvider({
      getState: () => 'authenticated',
      getUser: () => user,
      subscribe: () => () => {},
      signOut: () => document.body.toggleAttribute('data-signed-out'),
      renderLogin: () => 'sign-in form',
      renderPanel: () => 'user panel',
    })
  }, user)
}

export async function openDesktopSettings(page: Page): Promise<void> {
  await page.getByTestId('button-user-avatar').click()
  await page.getByTestId('menuitem-user-settings').click()
  await page.getByRole('button', { name: /^(Desktop settings|桌面设置)$/ }).click()
}
