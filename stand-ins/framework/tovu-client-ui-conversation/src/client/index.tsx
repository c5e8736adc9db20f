import type { SessionRow } from '@tarnel-ai/tovu-api-remotes/client'
import type {} from '@tarnel-ai/tovu-client-locale/client'
import type {} from '@tarnel-ai/tovu-client-ui-layout/client'
import {
  addStyles,
  createStore,
  type LocaleProps,
  type SlotProps,
  type Store,
  useObservable,
} from '@tarnel-ai/tovu-client-ui-renderer/client'
import type { SettingsScope } from '@tarnel-ai/tovu-client-ui-settings/client'
import type { ClientContext, ClientServices } from '@tarnel-ai/tovu-web-frontend/types'
import { useState } from 'react'
import { Composer } from './composer.tsx'
import styles from './styles.scss'
import { en, zh } from './texts.ts'
import { ReadImageView } from './tool-views.tsx'
import { Transcript } from './transcript.tsx'

export type * from './contract.ts'

interface Injected extends Pick<ClientServices, 'connection' | 'sessions' | 'uiWorkspace'> {
  chat: SettingsScope<{ transcriptView: string }>
  draftOf: (sessionId: string) => Store<string>
}

type ConversationProps = SlotProps<'main'> & LocaleProps<'conversation'> & Injected

function Header({ session, t }: SlotProps<'conversation.session.header'> & LocaleProps<'conversation'>) {
  const preset = session.projectionValues?.agentPreset
  return (
    <header className="tn_sessionHeader">
      <h2 className="tn_clip">{session.title || t('newSession')}</h2>
      <div className="tn_headerUtilities" data-conversation-header-corner>
        {typeof preset === 'string' && <span>{preset}</span>}
      </div>
    </header>
  )
}

function Hero({ renderSlot, t }: ConversationProps) {
  return (
    <div className="tn_hero">
      {renderSlot('conversation.hero.brand.mark', { size: 44 })}
      <div className="tn_titleGroup">
        <h1 className="tn_headline">{t('headline')}</h1>
      </div>
      <p>{t('hint')}</p>
    </div>
  )
}

function SessionView(props: ConversationProps & { session: SessionRow }) {
  const { session, sessions, uiWorkspace, chat, draftOf, renderSlot, t } = props
  const compact = useObservable(chat).value?.transcriptView === 'compact'
  const [isPicking, setPicking] = useState(false)
  const done = (path?: string) => {
    setPicking(false)
    if (path) void uiWorkspace.startSession(path)
  }
  return (
    <div className="tn_conversation" data-blank={session.blank}>
      {renderSlot('conversation.session.header', { session })}
      {session.blank ? <Hero {...props} /> : <Transcript {...props} compact={compact} />}
      <Composer
        session={session}
        draft={draftOf(session.id)}
        send={(text) => sessions.binding(session.id)?.send(text)}
        chooseWorkspace={() => setPicking(true)}
        t={t}
      />
      {isPicking && renderSlot('conversation.directory.picker', { start: session.cwd, done })}
    </div>
  )
}

function Conversation(props: ConversationProps) {
  const { byId, current } = useObservable(props.sessions.list)
  const session = byId[current ?? '']
  return session ? <SessionView key={session.id} {...props} session={session} /> : <Hero {...props} />
}

export const inject = ['slots', 'locale', 'connection', 'sessions', 'uiWorkspace', 'settingsScope']

export async function apply(ctx: ClientContext): Promise<void> {
  const { slots, connection, sessions, uiWorkspace } = ctx
  const drafts = new Map<string, Store<string>>()
  const draftOf = (sessionId: string) => {
    const draft = drafts.get(sessionId) ?? createStore('')
    drafts.set(sessionId, draft)
    return draft
  }
  ctx.effect(() => ctx.locale.register('conversation', { zh, en }))
  ctx.effect(() => addStyles(styles))
  ctx.provide('conversation', { input: ({ sessionId }) => ({ setDraft: draftOf(sessionId).set }) })

  const single = { kind: 'single', scope: 'session' } as const
  const children = {
    'conversation.session.header': single,
    'conversation.hero.brand.mark': single,
    'conversation.directory.picker': single,
    'tool.call.toolview': { kind: 'keyed', scope: 'session' },
  } as const
  const injected: Injected = {
    connection,
    sessions,
    uiWorkspace,
    draftOf,
    chat: ctx.settingsScope.bind('ui-chat'),
  }
  const locale = 'conversation'
  slots.inject('main', () =>
    slots.register(
      { name: 'main', key: 'conversation', locale, children, inject: () => injected },
      Conversation,
    ),
  )
  slots.inject('conversation.session.header', () =>
    slots.register({ name: 'conversation.session.header', locale }, Header),
  )
  slots.inject('tool.call.toolview', () =>
    slots.register(
      { name: 'tool.call.toolview', key: 'read_image', children: { 'tool.call.images': single } },
      ReadImageView,
    ),
  )
  await uiWorkspace.startSession().catch(console.warn)
}
