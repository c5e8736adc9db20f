// Checks the built vendor bundle in an emulated page: the kit joins the module table, draws a menu and takes a click.
import { readFileSync } from 'node:fs'
import { createRequire } from 'node:module'
import { dirname, join } from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import type { DOMWindow } from 'jsdom'
import { runCommand } from '../../command.ts'
import { OUTPUT_ROOT } from '../../package-root.ts'
import { addElement, emulatedPage, fixture } from './emulated-page.ts'
import { VENDOR_FILES, VENDOR_FOLDER } from './modules.ts'

const built = (name: string) => readFileSync(join(OUTPUT_ROOT, VENDOR_FOLDER, name), 'utf8')

/**
 * Resolving the manifest finds the package folder wherever it is installed; the browser build is
 * then read by path.
 */
function pageBuild(name: string): string {
  const folder = dirname(createRequire(import.meta.url).resolve(`${name}/package.json`))
  return readFileSync(join(folder, 'umd', `${name}.production.min.js`), 'utf8')
}

/** Read from the text, since the emulator resolves no custom property from a sheet this large. */
function containerColour(styles: string): string {
  // The build appends the lifted tokens at the end of the sheet, so the last `:root` is the
  // generated one. If the token is missing the result is empty, which fails the verdict.
  const rootBlock = styles.slice(styles.lastIndexOf(':root'))
  return /--ant-color-bg-container\s*:([^;]*);/.exec(rootBlock)?.[1]?.trim() ?? ''
}

async function verdict(window: DOMWindow): Promise<string> {
  const { document, __ModuleLoader__: loader } = window
  // React comes first, because the browser build of `react-dom` reads the global that it sets.
  for (const script of [pageBuild('react'), pageBuild('react-dom'), fixture('smoke-page.js')])
    addElement(document.head, 'script', script)
  // Kept before the merge script runs, since that script replaces `create` on the same loader
  // object. The module system is created only after that, so that the kit can join its table.
  const facadeCreate = loader.create
  addElement(document.body, 'script', built(VENDOR_FILES.merge))
  const modules = window.smoke.createModuleSystem()

  const wrapped = loader.create !== facadeCreate
  console.log('1) create wrapped:', wrapped ? 'YES' : 'NO')
  const kit = modules.require('antd')
  const runtime = modules.require('@ant-design/cssinjs')
  console.log(`2) antd: ${typeof kit}, Dropdown: ${typeof kit.Dropdown}`)
  console.log(`   cssinjs: ${typeof runtime}, StyleProvider: ${typeof runtime.StyleProvider}`)
  const styles = built(VENDOR_FILES.styles)
  addElement(document.head, 'style', styles)
  const colour = containerColour(styles)
  console.log(`3) --ant-color-bg-container: ${JSON.stringify(colour)}`)

  window.smoke.renderMenu(modules)
  // Gives the page's timers and frames time to draw the menu; the query below looks only once.
  await delay(600)
  const popup = document.querySelector('.ant-dropdown') !== null
  const items = [...document.querySelectorAll('.ant-dropdown-menu-item')]
  console.log(`4) popup rendered: ${popup} | items: ${items.map((item) => item.textContent).join('/')}`)
  // Stops here, since without an item there is nothing to click.
  if (!items[0]) return 'SMOKE-FAIL: no menu item rendered'

  // The event must bubble, because React listens at its root container and not on the item itself.
  items[0].dispatchEvent(new window.MouseEvent('click', { bubbles: true, cancelable: true }))
  await delay(150)
  const { clicked } = window.smoke
  console.log('5) click captured:', JSON.stringify(clicked))
  // Every condition must hold. `colour` is a string, so it counts as true only when the token was
  // found with a value.
  const passed = wrapped && typeof kit.Dropdown === 'object' && popup && clicked.includes('profile') && colour
  return passed ? 'SMOKE-PASS' : 'SMOKE-FAIL'
}

await runCommand(async () => {
  // Exiting from the write's callback lets the outcome reach stdout first. The exit code is 0 for
  // a pass and 1 for any other outcome.
  const outcome = await verdict(emulatedPage(built(VENDOR_FILES.core)))
  // The open menu's timers would keep the process alive, and closing the page under them makes them throw.
  process.stdout.write(`${outcome}\n`, () => process.exit(outcome === 'SMOKE-PASS' ? 0 : 1))
})
