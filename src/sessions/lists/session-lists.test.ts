/*
 * Checks how the session index changes: by single mutations, by whole listings, and by a listing
 * that arrives after mutations it could not know. Much of it is about identity, since `toBe` on a
 * list or map proves that an unchanged part was not rebuilt. The helpers build small records and
 * mutations, and `expectConsistent` compares an index that was changed step by step with one built
 * afresh. The last tests pin down the record rules that the index relies on: merging, comparing
 * and the mark of stored records.
 */
import { expect, test } from 'vitest'
import type { SessionRecord } from '../../runtime/opencode/records'
import { applySessionPatch } from '../../sync/events/record-patches'
import {
  applySessionLists,
  applySessionMutations,
  createSessionIndex,
  mergeListing,
  protectMutatedSessions,
  type SessionIndex,
  splitSessions,
} from './session-lists'
import { compareByActivity, isSameSessionRecord, markAsStored, mergeSessionRecords } from '../../sync/session-records'

const noTokens = { input: 0, output: 0, reasoning: 0, cache: { read: 0, write: 0 } }

/**
 * Puts `archived` and `updated` into `time` and lets the other fields override the defaults. Two
 * calls with the same arguments give equal content in different objects, which the identity checks
 * below depend on.
 */
function session(id: string, fields: Partial<SessionRecord> & { archived?: number; updated?: number } = {}): SessionRecord {
  const { archived, updated = 1, ...rest } = fields
  const time = { created: 1, updated, ...(archived !== undefined && { archived }) }
  return { id, title: id, directory: '/p', projectID: 'one', cost: 0, tokens: noTokens, time, ...rest }
}

const upsert = (record: SessionRecord) => ({ type: 'upsert' as const, session: record })
const remove = (sessionId: string) => ({ type: 'remove' as const, sessionId })
const ids = (sessions: readonly SessionRecord[]) => sessions.map(({ id }) => id).join()

/** Whatever was done to it step by step: the index must be the one that its lists alone would give. */
function expectConsistent(state: SessionIndex): void {
  const { structure, sessionsByDirectory, entityById, activeSessions, archivedSessions } = state
  // `createSessionIndex` takes active sessions alone, so the rebuilt index has no archived ones;
  // those are checked through `entityById` in the last line.
  const built = createSessionIndex(activeSessions)
  // The order of keys and of ids within a key may differ between the two ways of building, so both
  // are sorted away.
  const sorted = (lists: ReadonlyMap<string, readonly string[]>) => [...lists].map(([key, list]) => [key, [...list].sort()]).sort()
  // Here the order counts: the ids must run exactly as the active list does.
  expect(structure.activeSessionIds).toEqual(activeSessions.map(({ id }) => id))
  expect([...structure.activeRootIds].sort()).toEqual([...built.structure.activeRootIds].sort())
  expect(sorted(structure.activeChildrenByParentId)).toEqual(sorted(built.structure.activeChildrenByParentId))
  expect(sorted(structure.activeIdsByDirectory)).toEqual(sorted(built.structure.activeIdsByDirectory))
  expect([...sessionsByDirectory.keys()].sort()).toEqual([...built.sessionsByDirectory.keys()].sort())
  expect([...entityById.values()].sort(compareByActivity)).toEqual([...activeSessions, ...archivedSessions].sort(compareByActivity))
}

test('changes of single sessions keep every list and index in step, in whatever order they come', () => {
  let state = createSessionIndex([])
  // A generator of its own: the same steps in every run.
  let seed = 7
  // The product stays far below 2^53, so the arithmetic is exact. The first call turns 7 into
  // 337897, and 337897 % 3 is 1, so the first step makes two mutations.
  const random = (below: number) => (seed = (seed * 48_271) % 2_147_483_647) % below
  for (let step = 0; step < 150; step++) {
    const mutations = Array.from({ length: 1 + random(3) }, () => {
      // Nine ids over 150 steps make sessions collide: they are changed again, removed, archived,
      // restored and moved between three folders. A parent may be absent, or even be the session
      // itself.
      const id = `s${random(9)}`
      if (random(6) === 0) return remove(id)
      const parentID = random(3) === 0 ? `s${random(9)}` : undefined
      return upsert(session(id, { parentID, directory: `/p${random(3)}`, updated: step, archived: random(4) === 0 ? step : undefined }))
    })
    // One call takes the whole batch, so the same id can occur in it more than once.
    state = applySessionMutations(state, mutations)
    expectConsistent(state)
  }
})

test('what enters a list comes first; what did not change keeps its identity', () => {
  const before = createSessionIndex([session('a'), session('b'), session('c', { directory: '/q' })])
  const archived = applySessionMutations(before, [upsert(session('b', { archived: 5 }))])
  expect([ids(archived.activeSessions), ids(archived.archivedSessions)]).toEqual(['a,c', 'b'])
  expect(archived.structure.activeSessionIds).toEqual(['a', 'c'])
  // Only `/p` was touched by archiving `b`, so the list of `/q` must be the same object.
  expect(archived.sessionsByDirectory.get('/q')).toBe(before.sessionsByDirectory.get('/q'))

  const restored = applySessionMutations(archived, [upsert(session('b'))])
  // `b` stood second at first, but coming back from the archive counts as entering: it goes to the
  // front.
  expect(ids(restored.activeSessions)).toBe('b,a,c')

  const repeated = applySessionMutations(restored, [upsert(session('b'))])
  // A repeated record still raises the revision, although no list changes.
  expect(repeated).toEqual({ ...restored, mutationRevision: restored.mutationRevision + 1, mutationRevisionBySessionId: expect.any(Map) })
  for (const field of ['activeSessions', 'entityById', 'structure', 'sessionsByDirectory'] as const) {
    expect(repeated[field]).toBe(restored[field])
  }
  const renamed = applySessionMutations(restored, [upsert(session('b', { title: 'B' }))])
  // A new title needs a new list, but neither parents, folders nor reviews depend on it.
  expect(renamed.activeSessions).not.toBe(restored.activeSessions)
  for (const field of ['structure', 'archivedSessions', 'reviewTransferBySessionId'] as const) expect(renamed[field]).toBe(restored[field])
})

