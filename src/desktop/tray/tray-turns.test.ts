/*
 * Plays three windows that compete for the menu, with a small imitation of the browser's locks.
 * Each window reports its turn, and `ours` holds the names of those that believe they have it.
 */
import { afterEach, expect, it, vi } from 'vitest'
import { takeTurns } from './tray-turns'

type Request = { run(): Promise<void>; resolve(value?: unknown): void; reject(error: Error): void }

/** The browser's locks, as far as they are used here. */
function createLocks() {
  const waiting: Request[] = []
  let held: Request | null = null
  const grant = (request: Request | undefined) => {
    held = request ?? null
    // The lock is held until the promise of `run` settles, as in the browser.
    void request?.run().then(() => {
      request.resolve()
      // A holder that was robbed may end later, and must not pass on a lock that is no longer its
      // own.
      if (held === request) grant(waiting.shift())
    })
  }
  return {
    request: (_name: string, { steal = false, signal }: { steal?: boolean; signal?: AbortSignal }, run: () => Promise<void>) =>
      new Promise((resolve, reject) => {
        const request = { run, resolve, reject }
        signal?.addEventListener('abort', () => {
          // Once a request is granted, aborting changes nothing.
          if (waiting.includes(request)) reject(new Error('Aborted'))
          if (waiting.includes(request)) waiting.splice(waiting.indexOf(request), 1)
        })
        if (held && !steal) return void waiting.push(request)
        held?.reject(new Error('Stolen'))
        grant(request)
      }),
  }
}

afterEach(() => vi.unstubAllGlobals())

it('leaves the menu to the window that was used last, and to another one when that closes', async () => {
  vi.stubGlobal('navigator', { locks: createLocks() })
  const ours = new Set<string>()
  const open = (name: string) => takeTurns((isOurs) => void (isOurs ? ours.add(name) : ours.delete(name)))
  const settle = () => new Promise((resolve) => setTimeout(resolve))
  const [first, second, third] = [open('first'), open('second'), open('third')]
  await settle()
  expect([...ours]).toEqual(['first'])
  third.take()
  await settle()
  expect([...ours]).toEqual(['third'])
  // Without a pause between them, the second window has the lock at once and the third has not yet
  // heard of its loss. So the later two calls do nothing.
  second.take()
  third.take()
  second.take()
  await settle()
  expect([...ours]).toEqual(['second'])
  second.stop()
  // Stopping doesn't report a lost turn, so the name is taken out by hand.
  ours.delete('second')
  await settle()
  expect(ours.size).toBe(1)
  first.stop()
  third.stop()
})
