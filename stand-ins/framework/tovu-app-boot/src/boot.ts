import { registerHooks } from 'node:module'
import { pathToFileURL } from 'node:url'
import { Context, FiberState } from '@tarnel-ai/korvel'
import { applyPatches, assertLoaded, Loader, type Patch } from '@tarnel-ai/korvel-plugin-loader'
import { loadOverlayPatches } from './patches.ts'

/** Boots a root from the rows of the root file after the patches. A failed boot leaves nothing running. */
export async function boot(
  name: string,
  rootConfig: string,
  patches: readonly Patch[] = [],
  setup?: (ctx: Context) => void | Promise<void>,
  bareModuleBaseUrl: string = pathToFileURL(rootConfig).href,
): Promise<Context> {
  const ctx = new Context()
  const loader = new Loader(ctx)
  loader.baseUrl = bareModuleBaseUrl
  loader.internal = { import: async (specifier) => import(resolveFrom(bareModuleBaseUrl, specifier)) }
  try {
    await setup?.(ctx)
    const entries = await loader.mount(applyPatches(loadOverlayPatches(name, rootConfig), patches))
    await ctx.fiber.tree.idle()
    if (ctx.fiber.state !== FiberState.active) throw new Error(`${name}: stopped while booting`)
    assertLoaded(name, entries)
    for (const { id, fiber } of entries) {
      if (fiber?.state === FiberState.pending) ctx.logger.warn(`${id} waits for ${fiber.missing.join(', ')}`)
    }
    return ctx
  } catch (cause) {
    await ctx.fiber.dispose()
    throw cause
  }
}

/** Resolves as an import made at the base would, and failing that as one made by the installation. */
function resolveFrom(parentURL: string, specifier: string): string {
  const hooks = registerHooks({
    resolve(request, context, next) {
      const own = context.parentURL
      try {
        return next(request, { ...context, parentURL })
      } catch {
        return next(request, { ...context, parentURL: own })
      }
    },
  })
  try {
    return import.meta.resolve(specifier)
  } finally {
    hooks.deregister()
  }
}
