/*
 * Lets queued answers stand in for a person at a native dialog. Each dialog call records a chooser
 * and waits for an answer of its own kind, which `queueAnswer` may deliver before or after the
 * dialog opens.
 */
import type { Chooser, ChooserAnswer } from '../control/protocol.ts'
import { IS_CONTROLLED } from '../process/environment.ts'
import { unsupported } from '../unsupported.ts'
import { complete, type Subset } from './surface.ts'

type AnswerTo<Kind> = Extract<ChooserAnswer, { kind: Kind }>

/** Every chooser that was opened, oldest first. */
export const choosers: Chooser[] = []
const answers: ChooserAnswer[] = []
let arrival = Promise.withResolvers<void>()

export function queueAnswer(answer: ChooserAnswer): void {
  answers.push(answer)
  arrival.resolve()
  // A promise settles only once, so each answer wakes the choosers waiting now and leaves a fresh
  // promise for the next wait.
  arrival = Promise.withResolvers()
}

/** Stays open, as a real chooser does, until the queue holds an answer of its kind. */
async function choose<Kind extends Chooser['kind']>(kind: Kind, args: unknown[]): Promise<AnswerTo<Kind>> {
  if (!IS_CONTROLLED) throw unsupported(`the native ${kind} dialog`)
  const chooser = { kind, options: args.at(-1), answered: false }
  choosers.push(chooser)
  for (;;) {
    const answer = answers.find((queued): queued is AnswerTo<Kind> => queued.kind === kind)
    if (answer) {
      // Nothing is awaited between finding and removing, so two choosers of one kind cannot take
      // the same answer.
      answers.splice(answers.indexOf(answer), 1)
      chooser.answered = true
      return answer
    }
    await arrival.promise
  }
}

export const dialog = complete('dialog', {
  async showOpenDialog(...args: unknown[]) {
    const { paths } = await choose('open', args)
    // An answer without paths is how a test cancels.
    return { canceled: paths.length === 0, filePaths: paths }
  },
  async showSaveDialog(...args: unknown[]) {
    const { path = '' } = await choose('save', args)
    return { canceled: path === '', filePath: path }
  },
  async showMessageBox(...args: unknown[]) {
    const { response } = await choose('message', args)
    return { response, checkboxChecked: false }
  },
} satisfies Subset<Electron.Dialog>)
