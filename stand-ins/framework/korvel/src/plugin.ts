import type { Context } from './context.ts'
import { Service } from './service.ts'

type Apply<Config> = (ctx: Context, config: Config) => unknown
type Construct<Config> = new (ctx: Context, config: Config) => unknown

/** A function, a class, or a record with `apply`. */
export type Plugin<Config = never> = (Apply<Config> | Construct<Config> | { apply: Apply<Config> }) & {
  readonly name?: string
  /** The plugin runs only while all of these services are available. */
  readonly inject?: readonly string[]
  /** Validates the configuration and fills its defaults. */
  readonly Config?: (input: unknown) => unknown
}

export function isPlugin(value: unknown): value is Plugin<unknown> {
  if (typeof value === 'function') return true
  return typeof value === 'object' && value !== null && 'apply' in value && typeof value.apply === 'function'
}

/** Returns a promise exactly when the plugin starts asynchronously. */
export function runPlugin(plugin: Plugin, ctx: Context, given: unknown): unknown {
  const args = [ctx, plugin.Config ? plugin.Config(given) : given]
  if (typeof plugin !== 'function') return Reflect.apply(plugin.apply, plugin, args)
  if (!/^class\b/.test(Function.prototype.toString.call(plugin)))
    return Reflect.apply(plugin, undefined, args)
  const instance: unknown = Reflect.construct(plugin, args)
  return instance instanceof Service ? instance.onStart() : undefined
}
