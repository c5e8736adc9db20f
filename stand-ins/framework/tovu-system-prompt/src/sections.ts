export interface PromptSection {
  readonly name: string
  readonly order: number
  readonly text: string
}

export class SystemPrompt {
  readonly #own = new Map<string, PromptSection>()
  readonly #below: SystemPrompt | undefined

  /** A layer shows the sections of the one below, and replaces those whose names it uses. */
  constructor(below?: SystemPrompt) {
    this.#below = below
  }

  /** Adds the section, in the place of an earlier one of its name, and returns its remover. */
  section(section: PromptSection): () => void {
    this.#own.set(section.name, section)
    return () => {
      if (this.#own.get(section.name) === section) this.#own.delete(section.name)
    }
  }

  sections(): PromptSection[] {
    const inherited = this.#below?.sections().filter(({ name }) => !this.#own.has(name)) ?? []
    return [...inherited, ...this.#own.values()].sort((a, b) => a.order - b.order)
  }

  render(): string {
    return this.sections()
      .flatMap(({ text }) => text || [])
      .join('\n\n')
  }
}

export function personaSections(prefix: string, suffix: string): PromptSection[] {
  return [
    { name: 'deployment:persona-prefix', order: 0, text: prefix },
    { name: 'deployment:persona-suffix', order: 10200, text: suffix },
  ]
}
