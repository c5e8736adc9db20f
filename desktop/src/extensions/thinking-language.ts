// A section of its own, because a preset's persona replaces the deployment's sections by name.
export const THINKING_LANGUAGE_SECTION = 'desktop:thinking-language'

/** After the persona's suffix, so that it is the last thing the model reads. */
export const THINKING_LANGUAGE_ORDER = 10_300

/** Chinese only: an English rendering beside it pulls the reasoning back into English. */
export const THINKING_LANGUAGE_TEXT =
  '硬性要求:无论用户使用何种语言,你的 reasoning(思考过程)一律用简体中文书写,禁止用英文思考;专有名词、代码、命令与标识符可保留原文。最终回答使用与用户相同的语言。'

export interface PromptSectionRegistry {
  section(section: { name: string; order: number; text: string }): () => unknown
}

export interface PromptSectionHost {
  inject(
    services: ['systemPrompt'],
    ready: (services: { systemPrompt: PromptSectionRegistry }) => void,
  ): unknown
}

/** Lazy, so that a profile without a system prompt still starts. */
export function installThinkingLanguagePrompt(ctx: PromptSectionHost): void {
  ctx.inject(['systemPrompt'], ({ systemPrompt }) => {
    systemPrompt.section({
      name: THINKING_LANGUAGE_SECTION,
      order: THINKING_LANGUAGE_ORDER,
      text: THINKING_LANGUAGE_TEXT,
    })
  })
}
