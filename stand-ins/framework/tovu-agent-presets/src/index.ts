import { existsSync } from 'node:fs'
import { readdir, readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { type Context, Service } from '@tarnel-ai/korvel'
import { assertLoaded } from '@tarnel-ai/korvel-plugin-loader'
import { loadOverlayPatches } from '@tarnel-ai/tovu-app-boot'
import { homeOf } from '@tarnel-ai/tovu-settings-file'
import { SystemPrompt } from '@tarnel-ai/tovu-system-prompt'
import { ToolRegistry } from '@tarnel-ai/tovu-tools'
import v, { type Infer } from '@tarnel-ai/vettle'
import { parse } from 'yaml'

declare module '@tarnel-ai/korvel' {
  interface Services {
    agentPresets: AgentPresets
  }
}

const ROWS_FILE = 'agent.korvel.yml'
const SHIPPED_ROOT = fileURLToPath(new URL('../presets', import.meta.url))

const Root = v.object({ path: v.string(), trust: v.enum(['system', 'user']) })
type Root = Infer<typeof Root>

const Config = v.object({
  default: v.string().default('ptc'),
  roots: v.array(Root).default([]),
  includeShippedRoot: v.boolean().default(true),
  includeUserRoot: v.boolean().default(true),
})

const Description = v.object({
  name: v.string().optional(),
  description: v.string().optional(),
  order: v.number().default(Number.MAX_SAFE_INTEGER),
})

/** A folder with a `preset.yml` and the rows of an agent. The folder's name is its id. */
export type AgentPreset = Infer<typeof Description> & Root & { readonly id: string }

export default class AgentPresets extends Service {
  static readonly inject = ['loader', 'settings', 'systemPrompt', 'tools']
  static readonly Config = Config
  readonly #roots: Root[]
  readonly #settings: { get(): { default: string } }
  readonly #mounted = new Map<string, Promise<Context>>()

  constructor(ctx: Context, config: Infer<typeof Config>) {
    super(ctx, 'agentPresets')
    this.#roots = [...config.roots]
    if (config.includeShippedRoot) this.#roots.push({ path: SHIPPED_ROOT, trust: 'system' })
    if (config.includeUserRoot) this.#roots.push({ path: join(homeOf(ctx), '.agent-presets'), trust: 'user' })
    this.#settings = ctx.settings.register('agent-presets', v.object({ default: v.string() }), {
      base: { default: config.default },
    })
  }

  get defaultId(): string {
    return this.#settings.get().default
  }

  /** Reads the roots afresh. Of two presets with one id, that of the earlier root counts. */
  async list(): Promise<AgentPreset[]> {
    const found = (await Promise.all(this.#roots.map((root) => this.#presetsOf(root)))).flat()
    return found
      .filter((preset) => preset === found.find(({ id }) => id === preset.id))
      .sort((a, b) => a.order - b.order || a.id.localeCompare(b.id))
  }

  async resolve(id: string = this.defaultId): Promise<AgentPreset> {
    const preset = (await this.list()).find((each) => each.id === id)
    if (!preset) throw new Error(`there is no agent preset "${id}"`)
    return preset
  }

  /** Mounts the preset unless it stands already, and gives the prefix of its Loader entries. */
  async standingKeyFor(id: string): Promise<string> {
    await this.contextOf(id)
    return keyOf(id)
  }

  /** A context whose tools and prompt sections are the Host's plus those of the preset's rows. */
  contextOf(id: string): Promise<Context> {
    const mounted = this.#mounted.get(id) ?? this.#mount(id)
    this.#mounted.set(id, mounted)
    mounted.catch(() => this.#mounted.delete(id))
    return mounted
  }

  async #mount(id: string): Promise<Context> {
    const rows = loadOverlayPatches(this.name, join((await this.resolve(id)).path, ROWS_FILE))
    const scoped = this.ctx.withServices({
      tools: new ToolRegistry(this.ctx.tools),
      systemPrompt: new SystemPrompt(this.ctx.systemPrompt),
    })
    await scoped.plugin(async (ctx: Context) => {
      const entries = await ctx.loader.mount(rows, keyOf(id), ctx)
      await Promise.allSettled(entries.map((entry) => entry.fiber))
      assertLoaded(keyOf(id), entries)
    })
    return scoped
  }

  async #presetsOf(root: Root): Promise<AgentPreset[]> {
    const presets: AgentPreset[] = []
    for (const id of await readdir(root.path).catch(() => [])) {
      const path = join(root.path, id)
      if (!existsSync(join(path, ROWS_FILE))) continue
      try {
        const description = Description(parse(await readFile(join(path, 'preset.yml'), 'utf8')))
        presets.push({ ...description, id, path, trust: root.trust })
      } catch (cause) {
        this.ctx.logger.warn(`skipped the agent preset in ${path}: ${String(cause)}`)
      }
    }
    return presets
  }
}

function keyOf(id: string): string {
  return `preset:${id}`
}
