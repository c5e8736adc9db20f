// Loaded first in every process and thread of the executable, script mode included: it makes Node
// describe itself as Electron does. Plain JavaScript, so that script mode costs no type stripping.
const { realpathSync } = require('node:fs')
const Module = require('node:module')
const { dirname, join } = require('node:path')
const { getEnvironmentData, setEnvironmentData } = require('node:worker_threads')
const { readablePath } = require('./archive.cjs')

const ELECTRON_VERSION = '43.10.1'

const { STAND_IN_EXECUTABLE, STAND_IN_PLATFORM } = process.env
const executable = realpathSync(STAND_IN_EXECUTABLE ?? String(getEnvironmentData('stand-in-executable')))
setEnvironmentData('stand-in-executable', executable)
delete process.env.STAND_IN_EXECUTABLE

process.execPath = executable
process.argv[0] = executable
// A forked child goes through the executable again, which names this file itself.
if (process.execArgv[1]?.endsWith('identity.cjs')) process.execArgv.splice(0, 2)
Object.assign(process.versions, { electron: ELECTRON_VERSION })
Object.assign(process, { resourcesPath: join(dirname(executable), 'resources') })

if (STAND_IN_PLATFORM === 'darwin') Object.defineProperty(process, 'platform', { value: 'darwin' })
else if (STAND_IN_PLATFORM && STAND_IN_PLATFORM !== process.platform) {
  throw new Error(`The shell stand-in does not implement STAND_IN_PLATFORM=${STAND_IN_PLATFORM}`)
}

// In script mode the script may lie inside the application archive.
const { runMain } = Module
Module.runMain = (script) => {
  if (script === undefined || readablePath(script) === script) return runMain(script)
  process.argv[1] = readablePath(script)
  return runMain(process.argv[1])
}

// As in a packaged application. The main thread of the main process puts a hook in front of this one.
Module.registerHooks({
  resolve(specifier, context, nextResolve) {
    if (specifier !== 'electron' && specifier !== 'electron/main') return nextResolve(specifier, context)
    const code = context.conditions.includes('import') ? 'ERR_MODULE_NOT_FOUND' : 'MODULE_NOT_FOUND'
    throw Object.assign(new Error(`Cannot find module '${specifier}'`), { code })
  },
})
