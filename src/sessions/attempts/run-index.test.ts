/*
 * Runs the index of attempts over made-up sessions: each test puts records into the store of
 * global sessions and reads back the groups and the keys by session. The index lives on between
 * the tests, and is worked out again because each call brings its own array of new records.
 */
import { expect, test } from 'vitest'
import type { MultirunMetadata } from '../../contract/sessions'
import type { SessionRecord } from '../../runtime/opencode/records'
import { useGlobalSessions } from '../lists/global-sessions'
import { getMultiRunIndex } from './run-index'

type Fields = Partial<MultirunMetadata> & { created?: number; archived?: number; parentID?: string }

/**
 * Extra fields go last into an entry that is valid by itself, so one field is enough to spoil it;
 * created, archived and parentID go to the record instead.
 */
function session(id: string, { created = 0, archived, parentID, ...fields }: Fields = {}): SessionRecord {
  const multirun = {
    version: 1,
    sessionID: id,
    group: { kind: 'id', id: 'run' },
    groupSlug: 'fix',
    providerID: 'lab',
    modelID: 'large',
    role: 'run',
    ...fields,
  }
  return {
    id,
    parentID,
    directory: '/code',
    title: id,
    metadata: { morvalen: { multirun } },
    time: { created, updated: created, archived },
  } as never
}

function groupRuns(...activeSessions: SessionRecord[]) {
  useGlobalSessions.setState({ activeSessions })
  return getMultiRunIndex()
}

// By prompt b is last though it was created first. Within g1 the greater id leads, so c stands
// before a.
test('lanes stand by prompt as they were asked for, results before them with the newest first, and the title is the newest one', () => {
  const { groups, runKeyBySessionId } = groupRuns(
    session('b', { runGroup: 'g2', created: 1 }),
    session('a', { runGroup: 'g1', created: 2 }),
    session('c', { runGroup: 'g1', created: 3 }),
    session('old', { role: 'fusion', created: 4, title: 'Old' }),
    session('new', { role: 'fusion', created: 5, title: 'New' }),
  )
  expect(groups.get('run')).toMatchObject({ title: 'New', memberIds: ['new', 'old', 'c', 'a', 'b'], variants: ['g1', 'g2'] })
  expect(runKeyBySessionId.size).toBe(5)
})

// Each stands beside "a" alone. A group of one is still listed, but its session gets no key, hence
// the size of 0.
test.each<[string, SessionRecord]>([
  ['a copy of another attempt', session('x', { sessionID: 'a' })],
  ['an archived one', session('x', { archived: 1 })],
  ['one that works for another session', session('x', { parentID: 'a' })],
  ['one whose entry makes no sense', session('x', { runGroup: 'g0' })],
])('%s is no member', (_, other) => {
  const { groups, runKeyBySessionId } = groupRuns(session('a'), other)
  expect([groups.get('run')?.memberIds, runKeyBySessionId.size]).toEqual([['a'], 0])
})
