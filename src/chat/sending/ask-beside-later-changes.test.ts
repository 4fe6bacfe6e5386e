/*
 * Runs `askBesideLaterChanges` against a simulated disk and checks which questions, if any, reach
 * the user before files are taken back or restored. Each test brings about a history through
 * session events, logged reverts, sessions in the store or saved drafts, then sets the files'
 * modification times and reads the calls of the `confirmQuestion.ask` spy. Times are plain
 * milliseconds on one imagined clock, and the tested code adds a tolerance of 1_000 to its limits.
 * The session store, the disk map and the modules' own state outlive a test, so a case has to set
 * or remove what it depends on.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { opencodeClient } from '../../runtime/opencode/client'
import type { OpenCodeEvent } from '../../runtime/opencode/events'
import type { PartRecord, SessionRecord } from '../../runtime/opencode/records'
import { useGlobalSessions } from '../../sessions/lists/global-sessions'
import { tellFollowers, tellStreamFollowers } from '../../sync/events/event-followers'
import { settleSavedDraft } from '../../kit/files/file-drafts'
import { readText } from '../../kit/files/text-form'
import { getRuntimeKey } from '../../runtime/endpoint'
import { confirmQuestion } from '../../ui/dialogs/confirm-question'
import { answer, call } from '../messages/test-messages'
import { askBesideLaterChanges } from './ask-beside-later-changes'
import { readLoggedReverts, readRevertedFiles } from './reverted-files'

/**
 * Stands in for the browser's storage. It is hoisted because the `vi.mock` factories run before
 * the ordinary statements of this module.
 */
const stored = vi.hoisted(() => new Map<string, string>())
/**
 * Modification times by absolute path. A path without an entry counts as a file that is not there.
 * `beforeEach` leaves this map alone, so entries stay until a test overwrites or clears them.
 */
const disk = vi.hoisted(() => new Map<string, number>())

vi.mock('../../runtime/browser-storage', async (importOriginal) => ({
  ...(await importOriginal<object>()),
  readJson: (key: string): unknown => (stored.has(key) ? JSON.parse(stored.get(key)!) : undefined),
  // `Map.set` returns the map, so this is true for every write: storage never refuses here.
  writeText: (key: string, text: string) => Boolean(stored.set(key, text)),
}))
/**
 * Parts by message id, for tests in which it matters what this session's own tools did.
 */
const ownParts = vi.hoisted(() => new Map<string, PartRecord[]>())
vi.mock('../../sync/sync-reads', async (importOriginal) => ({
  ...(await importOriginal<object>()),
  readMessageParts: (id: string) => ownParts.get(id),
}))
// Answers with the whole map, whatever paths are asked for. Extra entries do no harm: a path
// without a limit is compared with undefined, which is never exceeded.
vi.mock('./change-times', () => ({ mostFiles: 200, readChangeTimes: async () => disk }))

const sessionID = 'ses_1'
const session = { id: sessionID, title: '', directory: '/shop', time: { created: 0, updated: 0 } } as SessionRecord
const ask = vi.spyOn(confirmQuestion, 'ask').mockResolvedValue(false)
/**
 * Two finished answers, one for each file. Both completed at 1_000, so without any revert a file
 * counts as changed later once its time is above 2_000.
 */
const messages = ['a.ts', 'b.ts'].map((file) => answer([], { time: { created: 0, completed: 1_000 }, snapshot: { files: [file] } }).info)

beforeEach(() => {
  stored.clear()
  // The default answer is no, which ends the tested function at its first question. A test that
  // expects a second one has to answer yes.
  ask.mockReset().mockResolvedValue(false)
  useGlobalSessions.getState().upsertSession(session)
})

const tell = (event: OpenCodeEvent) => tellFollowers(event, '/shop')
const reconnect = () => tellStreamFollowers({ type: 'connected', runtimeKey: '', eventsMissed: true })
const commit = () => tell({ type: 'session.revert.committed', properties: { sessionID, to: 'msg' } })

const modified = (file: string) => ({ file, status: 'modified' as const, additions: 1, deletions: 1, patch: '' })

/** Another browser takes back what was done to this file. Null: it restores that. */
function revertElsewhere(at: number, file: string | null) {
  // For null this list is built but not sent, as the event then carries `revert: null`.
  const files = [modified(file ?? '')]
  tell({ type: 'session.revert.written', properties: { sessionID, at, revert: file === null ? null : { messageID: 'msg', files } } })
}

/** Another file is taken back after the first revert has ended in this way. */
const after = (end: () => void) => () => {
  // The first revert, of b.ts, ends before the one of a.ts begins, so the restore at 20_000
  // belongs to a.ts alone.
  end()
  revertElsewhere(18_000, 'a.ts')
}

