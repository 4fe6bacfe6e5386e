/*
 * Checks which sessions a retention pass picks and in what order, as one comma-separated string of
 * ids. A fixed `now` makes ages exact, and each session's id doubles as its title. `select`
 * supplies a deletion with a 30 day cutoff, of which each case changes only what it is about.
 */
import { expect, test } from 'vitest'
import type { SessionRecord } from '../../runtime/opencode/records'
import { keepRecentCount, selectRetentionCandidates } from './retention-rules'

const day = 86_400_000
const now = 1_000 * day

type Fields = { age: number; parentID?: string; archivedAge?: number; btwSessionID?: string }

function session(id: string, { age, parentID, archivedAge, btwSessionID }: Fields): SessionRecord {
  const at = now - age * day
  return {
    id,
    parentID,
    title: id,
    directory: '/p',
    projectID: 'p',
    cost: 0,
    tokens: { input: 0, output: 0, reasoning: 0, cache: { read: 0, write: 0 } },
    metadata: btwSessionID ? { morvalen: { btwSessionID } } : {},
    time: { created: at, updated: at, ...(archivedAge !== undefined && { archived: now - archivedAge * day }) },
  }
}

/**
 * These are past the cutoff too, but newer than everything active in `old`. They fill the
 * protected places, so the other rules alone decide about the older ones.
 */
const recent = Array.from({ length: keepRecentCount }, (_, index) => session(`recent${index}`, { age: 100 }))
const old = [
  session('parent', { age: 200 }),
  session('child', { age: 201, parentID: 'parent' }),
  session('grandchild', { age: 202, parentID: 'child' }),
  session('lone', { age: 203 }),
  session('side', { age: 204, btwSessionID: 'x' }),
  session('shelved', { age: 300, archivedAge: 10 }),
]

const select = (options: Partial<Parameters<typeof selectRetentionCandidates>[0]> = {}) =>
  selectRetentionCandidates({
    sessions: [...old, ...recent],
    action: 'delete',
    cutoffDays: 30,
    currentSessionId: null,
    activeSessionIds: new Set(),
    now,
    ...options,
  }).join()

// In the first case "side" stays for its `btwSessionID`. "grandchild" and "lone" have no children
// and go first; "child" follows once "grandchild" is out, then "parent". `NaN` has its own case
// because `NaN < 1` is false, so the lower bound alone would let it through.
test.each([
  ['children go before their parents', {}, 'grandchild,lone,child,parent'],
  ['the archive takes them in any order', { action: 'archive' }, 'parent,child,grandchild,lone'],
  ['a child that stays keeps its ancestors', { currentSessionId: 'grandchild' }, 'lone'],
  ['but not out of the archive', { action: 'archive', currentSessionId: 'grandchild' }, 'parent,child,lone'],
  ['sessions at work stay', { activeSessionIds: new Set(['lone']) }, 'grandchild,child,parent'],
  ['pinned ones stay', { isKept: ({ id }: SessionRecord) => id === 'child' }, 'grandchild,lone'],
  ['an archived session ages from its archiving', { onlyArchived: true, cutoffDays: 1 }, ''],
  ['no days, no candidates', { cutoffDays: 0 }, ''],
  ['nor with what is no number', { cutoffDays: Number.NaN }, ''],
] as const)('%s', (_rule, options, expected) => {
  expect(select(options as Parameters<typeof select>[0])).toBe(expected)
})

test('only archived sessions, once enough newer ones are there', () => {
  // Seven sessions, archived 50 to 56 days ago: a0 to a4 take the five protected places, which
  // leaves a5 and a6.
  const archive = Array.from({ length: keepRecentCount + 2 }, (_, index) => session(`a${index}`, { age: 500, archivedAge: 50 + index }))
  expect(select({ sessions: archive, onlyArchived: true, action: 'archive' })).toBe('a5,a6')
})
