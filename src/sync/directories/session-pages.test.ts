/*
 * Checks how sessions are listed page by page and which errors are tried again. Time is faked, so
 * the pauses between attempts pass without real waiting. The helper `list` plays a server from a
 * table of pages and returns three strings: the outcome, the cursors asked for and the sessions
 * handed on per page.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { SessionRecord } from '../../runtime/opencode/records'
import type { SessionPage, SessionPageOptions } from '../../runtime/opencode/sessions'
import { isTransientError, retryTransient } from '../retry'
import { listAllSessionPages } from './session-pages'

beforeEach(() => vi.useFakeTimers())
afterEach(() => vi.useRealTimers())

/**
 * Each letter of `ids` is one session's id; without `next` the page is the last.
 */
type Page = { ids: string; next?: string } | Error

/** Lists pages by their cursors; an error is thrown once. */
async function list(pages: Record<string, Page | Page[]>) {
  const asked: string[] = []
  const arrived: string[] = []
  const listing = listAllSessionPages(
    async ({ cursor = '' }: SessionPageOptions): Promise<SessionPage> => {
      // Noted before the answer, so failed attempts count too.
      asked.push(cursor)
      const page = pages[cursor]
      // A list gives one entry per attempt and repeats its last; a lone entry answers every
      // attempt.
      const answer = Array.isArray(page) ? (page.length > 1 ? page.shift()! : page[0]!) : page!
      if (answer instanceof Error) throw answer
      return { sessions: [...answer.ids].map((id) => ({ id }) as SessionRecord), cursor: answer.next ? { next: answer.next } : {} }
    },
    { directory: '/a', pageSize: 2, onPage: (sessions) => arrived.push(sessions.map(({ id }) => id).join('')) },
  )
  // Both outcomes become text, and the handlers are attached before time moves, so a rejection is
  // never left unhandled.
  const result = listing.then(
    (sessions) => sessions.map(({ id }) => id).join(''),
    (error: Error) => error.message,
  )
  await vi.runAllTimersAsync()
  return { result: await result, asked: asked.join(','), arrived: arrived.join(',') }
}

// The first page has the empty cursor, so asked ',1' means the first page and then page 1, while
// ',,' means three attempts at the first. In the first row page 1 brings b again, so only c is
// handed on: 'ab,c'.
test.each<[string, Record<string, Page | Page[]>, Awaited<ReturnType<typeof list>>]>([
  ['every session once', { '': { ids: 'ab', next: '1' }, 1: { ids: 'bc' } }, { result: 'abc', asked: ',1', arrived: 'ab,c' }],
  [
    'no page twice when the server repeats its cursor',
    { '': { ids: 'a', next: '1' }, 1: { ids: 'b', next: '1' } },
    { result: 'ab', asked: ',1', arrived: 'a,b' },
  ],
  [
    'no further page when one brings nothing new',
    { '': { ids: 'a', next: '1' }, 1: { ids: 'a', next: '2' } },
    { result: 'a', asked: ',1', arrived: 'a' },
  ],
  ['a page again that failed', { '': [new Error('x'), { ids: 'a' }] }, { result: 'a', asked: ',', arrived: 'a' }],
  ['nothing when a page keeps failing', { '': new Error('gone') }, { result: 'gone', asked: ',,', arrived: '' }],
])('lists %s', async (_name, pages, expected) => {
  expect(await list(pages)).toEqual(expected)
})

// The first page names a next one, but `findRest` supplies the others. Session b is in both and
// appears once; 'new' is known only to the page and stays in front.
test('reads only the first page of what somebody else lists', async () => {
  const session = (id: string) => ({ id }) as SessionRecord
  const listPage = vi.fn(async () => ({ sessions: [session('new'), session('b')], cursor: { next: '1' } }))
  const findRest = async () => [session('b'), session('c')]
  const listed = await listAllSessionPages(listPage, { directory: '/a', pageSize: 2, findRest })
  expect([listed.map(({ id }) => id), listPage.mock.calls.length]).toEqual([['new', 'b', 'c'], 1])
})

// An error that may pass is tried three times, any other once. In the fourth row the aborted cause
// outweighs a message that would otherwise count as transient.
test.each([
  [new Error('Failed to fetch'), true],
  [Object.assign(new Error('x'), { status: 500 }), true],
  [Object.assign(new Error('x'), { status: 404 }), false],
  [new Error('failed to fetch', { cause: new DOMException('', 'AbortError') }), false],
  [null, false],
])('%s may pass: %s', async (error, expected) => {
  expect(isTransientError(error)).toBe(expected)
  const operation = vi.fn(() => Promise.reject(error))
  const failure = retryTransient(operation).catch((reason: unknown) => reason)
  // Must cover the pauses between three attempts: time stands still afterwards, and awaiting the
  // failure would hang.
  await vi.advanceTimersByTimeAsync(1_500)
  expect([await failure, operation.mock.calls.length]).toEqual([error, expected ? 3 : 1])
})
