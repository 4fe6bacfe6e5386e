/*
 * Runs the follow logic against a plain object in place of a scroll node, with window events sent
 * by hand and animation frames replaced by 16 ms timers on a fake clock.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { createComposerKeyboardFollow } from './composer-keyboard-follow'

beforeEach(() => {
  // A glide takes its progress from performance.now(), so that clock must advance together with
  // the timers.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'performance'] })
  // Each test gets a new target, so listeners left over from an earlier one don't hear its events.
  vi.stubGlobal('window', new EventTarget())
  vi.stubGlobal('requestAnimationFrame', (step: () => void) => setTimeout(step, 16))
  vi.stubGlobal('cancelAnimationFrame', clearTimeout)
})

afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllGlobals()
})

function start(canFollow = true) {
  const node = { scrollTop: 500, scrollHeight: 1000, clientHeight: 500 }
  const scrollTo = (top: number) => void (node.scrollTop = top)
  return { node, follow: createComposerKeyboardFollow({ scrollNode: node, scrollTo, canFollow: () => canFollow, onRelease: () => {} }) }
}

const send = (type: string, detail: object) => window.dispatchEvent(Object.assign(new Event(type), { detail }))

it('keeps the end in view while the keyboard comes, also when the content grows', () => {
  const { node, follow } = start()
  send('mv:keyboard-anim', { phase: 'show', slide: 200, durationMs: 200 })
  node.scrollHeight = 1200
  vi.advanceTimersByTime(300)
  expect(node.scrollTop).toBe(700)
  // This doesn't match the show under way, so the hold stays. The matching one below then closes
  // the gap from 700 to 1230 - 500 = 730.
  send('mv:keyboard-settled', { open: false })
  expect(follow.isHeld()).toBe(true)
  node.scrollHeight = 1230
  send('mv:keyboard-settled', { open: true })
  expect([node.scrollTop, follow.isHeld()]).toEqual([730, false])
})

// The end is at 1000 - 500 = 500, and the held delta of 60 takes it to 440. Without following
// nothing is held, and the view stays at 500.
it.each([
  [true, 440],
  [false, 500],
])('goes with a composer that shrinks when following is %s', (canFollow, top) => {
  const { node } = start(canFollow)
  send('mv:composer-morph', { phase: 'hold', delta: 60 })
  send('mv:composer-morph', { phase: 'glide', direction: 'collapse', durationMs: 100 })
  vi.advanceTimersByTime(200)
  expect(node.scrollTop).toBe(top)
})
