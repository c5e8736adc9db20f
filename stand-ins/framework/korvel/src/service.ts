import type { Context } from './context.ts'

/** Provides itself under its name for as long as the fiber of its context runs. */
export abstract class Service {
  protected readonly ctx: Context
  readonly name: string

  constructor(ctx: Context, name: string) {
    this.ctx = ctx
    this.name = name
    ctx.reflect.provide(name, this)
  }

  /** Runs after construction when the class is mounted as a plugin. Those who inject it wait for this. */
  onStart(): void | Promise<void> {}
}
