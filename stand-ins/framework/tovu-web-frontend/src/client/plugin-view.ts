/*
 * Wraps a plugin module so that its `apply` sees services already bound to that plugin.
 * `clientPlugin` builds the wrapper, and `pluginView` supplies the context as a proxy that calls
 * `forPlugin` when such a service is read.
 */
import { type Context, isPlugin } from '@tarnel-ai/korvel'

function hasViews(service: unknown): service is { forPlugin(ctx: Context): unknown } {
  return typeof service === 'object' && service !== null && 'forPlugin' in service
}

/** The context, with each service that keeps a view per plugin replaced by that view. */
function pluginView(ctx: Context): Context {
  // The callback receives a child context, which has to be wrapped as well, or plugins would get
  // the shared service inside `inject`.
  const inject: Context['inject'] = (names, apply) => ctx.inject(names, (child) => apply(pluginView(child)))
  return new Proxy(ctx, {
    get(target, key) {
      const value: unknown = key === 'inject' ? inject : Reflect.get(target, key)
      return hasViews(value) ? value.forPlugin(ctx) : value
    },
  })
}

/**
 * A function plugin, or a value that is no plugin, passes through as it is and gets the plain
 * context.
 */
export function clientPlugin(name: string, module: unknown): unknown {
  if (!isPlugin(module) || typeof module === 'function') return module
  return { name, inject: module.inject, apply: (ctx: Context) => module.apply(pluginView(ctx), {}) }
}
