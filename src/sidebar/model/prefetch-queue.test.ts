/*
 * Checks with fake timers which sessions `PrefetchQueue` loads and in what order.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { PrefetchQueue } from './prefetch-queue'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

/**
 * Each load is noted in `loaded` and fails after a second; ids in `open` are no longer needed.
 */
function createQueue() {
  const [loaded, open] = [[] as string[], new Set<string>()]
  const queue = new PrefetchQueue({
    isNeeded: ({ id }) => !open.has(id),
    load({ id }) {
      loaded.push(id)
      return new Promise((_resolve, reject) => setTimeout(reject, 1000))
    },
  })
  return { queue, loaded, open }
}

const target = (id: string) => ({ id, directory: '/a' })

test('a pointer that passes asks for nothing, and takes nothing away from a neighbour', async () => {
  const { queue, loaded } = createQueue()
  queue.schedule(target('neighbour'), 'neighbor')
  for (const id of ['passed', 'neighbour']) {
    // For the neighbour, this hover leaves the pending timer alone, so the cancel finds nothing of
    // its own to stop.
    queue.schedule(target(id))
    queue.cancel(target(id))
  }
  await vi.runAllTimersAsync()
  expect(loaded).toEqual(['neighbour'])
})

test('two load at a time, a failure frees its place, and what waited longest or was opened meanwhile is dropped', async () => {
  const { queue, loaded, open } = createQueue()
  for (const id of '123456789') queue.schedule(target(id))
  await vi.advanceTimersByTimeAsync(500)
  expect(loaded.join('')).toBe('12')
  open.add('5')
  await vi.runAllTimersAsync()
  // 1 and 2 start at once. Six may wait, so 9 pushes out 3, and 5 is skipped when its turn comes.
  expect(loaded.join('')).toBe('1246789')
})
