/*
 * Runs the shared catalogue factory on a small list of notes against a fake server. The server
 * answers from `stored`, a write puts its entry there, and the catalogue fills its store by
 * reading that back. Catalogue and store live as long as the whole run, so the setup before each
 * test brings lists, freshness and recorded calls back to a known start. Many tests count the GET
 * requests too, because a right list can still come from one read too many.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { create } from 'zustand'
import { createFakeServer, heldAnswer } from '../../runtime/opencode/test-server'
import { installRuntimeSwitchReset } from '../../runtime/switch-reset'
import { useProjectsStore } from '../../sessions/projects/projects-store'
import { type CatalogueLists, createCatalogue, withEntry, withoutEntry } from './catalogue-store'
import { tellFollowers } from '../../sync/events/event-followers'
import { publishConfigChange, subscribeConfigChange } from '../config-changes'
import { requestConfig } from '../config-requests'

vi.mock('../../ui/toast', () => ({ toast: { loading() {}, dismiss() {} } }))

type Note = { name: string; text: string }

const useNotesStore = create(() => ({
  notesByDirectory: {} as CatalogueLists<Note>,
  notes: [] as readonly Note[],
  isLoading: false,
}))

const notes = createCatalogue<Note, 'notesByDirectory', 'notes'>({
  store: useNotesStore,
  byDirectory: 'notesByDirectory',
  current: 'notes',
  async read(directory, signal) {
    return { entries: (await requestConfig('/notes', { directory, signal })) as Note[] }
  },
  loadFailure: 'Failed to load notes:',
  attempts: 2,
  changes: { scope: 'commands', source: 'notes' },
  refreshTexts: { text: 'Refreshing notes…', failureText: 'No notes.' },
})

installRuntimeSwitchReset()

let server: ReturnType<typeof createFakeServer>
let stored: Note[]
const published = vi.fn()
const names = (list: readonly Note[] = useNotesStore.getState().notes) => list.map(({ name }) => name)
const reads = () => server.sent.filter(({ call }) => call === 'GET /notes').length

beforeEach(() => {
  stored = [{ name: 'first', text: 'one' }]
  server = createFakeServer({
    'GET /notes': () => stored,
    'POST /notes': ({ body }: { body: unknown }) => {
      stored = withEntry(stored, body as Note)
      return {}
    },
    'GET /api/opencode/health': { healthy: true },
  })
  useProjectsStore.setState({ projects: [{ id: 'shop', path: '/shop' }], activeProjectId: 'shop' })
  // With `true` the state is replaced, not merged, so folders that a test added are gone.
  useNotesStore.setState(useNotesStore.getInitialState(), true)
  // How fresh a list is is kept outside the store. Without this, a load soon after the previous
  // test would count as current and send nothing.
  for (const directory of ['/shop', '/blog']) notes.invalidate(directory)
  published.mockClear()
})
afterEach(() => {
  vi.useRealTimers()
  vi.restoreAllMocks()
})

subscribeConfigChange(published)

/**
 * A given answer replaces the handler that saves, for the rest of the test: `stored` then stays
 * without the second note.
 */
function writeNote(directory?: string, answer?: object) {
  if (answer) server.answers['POST /notes'] = answer
  const note = { name: 'second', text: 'two' }
  const request = { method: 'POST', path: '/notes', body: note, notice: 'Saving…' } as const
  return notes.write(directory, { ...request, apply: (list) => withEntry(list, note) })
}

test('what was just read is not asked for again, and equal entries stay the same objects', async () => {
  vi.useFakeTimers()
  // All three mean the same folder: left out, it is that of the active project, and the spaces are
  // trimmed. One request serves them.
  expect(await Promise.all([notes.load(), notes.load('/shop'), notes.load(' /shop ')])).toEqual([true, true, true])
  expect(await notes.load()).toBe(true)
  expect(reads()).toBe(1)
  const before = useNotesStore.getState()
  vi.advanceTimersByTime(5_000)
  // A new object with the same content: the store has to compare the content and keep the old
  // object.
  stored = [{ ...stored[0]! }]
  await notes.load()
  expect(reads()).toBe(2)
  expect(useNotesStore.getState()).toEqual(before)
  expect(useNotesStore.getState().notes).toBe(before.notes)
})

test('every folder has a list of its own, and the active project also the short way to it', async () => {
  await notes.load()
  stored = [{ name: 'other', text: '' }]
  await notes.load('/blog')
  await notes.load(null)
  const { notesByDirectory } = useNotesStore.getState()
  // null is the user's own configuration: its key is `__default__`, and it is asked for without a
  // directory.
  expect(Object.keys(notesByDirectory)).toEqual(['/shop', '/blog', '__default__'])
  expect(server.sent.map(({ query }) => query.directory)).toEqual(['/shop', '/blog', undefined])
  expect(names()).toEqual(['first'])
  expect(names(notes.select(useNotesStore.getState(), '/blog'))).toEqual(['other'])
  // Unknown folders share one empty list, so a view that compares by identity doesn't draw anew.
  expect(notes.select(useNotesStore.getState(), '/none')).toBe(notes.select(useNotesStore.getState(), '/nowhere'))
})

test('nobody gets a list from before a change', async () => {
  const slow = heldAnswer([{ name: 'outdated', text: '' }])
  server.answers['GET /notes'] = slow.answer
  const load = notes.load()
  server.answers['GET /notes'] = () => stored
  notes.invalidate()
  const later = notes.load()
  expect(await later).toBe(true)
  slow.release()
  // The first caller hears true although its own answer came too late to be used: the later read
  // has made the list current.
  expect(await load).toBe(true)
  expect(names()).toEqual(['first'])
  expect(useNotesStore.getState().isLoading).toBe(false)
})