// The numbers are the times of a.ts and b.ts. A restore at 20_000 moves the limit of b.ts to
// 21_000: 20_000 passes in silence, 25_000 is asked about. a.ts was not part of that revert, so
// 15_000 exceeds its limit of 2_000. In the last two cases b.ts at 15_000 must be noticed, which
// it would not be if the restore of a.ts raised its limit, too.
test.each([
  ['an undo and redo in another browser', () => {}, [1_000, 20_000], null],
  ['what was written since', () => {}, [1_000, 25_000], 'b.ts'],
  ['what was written before into a file that they left alone', () => {}, [15_000, 20_000], 'a.ts'],
  ['what was written after a revert that ended unheard', after(reconnect), [20_000, 15_000], 'b.ts'],
  ['what was written after a revert that became final', after(commit), [20_000, 15_000], 'b.ts'],
] as const)('before a prompt is taken back: %s', async (_name, between, [first, second], asked) => {
  reconnect()
  revertElsewhere(10_000, 'b.ts')
  between()
  revertElsewhere(20_000, null)
  disk.set('/shop/a.ts', first).set('/shop/b.ts', second)
  const isAllowed = await askBesideLaterChanges({ directory: '/shop', messages, reverted: readRevertedFiles(sessionID) })
  expect(isAllowed).toBe(asked === null)
  // The full stop after the name matters: a message that listed a further file after it would not
  // match.
  expect(ask.mock.calls.map(([{ message }]) => message)).toEqual(asked ? [expect.stringContaining(`changed ${asked}.`)] : [])
})

// Judged by the messages alone the limit of b.ts is 2_000, so both times look late and `learnMore`
// is called. The log then tells of the restore at 20_000, and the limit of 21_000 lets 20_000 pass
// but not 25_000.
test.each([
  ['is not asked about what they have written', 20_000, 0],
  ['is asked about what was written since', 25_000, 1],
])('whoever opens a window after others have taken back and restored %s', async (_name, time, questions) => {
  const files = [modified('b.ts')]
  vi.spyOn(opencodeClient, 'listReverts').mockResolvedValue([
    { at: 10_000, revert: { messageID: 'msg', files } },
    { at: 20_000, revert: null },
  ])
  disk.set('/shop/a.ts', 1_000).set('/shop/b.ts', time)
  const learnMore = () => readLoggedReverts(sessionID)
  await askBesideLaterChanges({ directory: '/shop', messages, reverted: readRevertedFiles(sessionID), learnMore })
  expect(ask).toHaveBeenCalledTimes(questions)
})

test('whoever restores what others have taken back is asked, too, when a pull has written all of its files at once', async () => {
  const files = ['a.ts', 'b.ts'].map(modified)
  const revert = { messageID: 'msg', files }
  useGlobalSessions.getState().upsertSession({ ...session, revert })
  vi.spyOn(opencodeClient, 'listReverts').mockResolvedValue([{ at: 10_000, revert }])
  // Equal times hide the change: the oldest file would set the limit at 26_000, and neither is
  // above it. Only the logged time of 10_000 shows that both were written after the revert.
  disk.set('/shop/a.ts', 25_000).set('/shop/b.ts', 25_000)
  const learnMore = () => readLoggedReverts(sessionID)
  await askBesideLaterChanges({ directory: '/shop', reverted: readRevertedFiles(sessionID), learnMore })
  expect(ask.mock.calls.map(([{ message }]) => message)).toEqual([expect.stringContaining('is lost')])
})

const others = { id: 'ses_2', title: '', directory: '/shop', time: { created: 0, updated: 900 } }

test.each([
  ['what another session has changed meanwhile', {}, 1_000, ['while b.ts changed']],
  ['that, too, after a question about later changes', {}, 5_000, ['changed a.ts.', 'while b.ts changed']],
  ['nothing that a fork has only copied', { time: { created: 600, updated: 900 } }, 1_000, []],
  ['nothing that a subagent of a subagent has done', { parentID: 'ses_3' }, 1_000, []],
])('before a prompt is taken back the user is asked about %s', async (_name, fields, time, asked) => {
  // `ses_3` is a child of the session under test, so the case with `parentID: 'ses_3'` makes
  // `ses_2` its grandchild, whose work counts as the session's own.
  useGlobalSessions.getState().upsertSessions([
    { ...others, id: 'ses_3', parentID: sessionID },
    { ...others, ...fields },
  ] as SessionRecord[])
  // The edit falls between 500 and 550, while the session's own answers were still running. A fork
  // created at 600 can therefore only have copied it.
  const written = answer([call('edit', { input: { path: 'b.ts' } })], { time: { created: 500, completed: 550 } })
  vi.spyOn(opencodeClient, 'getSessionMessages').mockImplementation(async (id) => ({
    items: id === others.id ? [written] : [],
    cursor: {},
  }))
  // Without a yes, the case with a.ts at 5_000 would stop after the question about later changes
  // and never reach the one about other sessions.
  ask.mockResolvedValue(true)
  disk.set('/shop/a.ts', time).set('/shop/b.ts', 1_000)
  await askBesideLaterChanges({ directory: '/shop', messages, reverted: readRevertedFiles(sessionID) })
  expect(ask.mock.calls.map(([{ message }]) => message)).toEqual(asked.map((part) => expect.stringContaining(part)))
  // `beforeEach` does not remove these sessions, and the tests after this one would find them in
  // the same folder.
  useGlobalSessions.getState().removeSessions(['ses_2', 'ses_3'])
})

