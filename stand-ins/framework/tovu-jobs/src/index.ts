/*
 * Runs tasks in the background and announces how they ended. `start` ties an abort controller to
 * the context as an effect, passes its signal to the task, and turns the task's outcome into a
 * snapshot for both `done` and the `job/done` listeners.
 */
import { type Context, Service } from '@tarnel-ai/korvel'

declare module '@tarnel-ai/korvel' {
  interface Services {
    jobs: Jobs
  }
  interface Events {
    'job/done'(job: JobSnapshot): void
  }
}

export interface JobSnapshot {
  readonly label: string
  readonly status: 'completed' | 'failed' | 'killed'
}

export interface Job {
  readonly done: Promise<JobSnapshot>
  kill(): void
}

export default class Jobs extends Service {
  constructor(ctx: Context) {
    super(ctx, 'jobs')
  }

  /** Runs the task in the background. A job still running when the Host ends is killed. */
  start(label: string, task: (signal: AbortSignal) => Promise<unknown>): Job {
    const killer = new AbortController()
    const kill = this.ctx.effect(() => () => killer.abort(), `job ${label}`)
    const end = (status: JobSnapshot['status']): JobSnapshot => {
      // The signal outranks the outcome: an aborted task counts as killed even if it still
      // resolved. It has to be read before `kill` below, which aborts the signal.
      const snapshot: JobSnapshot = { label, status: killer.signal.aborted ? 'killed' : status }
      void kill()
      this.ctx.emit('job/done', snapshot)
      return snapshot
    }
    // Starting from a resolved promise turns a task's synchronous throw into `failed` instead of
    // an error out of `start`.
    const done = Promise.resolve(killer.signal)
      .then(task)
      .then(
        () => end('completed'),
        () => end('failed'),
      )
    return { done, kill }
  }

  onJobDone(listener: (job: JobSnapshot) => void): () => void {
    return this.ctx.on('job/done', listener)
  }
}
