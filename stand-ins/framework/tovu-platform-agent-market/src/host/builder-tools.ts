/*
 * Gives the model a tool that saves a new agent as a preset folder in the user's home. Each call
 * makes a fresh folder and writes a description and a single persona row into it. The root path is
 * worked out once, when the plugin is applied.
 */
import { mkdir, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { Context } from '@tarnel-ai/korvel'
import { homeOf } from '@tarnel-ai/tovu-settings-file'
import { defineTool } from '@tarnel-ai/tovu-tools'

export const name = 'builder-tools'
export const inject = ['tools']

export function apply(ctx: Context): void {
  const root = join(homeOf(ctx), '.agent-presets')
  const createAgent = defineTool({
    name: 'create_agent',
    description: "Saves a new agent among the user's own presets.",
    parameters: {
      name: { type: 'string', required: true, description: 'What the agent is called.' },
      instructions: { type: 'string', required: true, description: 'How the agent is to behave.' },
    },
    output: {
      schema: { type: 'string' },
      render: (id) => [{ type: 'text', text: `Saved the agent ${id}.` }],
    },
    async execute({ name, instructions }) {
      // Eight hex digits of a UUID, as in `agent-3f2a9c1e`. The given name stays out of the path,
      // so it may hold any characters, and two agents of the same name get separate folders.
      const id = `agent-${crypto.randomUUID().slice(0, 8)}`
      const persona = {
        id: 'persona',
        name: '@tarnel-ai/tovu-system-prompt/persona',
        config: { prefix: instructions },
      }
      // `recursive` also creates `.agent-presets` itself on first use.
      await mkdir(join(root, id), { recursive: true })
      // JSON is also YAML. The rows come last, since they are what makes the folder a preset.
      await writeFile(join(root, id, 'preset.yml'), JSON.stringify({ name, description: instructions }))
      await writeFile(join(root, id, 'agent.korvel.yml'), JSON.stringify([persona]))
      return id
    },
  })
  ctx.effect(() => ctx.tools.register(createAgent))
}
