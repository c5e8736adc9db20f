import { DESKTOP_SHARED_BUNDLE_PREFIX } from '../../../src/contracts/routes.ts'
import { KIT_MODULES, SEED_MODULES, VENDOR_FILES } from './modules.ts'

/** Runs in the page before the Web client creates its module system, and adds the kit to its static table. */
export const MERGE_SCRIPT = `(() => {
  const loader = window.__ModuleLoader__
  if (!loader || loader.mode !== 'queue')
    throw new Error('shell-vendor: __ModuleLoader__ queue facade missing (executed out of order?)')

  function loadCore(seed) {
    // Synchronous, because the loader finishes its queue phase in one pass.
    const request = new XMLHttpRequest()
    request.open('GET', '${DESKTOP_SHARED_BUNDLE_PREFIX}/${VENDOR_FILES.core}', false)
    request.send()
    if (request.status !== 200)
      throw new Error('shell-vendor: ${VENDOR_FILES.core} failed to load (' + request.status + ')')
    const require = (id) => {
      if (Object.hasOwn(seed, id)) return seed[id]
      throw new Error('shell-vendor: unexpected require "' + id + '" (only platform seeds are available)')
    }
    const module = { exports: {} }
    const evaluate = new Function('module', 'exports', 'require', request.responseText + '\\nreturn module.exports')
    return evaluate(module, module.exports, require)
  }

  const create = loader.create
  loader.create = function (options = {}) {
    const table = { ...options.staticModules }
    const seed = Object.fromEntries(${JSON.stringify(SEED_MODULES)}.map((id) => [id, table[id]]))
    window.__TOVU_SHELL_VENDOR_SEED__ = seed
    const core = loadCore(seed)
    for (const [id, name] of Object.entries(${JSON.stringify(KIT_MODULES)})) table[id] = core[name]
    options.staticModules = table
    return create.call(this, options)
  }
})()
`