test('a listing undoes nothing that was done since it began', () => {
  const held = createSessionIndex([session('renamed'), session('deleted'), session('archived'), session('gone')])
  const since = held.mutationRevision
  // All four mutations share revision 1, which is greater than `since` at 0, so each is protected
  // from the listing.
  const changed = applySessionMutations(held, [
    upsert(session('renamed', { title: 'New title' })),
    remove('deleted'),
    upsert(session('archived', { archived: 9 })),
    upsert(session('new')),
  ])
  // The listing still has the old title, the deleted session and the archived one as active. It
  // lacks `new`, which must survive, and `gone`, which was not mutated and has to disappear.
  const listed = [session('renamed'), session('deleted'), session('archived'), session('elsewhere', { updated: 5 })]
  const lists = protectMutatedSessions(
    changed,
    mergeListing(changed, listed, () => false),
    since,
  )
  const after = applySessionLists(changed, lists)
  expect(ids([...after.activeSessions].sort(compareByActivity))).toBe('elsewhere,renamed,new')
  expect(after.entityById.get('renamed')?.title).toBe('New title')
  expect(ids(after.archivedSessions)).toBe('archived')
  expectConsistent(after)
  // Applying the same lists again must return the very same state, not just an equal one.
  expect(applySessionLists(after, splitSessions([...after.activeSessions, ...after.archivedSessions]))).toBe(after)
})

test('an event that changes a stored record does not keep its other fields from the listing', () => {
  const held = createSessionIndex([markAsStored(session('a', { title: 'Old title' }))])
  // The patch touches the metadata alone, so the protected record has to take its title from the
  // listing while keeping the note.
  const changed = applySessionMutations(held, [upsert(applySessionPatch(held.activeSessions[0]!, { metadata: { note: 'new' } }))])
  const listed = mergeListing(changed, [session('a', { title: 'New title' })], () => false)
  const { activeSessions } = protectMutatedSessions(changed, listed, held.mutationRevision)
  expect(activeSessions).toMatchObject([{ title: 'New title', metadata: { note: 'new' } }])
})

test('a review and its session know of each other only while both are active', () => {
  const original = session('original', { metadata: { morvalen: { reviewSessionID: 'review' } } })
  const review = session('review', { metadata: { morvalen: { kind: 'review', originalSessionID: 'original' } } })
  const both = createSessionIndex([original, review])
  expect([...both.reviewTransferBySessionId]).toEqual([
    ['original', 'original-to-review'],
    ['review', 'review-to-original'],
  ])
  // Removing one half clears both entries, as the original no longer finds its review among the
  // active ids.
  expect(applySessionMutations(both, [remove('review')]).reviewTransferBySessionId.size).toBe(0)
})

test('a record lends its gaps to the next one, but not to that of another project', () => {
  const held = session('a', { project: { id: 'one', worktree: '/p' } })
  const bare = session('a', { directory: '' })
  expect(mergeSessionRecords(bare, held)).toMatchObject({ directory: '/p', project: { id: 'one', worktree: '/p' } })
  // The folder is filled in even across projects; only the `project` details are withheld when the
  // project ids differ.
  expect(mergeSessionRecords({ ...bare, projectID: 'two' }, held)).toEqual({ ...bare, projectID: 'two', directory: '/p' })
  const complete = session('a', { project: { id: 'one', worktree: '/p' } })
  // With no gap to fill, the incoming object itself comes back, without a copy.
  expect(mergeSessionRecords(complete, held)).toBe(complete)
})

test('a list follows all that a row shows, and not what every message changes', () => {
  const held = createSessionIndex([session('a')])
  const after = (fields: Partial<SessionRecord>) => applySessionMutations(held, [upsert(session('a', fields))]).activeSessions
  // Cost and tokens alone must leave the list object untouched, or it would be replaced with each
  // message.
  expect(after({ cost: 1, tokens: { ...noTokens, input: 5 } })).toBe(held.activeSessions)
  // Whoever compares attempts, or asks beside whom something is changed, finds here what was taken back.
  const revert = { messageID: 'm' }
  expect(after({ revert })).toMatchObject([{ revert }])
  const model = { providerID: 'lab', id: 'large' }
  expect(after({ model })).toMatchObject([{ model }])
  expect(after({ outcome: 'failed' })).toMatchObject([{ outcome: 'failed' }])
})

test('what was read from local storage gives way to the same record of the server', () => {
  const stored = markAsStored(session('a'))
  // The content is equal here; the mark alone makes the records differ, so the server's record
  // replaces the stored one.
  expect(isSameSessionRecord(stored, session('a'))).toBe(false)
  expect(isSameSessionRecord(session('a'), session('a'))).toBe(true)
})
