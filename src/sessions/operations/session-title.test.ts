/*
 * These tests follow a title from the history to the saved name. The first ones check the request
 * to the small model and the paging through older messages, with a stubbed `fetch` and a hand-made
 * loader. The later ones check the job: whether a title may still be saved after the session has
 * changed, and that a session has one job at a time. The endpoint is set anew before each test,
 * since jobs are bound to the server's key.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { getRuntimeKey, setRuntimeEndpoint } from '../../runtime/endpoint'
import type { MessageWithParts, SessionRecord } from '../../runtime/opencode/records'
import type { MessageLoader } from '../../sync/messages/message-loader'
import { generateSessionTitle, loadTitleTurns } from './session-title'
import { runSessionTitleJob, startSessionTitleJob } from './run-title-job'
import { useTitleJobsStore } from './title-jobs'
import { collectTitleTurns } from './title-turns'

const { signal } = new AbortController()
const target = { directory: '/p', sessionID: 's' }

/**
 * The text of a message is its own id, so `turn(1)` reads as "u1" answered by "a1" and the
 * expected transcript can be written by hand.
 */
function turn(index: number): MessageWithParts[] {
  const text = (id: string) => [{ id: `${id}:text`, type: 'text', text: id }]
  const model = { providerID: 'acme', modelID: 'big' }
  const answer = { id: `a${index}`, role: 'assistant', finish: 'stop', ...model, time: { created: 1, completed: 2 } }
  return [
    { info: { id: `u${index}`, role: 'user', time: { created: 1 } }, parts: text(`u${index}`) },
    { info: answer, parts: text(`a${index}`) },
  ] as unknown as MessageWithParts[]
}

test('the small model reads the last turns and answers with a title', async () => {
  const fetch = vi.fn(async (_address: string, _init?: RequestInit) => Response.json({ text: '"Bake bread"\n' }))
  vi.stubGlobal('fetch', fetch)
  const request = { turns: collectTitleTurns([...turn(1), ...turn(2)], undefined), currentTitle: 'Old', directory: '/p', signal }
  expect(await generateSessionTitle(request)).toBe('Bake bread')
  expect(JSON.parse(String(fetch.mock.calls[0]?.[1]?.body))).toMatchObject({
    prompt: '**Current title:** Old\n\n---\n\n**User:** u1\n\n**Assistant:** a1\n\n**User:** u2\n\n**Assistant:** a2',
    directory: '/p',
    preferredProviderID: 'acme',
    preferredModelID: 'big',
    restrictToPreferredProvider: true,
  })
  // A blank text and a failed status must end in the same error; each response replaces the
  // default one for a single call.
  for (const response of [Response.json({ text: ' ' }), new Response('{}', { status: 500 })]) {
    fetch.mockResolvedValueOnce(response)
    await expect(generateSessionTitle(request)).rejects.toThrow('Session title generation failed')
  }
  await expect(generateSessionTitle({ ...request, turns: [] })).rejects.toThrow('No completed turns')
  vi.unstubAllGlobals()
})

// Columns: the cursor shown at each page (null means the history is complete), how often older
// pages are loaded, and the user messages or the error expected. In the first case page 0 holds
// turn 3, page 1 adds turn 2 and page 2 turn 1; three turns are enough, after two loads.
test.each([
  ['stops as soon as there is enough', ['3', '2', '1'], 2, 'u1,u2,u3'],
  ['takes what a short history has', ['2', null], 1, 'u2,u3'],
  ['gives up when older pages never come', ['same', 'same'], 1, 'Session history pagination made no progress'],
])('reading the history for a title %s', async (_rule, cursors, loads, expected) => {
  let page = 0
  const snapshot = () => {
    return { status: 'ready', resolved: true, generation: 1, cursor: cursors[page], complete: cursors[page] === null, error: null }
  }
  const loadOlder = vi.fn(async () => void (page += 1))
  const loader = { getSnapshot: snapshot, ensure: async () => {}, loadOlder } as unknown as MessageLoader
  const getRecords = () =>
    Array.from({ length: page + 1 }, (_, index) => turn(3 - page + index))
      .flat()
      .slice(0, (page + 1) * 2)
  const reading = loadTitleTurns({ loader, target, getRecords, revertMessageID: undefined, signal })
  // Expected ids begin with a small "u", which none of the expected errors does.
  if (expected.startsWith('u')) expect((await reading).map(({ user }) => user.info.id).join()).toBe(expected)
  else await expect(reading).rejects.toThrow(expected)
  expect(loadOlder).toHaveBeenCalledTimes(loads)
})

// ---- the job

const session = { id: 's', title: 'Old', directory: '/p', time: { created: 1, updated: 1 } } as SessionRecord

beforeEach(() => setRuntimeEndpoint({ apiBaseUrl: 'http://here.invalid', runtimeKey: 'here' }))

// `change` is laid over the session as it is read again after the title was found; the number says
// how often the title is saved.
test.each([
  ['is saved', {}, 1],
  ['gives way to one that the user gave meanwhile', { title: 'Mine' }, 0],
  ['is dropped when the session was archived', { time: { ...session.time, archived: 5 } }, 0],
  ['is dropped when it was moved', { directory: '/q' }, 0],
  ['is dropped when messages were reverted', { revert: { messageID: 'm' } }, 0],
])('a title that was found %s', async (_rule, change, saves) => {
  const saveTitle = vi.fn(async () => {})
  await runSessionTitleJob({
    signal,
    saveTitle,
    prepare: async () => ({ session, turns: ['turn'] }),
    generate: async () => 'New',
    readSession: async () => ({ ...session, ...change }),
  })
  expect(saveTitle).toHaveBeenCalledTimes(saves)
})

test('one job a session, which ends without a word when the window changes its server', async () => {
  const job = { runtimeKey: getRuntimeKey(), ...target }
  // Settles only by being aborted, so the first job stays pending for as long as the test needs
  // it.
  const run = vi.fn(
    (aborted: AbortSignal) =>
      new Promise<void>((_resolve, reject) => {
        aborted.addEventListener('abort', () => reject(new Error('aborted')))
      }),
  )
  const running = startSessionTitleJob(job, run)
  // Returns at once without calling `run`, as the same session already has a job; awaiting it
  // would hang otherwise.
  await startSessionTitleJob(job, run)
  expect([run.mock.calls.length, useTitleJobsStore.getState().pending.size]).toEqual([1, 1])
  setRuntimeEndpoint({ apiBaseUrl: 'http://there.invalid', runtimeKey: 'there' })
  // Resolves although `run` was rejected: an abort through a change of server is no error for the
  // caller.
  await running
  expect(useTitleJobsStore.getState().pending.size).toBe(0)
  // The job still carries the key of the former server, so it isn't begun.
  await startSessionTitleJob(job, run)
  expect(run).toHaveBeenCalledTimes(1)
  // An error on the current server does reach the caller.
  await expect(
    startSessionTitleJob({ ...job, runtimeKey: 'there' }, async () => {
      throw new Error('no model')
    }),
  ).rejects.toThrow('no model')
})
