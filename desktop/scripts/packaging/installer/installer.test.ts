/*
 * Compiles the NSIS installer, runs it silently under Wine, and compares the steps it took with
 * the expected ones. `compileInstaller` writes the messages file first, because both scripts are
 * compiled with its path, and leaves `installer.exe` and `program.exe` in one temporary folder.
 * `install` copies `program.exe` under the names of the programs a scene needs, adds marker files,
 * runs the installer, and passes the lines of `log` through `nameStep`. Two tests stop short of
 * Wine: one inspects the compiled file, the other only the manifest.
 */
import { execFileSync } from 'node:child_process'
import { existsSync, readFileSync } from 'node:fs'
import { createRequire } from 'node:module'
import { dirname, join } from 'node:path'
import { expect, type TestContext, test } from 'vitest'
import manifest from '../../../package.json' with { type: 'json' }
import { DESKTOP_EXECUTABLE_NAME, DESKTOP_PRODUCT_NAME } from '../../../src/base/identity.ts'
import { DESKTOP_INSTALLER_QUIT_FLAG } from '../../../src/launcher/lifetime/command-line.ts'
import { temporaryFolder, writeFiles } from '../../../testing/files.ts'
import { requireProgram } from '../../../testing/programs.ts'
import { requireWindows, windowsPath } from '../../../testing/wine.ts'
import { PACKAGE_ROOT } from '../../package-root.ts'
import { assertPortableExecutable } from '../artifacts/portable-executable.ts'
import {
  WINDOWS_EXECUTABLE_FILE,
  WINDOWS_INSTALLER_FILE,
  WINDOWS_PORTABLE_FILE,
} from '../artifacts/windows-artifacts.ts'

/**
 * An ES module has no `require` of its own. This one finds the folder of `app-builder-lib` and
 * loads its internal `nsisLang` module.
 */
const require = createRequire(import.meta.url)
const TEMPLATES = join(dirname(require.resolve('app-builder-lib/package.json')), 'templates', 'nsis')

/** The installer's texts as the patched packager writes them. */
async function writeMessages(path: string): Promise<void> {
  const {
    addCustomMessageFileInclude,
    LangConfigurator,
  } = require('app-builder-lib/out/targets/nsis/nsisLang')
  // These two methods take the place of a whole packager: resources come from our `build` folder,
  // and the "temporary" file is the path that the caller chose, so the messages land where
  // `MESSAGES` points.
  const packager = {
    getResource: (_custom: undefined, name: string) => join(PACKAGE_ROOT, 'build', name),
    getTempFile: () => path,
  }
  const languages = new LangConfigurator({ installerLanguages: ['en_US', 'zh_CN'] })
  await addCustomMessageFileInclude('messages.yml', packager, { include() {} }, languages)
}

async function compileInstaller(context: TestContext): Promise<string> {
  const makensis = requireProgram('makensis', context)
  const folder = temporaryFolder()
  const defines = {
    PRODUCT_NAME: DESKTOP_PRODUCT_NAME,
    EXECUTABLE_NAME: manifest.build.win.executableName,
    MESSAGES: join(folder, 'messages.nsh'),
    HOOKS: join(PACKAGE_ROOT, 'build', manifest.build.nsis.include),
    // Each check starts a process, which is slow under Wine.
    QUIT_CHECKS: 3,
  }
  await writeMessages(defines.MESSAGES)
  // Both scripts get the same defines and include folders; only the script and the output name
  // differ. `execFileSync` throws when makensis fails, so a warning already fails the test here.
  for (const name of ['installer', 'program']) {
    const args = [
      // Warnings are errors for the packager too.
      ...['-WX', '-V2', '-INPUTCHARSET', 'UTF8'],
      ...Object.entries(defines).map(([key, value]) => `-D${key}=${value}`),
      ...[TEMPLATES, join(TEMPLATES, 'include')].map((path) => `-X!addincludedir "${path}"`),
      `-XOutFile "${join(folder, `${name}.exe`)}"`,
      join(import.meta.dirname, 'fixtures', `${name}.nsi`),
    ]
    execFileSync(makensis, args, { env: { ...process.env, LC_ALL: 'C.UTF-8' } })
  }
  return folder
}

