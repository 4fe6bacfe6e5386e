/*
 * Plays a browser whose databases end while the page is open, and checks that drafts are still
 * written, through the database factory of a new frame. The page's factory and those of both
 * frames write to one shared list, which therefore shows the order across all connections.
 */
import { expect, it, vi } from 'vitest'

const failure = (name: string) => Object.assign(new Error(name), { name })

/** A browser's databases, as far as drafts need them. `isLost` ends them for good. */
function createDatabases(kept: string[]) {
  const databases = { isLost: false, open }
  // Events come a microtask later, so that the caller can add its listeners to the returned object
  // first.
  const later = (target: EventTarget, event: string) => queueMicrotask(() => target.dispatchEvent(new Event(event)))
  function open() {
    const result = {
      transaction() {
        if (databases.isLost) throw failure('InvalidStateError')
        const store = { put: ({ id }: { id: string }) => kept.push(id), delete: () => {} }
        const transaction = Object.assign(new EventTarget(), { objectStore: () => store, commit: () => later(transaction, 'complete') })
        return transaction
      },
    }
    const request = Object.assign(new EventTarget(), { result, error: failure('UnknownError') })
    // "InvalidStateError" above and "UnknownError" here are the two names that `attemptAnew` takes
    // for a lost connection.
    later(request, databases.isLost ? 'error' : 'success')
    return request
  }
  return databases
}

it('goes on keeping drafts after the browser has ended the databases of the page, in their order', async () => {
  const kept: string[] = []
  const databases = createDatabases(kept)
  vi.stubGlobal('indexedDB', databases)
  // The first frame comes too early.
  const frames = [createDatabases(kept), createDatabases(kept)]
  // So the first new connection fails too, and only the second frame, after the 200 ms pause,
  // brings a working one.
  frames[0]!.isLost = true
  vi.stubGlobal('document', { createElement: () => ({ contentWindow: { indexedDB: frames.shift() } }), body: { append() {} } })
  const { changeRecords } = await import('./draft-database')

  expect(await changeRecords('draft', [{ id: 'before' }])).toBe(true)
  databases.isLost = true
  // Both changes meet the lost database together, but there are only two frames, so they have to
  // share each reconnection.
  expect(await Promise.all(['first', 'second'].map((id) => changeRecords('draft', [{ id }])))).toEqual([true, true])
  expect(await changeRecords('draft', [{ id: 'third' }])).toBe(true)
  expect(kept).toEqual(['before', 'first', 'second', 'third'])
})
