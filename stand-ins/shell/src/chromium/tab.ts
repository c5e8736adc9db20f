/*
 * Joins one Chromium target to its owner by turning protocol events into owner calls and
 * navigation steps. The constructor subscribes before `prepare` enables those events, and
 * `prepare` has to finish before the page is used. A crash leaves the tab in place, marked as
 * crashed until Chromium reloads the target, whereas the end of the channel is final. Messages
 * from the page arrive through a binding in a separate script world, and messages to it are
 * evaluated in the main frame's context of that world.
 */
import { BINDING, type MainMessage, type PageMessage, RECEIVER, WORLD } from '../page/messages.ts'
import { pageScripts, type ScriptOptions } from '../page/scripts.ts'
import { HAS_DISPLAY } from '../process/environment.ts'
import type { Target } from './browser.ts'
import type { FrameTree } from './frames.ts'
import { Navigation, type NavigationOwner, NETWORK_EVENTS_ONLY } from './navigation.ts'

export interface TabOwner extends NavigationOwner {
  processGone(details: Electron.RenderProcessGoneDetails): void
  windowRequested(url: string, frameName: string): void
  received(message: Exclude<PageMessage, { type: 'navigation' }>): void
}

/**
 * A status that is not listed here is reported as 'crashed'.
 */
const EXIT_REASONS: Record<string, Electron.RenderProcessGoneDetails['reason']> = {
  normal: 'clean-exit',
  abnormal: 'abnormal-exit',
  killed: 'killed',
  oom: 'oom',
}

/** One page of Chromium, from its opening until it or its browser is closed. */
export class Tab {
  readonly target: Target
  readonly navigation: Navigation
  crashed = false
  processId = 0
  /** Where the page's bridge script runs. */
  #bridgeContext: number | undefined
  /**
   * Replaced after each crash, so whoever awaits it waits for the next one and not for one already
   * past.
   */
  #nextCrash = Promise.withResolvers<void>()

  constructor(target: Target, frames: FrameTree, owner: TabOwner) {
    const { browser, channel, id } = target
    this.target = target
    this.navigation = new Navigation(target, frames, owner)
    void channel.ended.then(() => this.navigation.abandon())

    // A binding call names only its script context, and this leads from there back to the frame
    // that made it.
    const frameOfContext = new Map<number, string>()
    channel.on('Runtime.executionContextCreated', ({ context }) => {
      if (context.name !== WORLD || !context.auxData?.frameId) return
      frameOfContext.set(context.id, context.auxData.frameId)
      // The main frame has the same id as the target. Each new document brings a new context, and
      // `post` must use the latest.
      if (context.auxData.frameId === id) this.#bridgeContext = context.id
    })
    channel.on('Runtime.executionContextsCleared', () => frameOfContext.clear())
    channel.on('Runtime.bindingCalled', ({ name, payload, executionContextId }) => {
      if (name !== BINDING) return
      const message: PageMessage = JSON.parse(payload)
      // Navigation requests are settled here with the frame they came from, or the main frame if
      // its context is unknown. The owner gets every other message.
      if (message.type !== 'navigation') owner.received(message)
      else
        this.navigation.leaveForSystem(message.url, frames.get(frameOfContext.get(executionContextId) ?? id))
    })

    channel.on('Page.windowOpen', ({ url, windowName }) => owner.windowRequested(url, windowName))
    channel.on('Page.frameRequestedNavigation', ({ url, disposition }) => {
      if (disposition === 'newTab' || disposition === 'newWindow') owner.windowRequested(url, '')
    })
    channel.on('Network.requestWillBeSent', ({ requestId }) => {
      // The protocol names a page's process nowhere but in the ids of the requests that it makes.
      this.processId = Number(/^(\d+)\.\d+$/.exec(requestId)?.[1] ?? this.processId)
    })

    channel.on('Inspector.targetReloadedAfterCrash', () => {
      this.crashed = false
    })
    // Crashes are announced on the browser's connection for all its targets, so they are filtered
    // by id, and the listener is removed when this tab's channel ends.
    const stopWatching = browser.connection.root.on(
      'Target.targetCrashed',
      ({ targetId, status, errorCode }) => {
        if (targetId !== id) return
        // The tab's own state is settled before the owner is told, so a handler already sees
        // `crashed` as true and `processId` as 0.
        this.crashed = true
        this.processId = 0
        channel.failCalls("the page's process is gone")
        this.navigation.abandon()
        this.#nextCrash.resolve()
        this.#nextCrash = Promise.withResolvers()
        owner.processGone({ reason: EXIT_REASONS[status] ?? 'crashed', exitCode: errorCode })
      },
    )
    void channel.ended.then(stopWatching)
  }

  /**
   * The commands go out together, but in this order. The one that lets a waiting page run comes
   * last, so the binding and the scripts are registered before any document starts. One failing
   * command rejects the whole preparation.
   */
  async prepare(options: ScriptOptions): Promise<void> {
    const { channel } = this.target
    await Promise.all([
      channel.send('Page.enable'),
      channel.send('Runtime.enable'),
      channel.send('Network.enable', NETWORK_EVENTS_ONLY),
      channel.send('Fetch.enable'),
      channel.send('Runtime.addBinding', { name: BINDING, executionContextName: WORLD }),
      ...pageScripts(options).map((script) => channel.send('Page.addScriptToEvaluateOnNewDocument', script)),
      channel.send('Emulation.setFocusEmulationEnabled', { enabled: !HAS_DISPLAY }),
      channel.send('Target.setAutoAttach', {
        autoAttach: true,
        waitForDebuggerOnStart: true,
        flatten: true,
        filter: [{ type: 'worker' }],
      }),
      channel.send('Runtime.runIfWaitingForDebugger'),
    ])
  }

  async evaluate(expression: string, userGesture: boolean): Promise<unknown> {
    if (this.crashed) throw new Error("The page's process is gone")
    const options = { expression, userGesture, awaitPromise: true, returnByValue: true }
    const { result, exceptionDetails } = await this.target.channel.send('Runtime.evaluate', options)
    if (!exceptionDetails) return result.value
    const { exception, text } = exceptionDetails
    // Keeps the message and drops the stack: "Error: boom" followed by "at" lines becomes "Error:
    // boom". A thrown plain value such as 5 has no description and becomes "5".
    throw new Error(exception?.description?.split('\n    at ')[0] ?? String(exception?.value ?? text))
  }

  post(message: MainMessage): void {
    // Stringified twice: once into JSON, and again into a string literal that can stand inside the
    // script. The page parses it back, and the call is skipped if the receiver is not there.
    const expression = `globalThis.${RECEIVER}?.(JSON.parse(${JSON.stringify(JSON.stringify(message))}))`
    const contextId = this.#bridgeContext
    if (contextId) this.target.channel.tell('Runtime.evaluate', { expression, contextId })
  }

  /** Works on a page that is stuck in a loop, too. */
  async crash(): Promise<void> {
    if (this.crashed) return
    this.target.channel.tell('Page.crash')
    // The channel may end before a crash is reported, and waiting for the crash alone would then
    // hang.
    await Promise.race([this.#nextCrash.promise, this.target.channel.ended])
  }
}
