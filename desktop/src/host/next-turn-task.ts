export interface NextTurnTask {
  /** Any number of calls before the task runs make it run once. */
  schedule(): void
  cancel(): void
}

export function nextTurnTask(task: () => void): NextTurnTask {
  let pending: NodeJS.Immediate | undefined
  return {
    schedule() {
      pending ??= setImmediate(() => {
        pending = undefined
        task()
      })
    },
    cancel() {
      clearImmediate(pending)
      pending = undefined
    },
  }
}