/** Installs silently under Wine, and tells which programs the installer started. */
async function install(context: TestContext, scene: { markers?: string[]; programs?: string[] }) {
  const windows = await requireWindows(context)
  const folder = await compileInstaller(context)
  const program = readFileSync(join(folder, 'program.exe'))
  // The compiled `program.exe` plays PowerShell in each scene, and any further program that the
  // scene names.
  for (const name of ['powershell.exe', ...(scene.programs ?? [])]) writeFiles(folder, { [name]: program })
  // Markers are empty files, so only their names carry meaning.
  for (const name of scene.markers ?? []) writeFiles(folder, { [name]: '' })

  const env = { SCENE: windowsPath(folder) }
  const { status } = await windows.run(join(folder, 'installer.exe'), ['/S'], { env })
  expect(status).toBe(0)
  // The file is UTF-16. Read as UTF-8, its letters would have zero bytes between them, and the
  // text would not be found.
  expect(readFileSync(join(folder, 'installed'), 'utf16le')).toContain('This may take several minutes')
  // The first two ask whether PowerShell is usable.
  return readFileSync(join(folder, 'log'), 'utf8').trim().split('\n').slice(2).map(nameStep)
}

/**
 * Turns one log line into a short step name. A line that fits no known form comes back unchanged,
 * so an unexpected command shows up in full when the steps are compared.
 */
function nameStep(line: string): string {
  if (line.startsWith('old-uninstaller.exe')) return 'uninstall'
  // Anything wider than the exact name would also hit unrelated programs in the installation folder.
  if (!line.includes(`? {$_.Name -ieq '${WINDOWS_EXECUTABLE_FILE}' -and`)) return line
  // The installation folder may hold no executable: what runs may be a portable copy.
  if (line.includes(`ExecutablePath | % { & $_ ${DESKTOP_INSTALLER_QUIT_FLAG}`)) return 'ask'
  // This has to come after the test for the quit flag: a request to quit that has no
  // `Stop-Process` would otherwise count as a search.
  if (!line.includes('Stop-Process')) return 'search'
  return line.includes('-Force') ? 'force' : 'end'
}

// The number of searches follows from `QUIT_CHECKS`, which is 3. The hung instance is found once,
// asked, and looked for three more times before `end` and `force`, which makes seven steps. The
// one that quits is gone at the first check after `ask`, so no further step follows.
test.for([
  { name: 'goes on at once when no instance runs', markers: [], steps: ['search'] },
  {
    name: 'asks a running instance to quit, and never ends one that does',
    markers: ['running'],
    steps: ['search', 'ask', 'search'],
  },
  {
    name: 'ends a hung instance only after the last check, and still installs',
    markers: ['running', 'hung'],
    steps: ['search', 'ask', 'search', 'search', 'search', 'end', 'force'],
  },
])('the installer $name', async ({ markers, steps }, context) => {
  expect(await install(context, { markers })).toEqual(steps)
})

test('an old uninstaller that keeps ending with code 2 does not fail the upgrade', async (context) => {
  // The old uninstaller is placed as `uninstall.exe`, while its log line starts with
  // `old-uninstaller.exe`. Only the presence of that step is checked here; that the upgrade
  // succeeds is checked by the exit status in `install`.
  expect(await install(context, { programs: ['uninstall.exe'] })).toContain('uninstall')
})

test('the installer is aware of long paths and has our Chinese text for the slow stage', async (context) => {
  const folder = await compileInstaller(context)
  const installer = join(folder, 'installer.exe')
  assertPortableExecutable(installer, 'installer')
  // Latin-1 maps each byte to one character, so a pattern can search the binary for its embedded
  // manifest.
  expect(readFileSync(installer, 'latin1')).toMatch(/<longPathAware[^>]*>true</)
  // The single quotes keep `${PRODUCT_NAME}` as literal text, for NSIS to fill in. 2052 is the
  // Windows language number of Simplified Chinese.
  expect(readFileSync(join(folder, 'messages.nsh'), 'utf8')).toContain(
    'LangString installing 2052 "${PRODUCT_NAME}正在安装，可能需要几分钟；请保持此窗口打开。"',
  )
})

test('the configuration gives the files the names that the verifiers and the updater expect', () => {
  const { win, nsis } = manifest.build
  // The patterns hold literal `${arch}` and `${ext}`, which the packager fills in. A string
  // pattern replaces only the first occurrence, so each may appear just once in a name.
  const named = (pattern: string, ext: string) => pattern.replace('${arch}', 'x64').replace('${ext}', ext)
  expect(win.executableName).toBe(DESKTOP_EXECUTABLE_NAME)
  expect(named(nsis.artifactName, 'exe')).toBe(WINDOWS_INSTALLER_FILE)
  expect(named(win.artifactName, 'zip')).toBe(WINDOWS_PORTABLE_FILE)
  expect(existsSync(join(PACKAGE_ROOT, nsis.license))).toBe(true)
})
