/**
 * Holds the conversation's interface texts in two languages; the keys of this table are the ones
 * its translate function accepts.
 */
export const en = {
  headline: 'What can I help with?',
  hint: 'Describe a task, or ask for a picture.',
  newSession: 'New session',
  message: 'Message',
  placeholder: 'Send a message. Shift + Enter starts a new line.',
  send: 'Send',
  workspace: 'Choose workspace',
  working: 'Working…',
  failed: 'Failed',
}

/**
 * Typed by `en`, so a key missing here fails to compile.
 */
export const zh: typeof en = {
  headline: '有什么可以帮你？',
  hint: '描述你的任务，或让我画一张图。',
  newSession: '新会话',
  message: '消息',
  placeholder: '输入消息，Shift + Enter 换行',
  send: '发送',
  workspace: '选择工作区',
  working: '正在处理…',
  failed: '失败',
}