test.each([
  ['may have written', undefined, 1],
  ['has only seen change', call('edit', { input: { path: 'b.ts' } }), 0],
])('before a prompt is taken back, what a command of another session %s brings this many questions', async (_name, edit, questions) => {
  useGlobalSessions.getState().upsertSessions([others] as SessionRecord[])
  // The second message is the one whose snapshot names b.ts. With an edit of its own among its
  // parts, the change is explained, and the other session's command merely saw it happen.
  ownParts.set(messages[1]!.id, edit ? [edit] : [])
  const command = answer([call('shell')], { time: { created: 500, completed: 550 }, snapshot: { files: ['b.ts', 'c.ts'] } })
  vi.spyOn(opencodeClient, 'getSessionMessages').mockResolvedValue({ items: [command], cursor: {} })
  disk.set('/shop/a.ts', 1_000).set('/shop/b.ts', 1_000)
  await askBesideLaterChanges({ directory: '/shop', messages, reverted: readRevertedFiles(sessionID) })
  expect(ask.mock.calls.map(([{ message }]) => message)).toEqual(Array(questions).fill(expect.stringContaining('while b.ts changed')))
  useGlobalSessions.getState().removeSessions(['ses_2'])
})

// The step began at 3_000 and has not completed, so a save at 3_500 falls into it and one at 2_500
// does not. Without a snapshot no step is found, and no save counts.
test.each([
  ['before the step that is under way', 2_500, 0],
  ['during that', 3_500, 1],
  ['in a folder without snapshots, where nothing is taken back', 3_500, 0, false],
])(
  'before a prompt is taken back, what was saved here in another file %s brings this many questions',
  async (_name, mtimeMs, questions, hasSnapshots = true) => {
    const draft = { runtimeKey: getRuntimeKey(), path: '/shop/c.ts', text: '', form: readText('').form, changedAt: 0 }
    settleSavedDraft(draft, { mtimeMs, size: 0 })
    const { info: step } = answer([], { time: { created: 3_000 }, snapshot: hasSnapshots ? { start: 's1' } : undefined })
    // With no times on the disk, only the noted save can lead to a question.
    disk.clear()
    await askBesideLaterChanges({ directory: '/shop', messages: [step], reverted: readRevertedFiles(sessionID) })
    expect(ask).toHaveBeenCalledTimes(questions)
  },
)

// The answer ran from 1_000 to 2_000 and changed a.ts and b.ts; a.ts is already taken back since
// 4_000. Saves count from 1_000 on and only in those two files. For a.ts, 3_000 still counts,
// while 5_000 lies after 4_000 and was taken back along with the later changes.
test.each([
  ['in a file that the agent has changed, too', 'b.ts', 1_500, 1],
  ['before that', 'b.ts', 500, 0],
  ['in a file that stays as it is', 'c.ts', 1_500, 0],
  ['in a file of which later changes are taken back already', 'a.ts', 1_500, 1],
  ['between those and the answer', 'a.ts', 3_000, 1],
  ['with those', 'a.ts', 5_000, 0],
])(
  'before a prompt is taken back, what was saved here meanwhile %s brings this many questions',
  async (_name, file, mtimeMs, questions) => {
    const runtimeKey = getRuntimeKey()
    settleSavedDraft({ runtimeKey, path: `/shop/${file}`, text: '', form: readText('').form, changedAt: 0 }, { mtimeMs, size: 0 })
    const { info } = answer([], { time: { created: 1_000, completed: 2_000 }, snapshot: { files: ['a.ts', 'b.ts'] } })
    disk.clear()
    revertElsewhere(10_000, 'a.ts')
    useGlobalSessions.getState().upsertSession({ ...session, revert: { messageID: 'msg', files: [modified('a.ts')] } })
    await askBesideLaterChanges({ directory: '/shop', messages: [info], reverted: readRevertedFiles(sessionID), revertedSince: 4_000 })
    expect(ask.mock.calls.map(([{ message }]) => message)).toEqual(Array(questions).fill(expect.stringContaining('You can restore it')))
  },
)
