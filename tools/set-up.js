// Brings a checkout to the point where its scripts can run. Plain JavaScript, because this is the one
// script that runs on the machine's own Node; it installs the Node that all the others use.
import { spawnSync } from 'node:child_process'
import { createHash, randomUUID } from 'node:crypto'
import { existsSync, mkdirSync, readdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { delimiter, join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { RELEASE_VARIABLES, WINDOWS_SIGNING_KEYS } from '../desktop/scripts/packaging/credential-names.js'

const root = fileURLToPath(new URL('..', import.meta.url))

/** Programs that the tests run, and the Debian packages that bring them. */
const TEST_PROGRAMS = {
  chromium: ['chromium', 'fonts-noto-cjk'],
  curl: ['curl'],
  fish: ['fish'],
  'g++': ['g++', 'make', 'python3'],
  ip: ['iproute2'],
  makensis: ['nsis'],
  openssl: ['openssl'],
  ps: ['procps'],
  unzip: ['unzip'],
  wine: ['wine', 'wine64'],
  'xvfb-run': ['xvfb', 'xauth'],
  zsh: ['zsh'],
}

/** The packaging commands set up too, and their credentials are for the packager alone. */
function forgetCredentials() {
  const credentials = [...RELEASE_VARIABLES, ...WINDOWS_SIGNING_KEYS]
  for (const name of Object.keys(process.env)) {
    if (credentials.includes(name.toUpperCase())) delete process.env[name]
  }
}

/** @param {string} command @param {string[]} args */
function run(command, args) {
  const env = { ...process.env, DEBIAN_FRONTEND: 'noninteractive' }
  const shell = process.platform === 'win32' // npm is a batch file there
  if (spawnSync(command, args, { cwd: root, env, shell, stdio: 'inherit' }).status === 0) return
  console.error(`Set-up failed: ${command} ${args.join(' ')}`)
  process.exit(1)
}

const patches = readdirSync(join(root, 'patches')).filter((file) => file.endsWith('.patch'))

/**
 * After the first install this script runs on the Node that it is about to replace. Windows cannot delete
 * the running program or the batch file that started it, but it can move them.
 */
function retireWindowsNode() {
  const retired = join(root, '.cache', 'retired-node')
  try {
    rmSync(retired, { recursive: true, force: true })
  } catch {
    // An earlier one still runs, and goes next time.
  }
  // The batch file first: without it `node` is the machine's own again, even if the install never ends.
  const files = [
    '.bin/node.cmd',
    'node/bin/node.exe',
    `node/node_modules/node-win-${process.arch}/bin/node.exe`,
  ]
  mkdirSync(retired, { recursive: true })
  for (const path of files.map((file) => join(root, 'node_modules', file))) {
    if (existsSync(path)) renameSync(path, join(retired, randomUUID()))
  }
}

function installDependencies() {
  // A changed patch applies only to the package as it was published, so it needs a fresh install too.
  const hash = createHash('sha256')
  for (const file of ['package-lock.json', ...patches.map((name) => `patches/${name}`)])
    hash.update(readFileSync(join(root, file)))
  const wanted = hash.digest('hex')
  const stamp = join(root, 'node_modules', '.installed-from')
  if (existsSync(stamp) && readFileSync(stamp, 'utf8') === wanted) return
  console.log('Installing dependencies…')
  rmSync(stamp, { force: true })
  if (process.platform === 'win32') retireWindowsNode()
  // Before version 11, npm ignores `allowScripts`. Only `node` needs its script, which fetches the program.
  run('npm', ['ci', '--ignore-scripts', '--loglevel=error'])
  run('npm', ['rebuild', 'node', '--loglevel=error'])
  writeFileSync(stamp, wanted)
}

/** Each `patches/<package>@<version>.patch` names its files relative to the installed package; `+` ends a scope. */
function applyPatches() {
  for (const name of patches) {
    const installed = name.slice(0, name.lastIndexOf('@')).replace('+', '/')
    const apply = ['apply', `--directory=node_modules/${installed}`, `patches/${name}`]
    const applied = spawnSync('git', [...apply, '--reverse', '--check'], { cwd: root }).status === 0
    if (!applied) run('git', apply)
  }
}

/** @param {Record<string, string[]>} programs */
function installPrograms(programs) {
  const folders = (process.env.PATH ?? '').split(delimiter)
  const missing = Object.entries(programs).filter(([name]) => !folders.some((f) => existsSync(join(f, name))))
  if (missing.length === 0) return
  const names = missing.map(([name]) => name).join(', ')
  const packages = missing.flatMap(([, debianPackages]) => debianPackages)
  if (process.getuid?.() !== 0 || !existsSync('/etc/debian_version')) {
    console.log(`Not found: ${names}. On Debian or Ubuntu: sudo apt-get install ${packages.join(' ')}`)
    return
  }
  console.log(`Installing ${names}…`)
  run('apt-get', ['update', '-qq'])
  run('apt-get', ['install', '-qq', '--yes', '--no-install-recommends', ...packages])
}

forgetCredentials()
installDependencies()
applyPatches()
if (process.argv.includes('--for-tests')) installPrograms(TEST_PROGRAMS)
if (process.argv.includes('--for-start') && process.platform === 'linux') {
  installPrograms({ chromium: TEST_PROGRAMS.chromium })
}
