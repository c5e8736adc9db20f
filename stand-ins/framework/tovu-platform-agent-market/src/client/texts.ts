/**
 * Holds the market's texts in two languages. The Chinese table sets the keys: the declaration
 * derives the permitted `market` keys from it, and the English table has to match its type.
 */
declare module '@tarnel-ai/tovu-client-ui-renderer/client' {
  interface LocaleMap {
    market: keyof typeof zh
  }
}

export const zh = {
  agents: '智能体',
  agentsIntro: '选择一个智能体开始会话，或创建你自己的智能体。',
  start: '开始会话',
  create: '创建智能体',
  createDraft: '请帮我创建一个智能体，它的职责是：',
  signIn: '登录',
  userName: '账号',
  password: '密码',
  profile: '个人资料',
  displayName: '姓名',
  server: '服务器',
}

export const en: typeof zh = {
  agents: 'Agents',
  agentsIntro: 'Start a session with an agent, or create one of your own.',
  start: 'Start a session',
  create: 'Create an agent',
  createDraft: 'Help me create an agent whose job is to ',
  signIn: 'Sign in',
  userName: 'Account',
  password: 'Password',
  profile: 'Profile',
  displayName: 'Name',
  server: 'Server',
}
