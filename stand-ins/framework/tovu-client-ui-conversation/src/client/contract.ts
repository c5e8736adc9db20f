import type {
  ImageAttachmentRef,
  SessionRow,
  SessionScope,
  ToolCallBlock,
} from '@tarnel-ai/tovu-api-remotes/client'
import type { en } from './texts.ts'

declare module '@tarnel-ai/tovu-web-frontend/types' {
  interface ClientServices {
    conversation: { input(scope: SessionScope): ConversationInput }
  }
}

declare module '@tarnel-ai/tovu-client-ui-renderer/client' {
  interface SlotMap {
    'conversation.session.header': { session: SessionRow }
    'conversation.hero.brand.mark': { size: number }
    /** Shown while the user picks a folder; `done` takes the choice, or nothing. */
    'conversation.directory.picker': { start: string; done: (path?: string) => void }
    /** Keyed by the tool's wire name. */
    'tool.call.toolview': ToolViewProps
    'tool.call.images': { images: readonly ImageAttachmentRef[]; loadImage: ImageLoader }
  }
  interface LocaleMap {
    conversation: keyof typeof en
  }
}

export interface ConversationInput {
  setDraft(text: string): void
}

/** Reads an image of the session as an address that an image element can show. */
export interface ImageLoader {
  (image: ImageAttachmentRef): Promise<string>
  peek?(image: ImageAttachmentRef): string | undefined
}

export interface ToolViewProps {
  block: ToolCallBlock
  loadImage: ImageLoader
}