test('a failed load keeps what was known and says so', async () => {
  const log = vi.spyOn(console, 'error').mockImplementation(() => {})
  await notes.load()
  server.answers['GET /notes'] = () => Response.json({ error: 'The file is broken' }, { status: 500 })
  expect(await notes.load(undefined, { force: true })).toBe(false)
  // One read by the first load and two tries by the failing one, as `attempts` says; the error is
  // still logged just once.
  expect(reads()).toBe(3)
  expect(log).toHaveBeenCalledExactlyOnceWith('Failed to load notes:', expect.objectContaining({ message: 'The file is broken' }))
  expect(names()).toEqual(['first'])
  expect(useNotesStore.getState().isLoading).toBe(false)
})

test('after a switch nothing of the old server is left or arrives any more', async () => {
  await notes.load('/blog')
  const slow = heldAnswer(stored)
  server.answers['GET /notes'] = slow.answer
  const load = notes.load()
  server.switchServer()
  slow.release()
  expect(await load).toBe(false)
  expect(useNotesStore.getState()).toEqual(useNotesStore.getInitialState())
  // These are the reads of /blog and /shop. The switch empties the lists but doesn't ask the new
  // server by itself.
  expect(reads()).toBe(2)
})

test('a write shows at once, in the folder it was for, and the other stores hear of it', async () => {
  await notes.load()
  expect(await writeNote('/blog')).toEqual({ ok: true })
  // The fake server has one list for all folders, so the missing 'second' shows that /shop was not
  // read again.
  expect(names()).toEqual(['first'])
  expect(names(useNotesStore.getState().notesByDirectory['/blog'])).toEqual(['first', 'second'])
  expect(published).toHaveBeenCalledExactlyOnceWith(expect.objectContaining({ scopes: ['commands'], source: 'notes' }))
  // The store's own notice does not make it read again.
  expect(reads()).toBe(2)
})

// The numbers include the first load. A notice for 'commands' from 'others', or one that names
// 'all', forces a second read; 'skills' alone is another scope, and 'notes' is the catalogue's own
// source.
test.each([
  ['commands', 'others', 2],
  [['skills', 'all'], undefined, 2],
  ['skills', undefined, 1],
  ['commands', 'notes', 1],
] as const)('a change of %s, told by %s, leads to %i reads', async (scope, source, expected) => {
  await notes.load()
  publishConfigChange(scope, { source })
  await notes.load()
  expect(reads()).toBe(expected)
})

test('a refused write fails with the reason and changes nothing', async () => {
  await notes.load()
  await expect(writeNote(undefined, () => Response.json({ error: 'Exists already' }, { status: 409 }))).rejects.toThrow('Exists already')
  await expect(writeNote(undefined, () => new Response('<html>', { status: 502 }))).rejects.toMatchObject({ status: 502 })
  expect(names()).toEqual(['first'])
  expect(published).not.toHaveBeenCalled()
})

test('what OpenCode will only know after a restart by the user is shown already', async () => {
  await notes.load('/blog')
  // This answer saves nothing on the server, so 'second' can come from `apply` alone.
  expect(await writeNote('/blog', { requiresManualRestart: true })).toEqual({ ok: true, requiresManualRestart: true })
  expect(names(useNotesStore.getState().notesByDirectory['/blog'])).toEqual(['first', 'second'])
  expect(reads()).toBe(1)
  await notes.load('/blog', { force: true })
  // The forced read brings just 'first'; the change that still waits is laid over it again.
  expect(names(useNotesStore.getState().notesByDirectory['/blog'])).toEqual(['first', 'second'])
  expect(withoutEntry(useNotesStore.getState().notesByDirectory['/blog']!, 'first')).toHaveLength(1)
  // OpenCode has started, without the change.
  tellFollowers({ type: 'server.connected', properties: {} }, '')
  // The new start drops the waiting changes before it reads, so the list is what the server has.
  await vi.waitFor(() => expect(names(useNotesStore.getState().notesByDirectory['/blog'])).toEqual(['first']))
})

test('while OpenCode starts anew the list waits for it', async () => {
  vi.useFakeTimers()
  let isHealthy = false
  server.answers['GET /api/opencode/health'] = () => ({ healthy: isHealthy })
  await notes.load('/blog')
  stored = [{ name: 'new', text: '' }]
  const write = writeNote('/blog', { requiresReload: true, reloadDelayMs: 500 })
  await vi.advanceTimersByTimeAsync(3_000)
  expect(reads()).toBe(1)
  isHealthy = true
  await vi.advanceTimersByTimeAsync(1_000)
  expect(await write).toEqual({ ok: true })
  // /shop was not loaded before and is read all the same, as the present folder. 'second' is in
  // neither list: after a restart `apply` is not used, only what the server answers.
  expect([names(), names(useNotesStore.getState().notesByDirectory['/blog'])]).toEqual([['new'], ['new']])
  expect(published).toHaveBeenCalledOnce()
})

test('an OpenCode that does not come back is a failure, unless the window has gone to another server', async () => {
  vi.useFakeTimers()
  server.answers['GET /api/opencode/health'] = { healthy: false }
  // The expectation is attached before the clock moves, so the rejection finds a handler when it
  // comes.
  const lost = expect(writeNote(undefined, { requiresReload: true })).rejects.toThrow('OpenCode health check reported not ready')
  await vi.advanceTimersByTimeAsync(90_000)
  await lost
  const left = writeNote(undefined, { requiresReload: true })
  await vi.advanceTimersByTimeAsync(1_000)
  // The write is still waiting for a healthy answer here. After the switch it ends with `ok:
  // false` instead of an error.
  server.switchServer()
  await vi.advanceTimersByTimeAsync(5_000)
  expect(await left).toEqual({ ok: false })
})
