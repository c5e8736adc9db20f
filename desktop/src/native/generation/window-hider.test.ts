/*
 * Replays sequences of events on a WindowHider whose fake window starts in full screen, and
 * compares the calls it makes, in order. In 'hide shown left' the show overtakes the hide, giving
 * 'leave enter'.
 */
import { expect, test } from 'vitest'
import { WindowHider } from './window-hider.ts'

test.for([
  ['darwin', 'hide hide', 'leave'],
  ['darwin', 'hide hide left', 'leave hide'],
  ['darwin', 'hide left shown shown', 'leave hide enter'],
  ['darwin', 'hide shown left', 'leave enter'],
  ['darwin', 'hide shown hide left shown', 'leave hide enter'],
  ['darwin', 'left hide shown', 'hide'],
  ['win32', 'hide shown', 'hide'],
] as const)('a full-screen window on %s, after "%s", does "%s"', ([platform, events, expected]) => {
  const done: string[] = []
  let fullScreen = true
  const hider = new WindowHider(
    {
      hide: () => done.push('hide'),
      setFullScreen: (on) => done.push(on ? 'enter' : 'leave'),
      isFullScreen: () => fullScreen,
      isDestroyed: () => false,
    },
    platform,
  )
  for (const event of events.split(' ')) {
    if (event === 'hide' || event === 'shown') {
      hider[event]()
    } else {
      // The flag changes only here, because leaving takes a while; setFullScreen merely records
      // the request.
      fullScreen = false
      hider.leftFullScreen()
    }
  }
  expect(done.join(' ')).toBe(expected)
})
