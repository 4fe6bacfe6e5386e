/*
 * Checks the sidebar's rows through a one-line outline: each case hands sessions and view settings
 * to a builder from createTestSidebar and compares the string that comes back. In it [a] is a
 * header at the top, (x) a group or a run, {f} a folder, <more> a control or a notice, and a
 * leading dot one level of depth. A builder kept in a constant builds on its former model, so
 * repeated calls also cover what is reused. Some cases read the model itself, and the last two
 * feed its rows to findDisclosureChange and findListStep.
 */
import { type OutgoingMessage, useOutbox } from '../../chat/outbox/outbox'
import { readMorvalenMetadata } from '../../sync/morvalen-metadata'
import { describe, expect, test, vi } from 'vitest'
import { getRuntimeKey } from '../../runtime/endpoint'
import { sessionPinKey } from '../../sessions/lists/pinned-sessions-store'
import { findDisclosureChange } from './disclosure-change'
import { findListStep, type ListKey } from './list-keys'
import type { SidebarGroupStatus } from './sidebar-group'
import { createTestSidebar, session, worktree } from './test-sidebar'

// Only the runtime key is replaced; the rest of the module stays real. Vitest lifts this call
// above the imports, so the modules imported here meet the fixed key too.
vi.mock('../../runtime/endpoint', async (original) => ({ ...(await original()), getRuntimeKey: () => 'test' }))

const folder = (id: string, sessionIds: string[] = [], parentId: string | null = null) => {
  return { id, name: id, sessionIds, parentId, createdAt: 0 }
}
const pins = (directory: string, ...ids: string[]) => new Set(ids.map((id) => sessionPinKey(getRuntimeKey(), directory, id)!))
const numbered = (count: number, directory = '/a') => Array.from({ length: count }, (_, index) => session(`s${index + 1}`, { directory }))
const status = (key: string, state: SidebarGroupStatus['state']) => new Map([[key, { state, directory: null, canGrantAccess: false }]])

/**
 * One shared cast: `one` is a parent of two, `tree` works in a worktree, `ses_Bee` is open work in
 * project b. `aside` and `stray` are here to be absent, one for its kind and the other for its
 * directory, so no outline names them.
 */
const sessions = [
  session('one', { title: 'Retry uploads' }),
  session('helper', { parentID: 'one', title: 'Read the logs', directory: '/a/src' }),
  session('other', { parentID: 'one' }),
  session('tree', { directory: '/trees/x' }),
  session('two', { directory: '/a/deep/down' }),
  session('ses_Bee', { directory: '/b', title: 'Logs of the night', metadata: { morvalen: { work: { state: 'open' } } } }),
  session('chat', { directory: '/chats/1' }),
  session('aside', { metadata: { morvalen: { kind: 'btw' } } }),
  session('stray', { directory: '/elsewhere' }),
]

describe('the rows', () => {
  const top = '[chats] chat [work] ses_Bee'
  // `ses_Bee` stands under [work] and again under [b]: without a search, the projects keep what is
  // in progress. The key project:active:one begins with the render context, so it opens the parent
  // in that list alone.
  test.each([
    ['by worktree', {}, `${top} [a] one two (x) .tree [b] ses_Bee`],
    ['as a timeline', { viewMode: 'timeline' as const }, `${top} [a] one tree two [b] ses_Bee`],
    ['an open parent', { expandedParents: new Set(['project:active:one']) }, `${top} [a] one .helper .other two (x) .tree [b] ses_Bee`],
    ['pinned first', { pinnedSessionIds: pins('/a/deep/down', 'two') }, `${top} [a] two one (x) .tree [b] ses_Bee`],
    ['what began to work first', { sessionOrderRanks: new Map([['two', 2e6]]) }, `${top} [a] two one (x) .tree [b] ses_Bee`],
    [
      'collapsed',
      { collapsedProjects: new Set(['b']), collapsedGroups: new Set(['a:worktree:/trees/x']), collapsedActivities: new Set(['chats']) },
      '[chats] [work] ses_Bee [a] one two (x) [b]',
    ],
    ['one project, which cannot be collapsed', { singleProjectId: 'b', collapsedProjects: new Set(['b']) }, `${top} [b] ses_Bee`],
    ['only the main workspace', { showOnlyMainWorkspace: true, activeProjectId: 'a' }, `${top} one two`],
    [
      'a failure after the sessions',
      { groupStatusByKey: status('b:root', 'load-failed') },
      `${top} [a] one two (x) .tree [b] ses_Bee <load-failed>`,
    ],
    ['no word of loading beside sessions', { groupStatusByKey: status('b:root', 'loading') }, `${top} [a] one two (x) .tree [b] ses_Bee`],
  ])('%s', (_name, view, outline) => {
    expect(createTestSidebar()(sessions, view).outline).toBe(outline)
  })

  // The projects view puts `apart` into its space and lists Space 2 as an empty group. The
  // timeline mixes `apart` in with the others, and only the space without sessions has a header,
  // right below the project's.
  test('chats of isolated spaces stand below these, which show also when they are empty', () => {
    const spaces = ['1', '2'].map((id) => ({
      id: `s-${id}`,
      name: `Space ${id}`,
      projectDirectory: '/a',
      directory: `/spaces/s-${id}`,
      isRunning: true,
    }))
    const build = createTestSidebar([], spaces)
    const known = [session('own'), session('apart', { directory: '/spaces/s-1' })]
    expect(build(known).outline).toBe('[a] own (Space 1) .apart (Space 2) [b]')
    expect(build(known, { viewMode: 'timeline' }).outline).toBe('[a] (Space 2) own apart [b]')
  })

  // Five of eight fit. `s7` has place 7, beyond the budget of 5, but is in sight and gets its row,
  // while s6 and s8 stay behind <more>. With all three in sight nothing is hidden, so there is no
  // control.
  test.each(['projects', 'timeline'] as const)(
    'who must be found shows behind newer ones, and goes back when that is over: %s',
    (viewMode) => {
      // One builder for all five steps, since the rows of a section are kept between calls: the
      // last step fails if those of the step before are taken over.
      const build = createTestSidebar([])
      const [outline, all] = ['[a] s1 s2 s3 s4 s5', numbered(8)]
      const show = (...ids: string[]) => build(all, { viewMode, idsInSight: new Set(ids) }).outline.replace(' [b]', '')
      expect([show(), show('s7'), show('s2'), show('s6', 's7', 's8'), show()]).toEqual([
        `${outline} <more>`,
        `${outline} s7 <more>`,
        `${outline} <more>`,
        `${outline} s6 s7 s8`,
        `${outline} <more>`,
      ])
    },
  )

  test.each(['projects', 'timeline'] as const)('a project without sessions says that it loads: %s', (viewMode) => {
    expect(createTestSidebar([])([], { viewMode, groupStatusByKey: status('a:root', 'loading') }).outline).toBe('[a] <loading> [b]')
  })

  test('projects stay in their places while nobody knows whether there are chats', () => {
    const build = createTestSidebar([])
    // Any group without sessions can play the chats, because addChats hides its label and looks up
    // its state under activity:chats instead of the group's own key.
    const chatGroup = build([]).sections[0]!.groups[0]!
    const show = (state: SidebarGroupStatus['state']) => build([], { chatGroup, groupStatusByKey: status('activity:chats', state) }).outline
    expect([show('loading'), show('ready'), show('load-failed')]).toEqual([
      '[chats] [a] [b]',
      '[chats] [a] [b]',
      '[chats] <load-failed> [a] [b]',
    ])
  })

  test("sessions that are each other's parents, or lost theirs, show once", () => {
    const odd = [session('p', { parentID: 'q' }), session('q', { parentID: 'p' }), session('orphan', { parentID: 'gone' })]
    expect(createTestSidebar([])(odd, { expandedParents: new Set(['project:active:p']) }).outline).toBe('[a] orphan p .q [b]')
  })

  test('attempts at the same thing are one row, wherever they work, until it is opened or one of them must be found', () => {
    const attempt = (id: string, directory: string) => {
      const multirun = {
        version: 1 as const,
        sessionID: id,
        group: { kind: 'id' as const, id: 'r' },
        groupSlug: 'fix',
        providerID: 'p',
        modelID: 'm',
        role: 'run' as const,
      }
      return session(id, { directory, metadata: { morvalen: { multirun } } })
    }
    const build = createTestSidebar()
    const all = [session('one'), attempt('x', '/trees/x'), session('two'), attempt('y', '/a')]
    // The run takes the place of its first attempt, `x`, between `one` and `two`, and leaves the
    // worktree (x) without sessions.
    expect(build(all).outline).toBe('[a] one (fix) two (x) [b]')
    expect(build(all, { idsInSight: new Set(['y']) }).outline).toBe('[a] one (fix) .y two (x) [b]')
    expect(build(all, { expandedParents: new Set(['a:root:run:r']) }).outline).toBe('[a] one (fix) .x .y two (x) [b]')
    expect(build(all, { viewMode: 'timeline' }).outline).toBe('[a] one (fix) two [b]')
    // The metadata is spread first so that the run survives beside the open work. [work] has no
    // limit but still gathers runs, and shows them though project a is collapsed.
    const inWork = all.map((one) => ({ ...one, metadata: { morvalen: { ...readMorvalenMetadata(one), work: { state: 'open' } } } }))
    expect(build(inWork, { collapsedProjects: new Set(['a']) }).outline).toBe('[work] one (fix) two [a] [b]')
    const foldersMap = { '/a': [folder('f', ['x', 'y'])] }
    expect(build([all[0]!, { ...all[1]!, directory: '/a' }, all[3]!], { foldersMap }).outline).toBe('[a] {f} .(fix) one (x) [b]')
    expect(build(all.slice(0, 3)).outline).toBe('[a] one two (x) .x [b]')
    // A message that still waits in the outbox counts as an attempt through the metadata of its
    // draft, so `x` alone makes a run again.
    const next = { draft: { metadata: readMorvalenMetadata(attempt('y', '/a')) } } as OutgoingMessage
    useOutbox.setState({ messages: [next] })
    expect(build(all.slice(1, 3)).outline).toBe('[a] (fix) two (x) [b]')
    // The store outlives the test, and the tests that follow would find the message in it.
    useOutbox.setState({ messages: [] })
  })

  test('archived sessions have a group without a limit', () => {
    const archived = numbered(7).map((one) => ({ ...one, time: { ...one.time, archived: 1 } }))
    expect(createTestSidebar([])(archived).outline).toBe('[a] (Archived) .s1 .s2 .s3 .s4 .s5 .s6 .s7 [b]')
  })

  // The worktrees come in as z, x, y. By use, `y` leads through its session, then z, seen at 1,
  // then x at 0. The user's order lacks z, which goes to the front, and names `gone`, which
  // matches nothing and is skipped.
  test.each([
    ['by name', {}, '(x) (y) .late (z)'],
    [
      'by use',
      { worktreeSortOrder: 'recent' as const, worktreeSeenAt: (path: string) => Number(path === '/trees/z') },
      '(y) .late (z) (x)',
    ],
    [
      'as the user left them, new ones first',
      { groupOrderByProject: new Map([['a', ['worktree:/trees/y', 'gone', 'worktree:/trees/x']]]) },
      '(z) (y) .late (x)',
    ],
  ])('worktrees %s', (_name, view, outline) => {
    const draw = createTestSidebar(['z', 'x', 'y'].map((name) => worktree(`/trees/${name}`, name)))
    expect(draw([session('late', { directory: '/trees/y/src' })], view).outline).toBe(`[a] ${outline} [b]`)
  })

  // The descendants of all trees share one array, and the chat with a child is there to shift it:
  // chat and sub take places 0 and 1, `one` takes 2, so its range must be [3, 5], not the [1, 3]
  // it had within its section.
  test('a range of the selection knows the descendants of each row', () => {
    const belowChat = session('sub', { parentID: 'chat', directory: '/chats/1' })
    const { selectionEntries, selectionDescendantIds } = createTestSidebar()([...sessions, belowChat]).model
    const { descendantRange } = selectionEntries.find(({ id }) => id === 'one')!
    expect(selectionDescendantIds.slice(...descendantRange!)).toEqual(['helper', 'other'])
  })
})

test('lists show five sessions, more when asked, and pinned chats beyond their limit', () => {
  const draw = createTestSidebar([])
  expect(draw(numbered(5)).outline).toBe('[a] s1 s2 s3 s4 s5 [b]')
  expect(draw(numbered(7)).outline).toBe('[a] s1 s2 s3 s4 s5 <more> [b]')
  // Asking for 15 raises the budget to 15. All seven show, which is more than the initial five, so
  // the control offers fewer.
  expect(draw(numbered(7), { visibleCountByContainer: new Map([['a:root', 15]]) }).outline).toBe('[a] s1 s2 s3 s4 s5 s6 s7 <fewer> [b]')
  // Chats begin with three. The pinned `s5` doesn't count, so s1 to s3 still fit and only s4 is
  // hidden.
  expect(draw(numbered(5, '/chats/1'), { pinnedSessionIds: pins('/chats/1', 's5') }).outline).toBe('[chats] s5 s1 s2 s3 <more> [a] [b]')
})

// Of eight items r2 to r4 are older runs and get places 6 to 8, while r1 and s1 to s4 take 1 to 5
// and fill the budget. Only the places differ, not the order of the rows, as the second outline
// shows.
test('older runs of a scheduled task come behind the other sessions', () => {
  const run = (id: string) => session(id, { metadata: { morvalen: { kind: 'scheduled', taskId: 't' } } })
  const sessions = [run('r1'), run('r2'), run('r3'), run('r4'), ...numbered(4)]
  const draw = createTestSidebar([])
  expect(draw(sessions).outline).toBe('[a] r1 s1 s2 s3 s4 <more> [b]')
  expect(draw(sessions, { visibleCountByContainer: new Map([['a:root', 15]]) }).outline).toBe('[a] r1 r2 r3 r4 s1 s2 s3 s4 <fewer> [b]')
})

// The number counts matches, not rows: children come along with a parent that matches, and a
// parent with a child that does. Project a is collapsed in each case, and the search opens it
// anyway.
test.each([
  ['words in any order', 'UPLOADS retry', '[a] one .helper .other', 1],
  ['words with other accents', 'Úploads', '[a] one .helper .other', 1],
  ['a child with its parent, and a session in progress only once', 'logs', '[work] ses_Bee [a] one .helper', 2],
  ['a folder by its name, with all that is in it', 'ideas', '[a] {ideas} .two', 1],
  ['a worktree and what works in it', 'trees/x', '[a] (x) .tree', 2],
  ['an id, whatever its case', 'SES_BEE', '[work] ses_Bee', 1],
  ['the roots of projects, but not the chats, by their name', 'project folder', '[a] [b]', 2],
  ['no folder by an id', 'ses_notes', '<search>', 0],
])('the search finds %s', (_name, query, outline, count) => {
  const view = { query, collapsedProjects: new Set(['a']), foldersMap: { '/a': [folder('ideas', ['two']), folder('ses_notes')] } }
  const found = createTestSidebar()(sessions, view)
  expect([found.outline, found.model.searchMatchCount]).toEqual([outline, count])
})

// A folder inside another stands beside it under its path, {f / g}, not one level deeper. Closing
// `f` hides `g` too, and their sessions don't fall back among the loose ones.
describe('folders', () => {
  test.each([
    ['hold their sessions', [folder('f', ['s2', 'gone']), folder('g', ['s3'], 'f')], [], '{f} .s2 {f / g} .s3 s1'],
    ['hide them and their folders', [folder('f', ['s2']), folder('g', ['s3'], 'f')], ['f'], '{f} s1'],
    [
      'show when their parent is gone or they lie in each other',
      [folder('f', [], 'g'), folder('g', [], 'f'), folder('h', [], 'gone')],
      [],
      '{h} {f} {f / g} s1 s2 s3',
    ],
  ])('%s', (_name, folders, collapsed, outline) => {
    const view = { foldersMap: { '/a': folders }, collapsedFolders: new Set(collapsed) }
    expect(createTestSidebar([])(numbered(3), view).outline).toBe(`[a] ${outline} [b]`)
  })

  // `f` answers for its own session, then for those of the folder inside, each followed by its
  // children. Only dropping depends on `complete`.
  test.each([true, false])('know all that is in them, and take sessions only when the worktrees are known: %s', (complete) => {
    const foldersMap = { '/a': [folder('f', ['two']), folder('g', ['one'], 'f')] }
    const folderAuthorityByOwner = new Map([['a', { complete, scopeKeys: ['/a'] }]])
    const { model } = createTestSidebar()(sessions, { foldersMap, folderAuthorityByOwner })
    const row = model.rows.find((candidate) => candidate.kind === 'folder-header')!
    expect([row.deleteSessions.map(({ id }) => id), row.dropEnabled]).toEqual([['two', 'one', 'helper', 'other'], complete])
  })
})

test.each(['projects', 'timeline'] as const)('a change leaves all other rows and projects the objects they were: %s', (viewMode) => {
  const draw = createTestSidebar()
  const before = draw(sessions, { viewMode })
  // The array is new, but its sessions are the same, and the one that gets a rank has no row. toBe
  // demands the very array of rows, not an equal one.
  expect(draw([...sessions], { viewMode, sessionOrderRanks: new Map([['stray', 5]]) }).model.rows).toBe(before.model.rows)

  const changes: Record<string, object> = { one: { metadata: {} }, two: { title: 'Renamed' } }
  const after = draw(
    sessions.map((one) => (changes[one.id] ? { ...one, ...changes[one.id] } : one)),
    { viewMode },
  )
  // Found by identity. The header of project a is new because it holds the section, which changed
  // with `two`. `one` became a new object as well, but says the same and keeps its row.
  const changed = after.model.rows.flatMap((row) => (before.model.rows.includes(row) ? [] : row.key.split(':').at(-1)))
  expect(changed).toEqual(['header', 'two'])
  expect(after.sections[1]).toBe(before.sections[1])
})

test('sessions come, go and move between projects, one at a time or many', () => {
  const draw = createTestSidebar([])
  const [first, second, third, fourth] = [session('1'), session('2', { directory: '/b' }), session('3'), session('4', { directory: '/b' })]
  const moved = { ...third, directory: '/b' }
  // The third step moves session 3 to /b; the fourth drops 2, adds 4 and turns the input around. 3
  // still stands before 4, so the rows don't follow the order of the input.
  const steps = [[second, third], [first, second, third], [first, second, moved], [fourth, moved, first], [fourth], []]
  expect(steps.map((step) => draw(step).outline)).toEqual([
    '[a] 3 [b] 2',
    '[a] 1 3 [b] 2',
    '[a] 1 [b] 2 3',
    '[a] 1 [b] 3 4',
    '[a] [b] 4',
    '[a] [b]',
  ])
})

test('only a single header that opens or closes is a change to animate', () => {
  const draw = createTestSidebar()
  const rowsWith = (...collapsed: string[]) => draw(sessions, { collapsedProjects: new Set(collapsed) }).model.rows
  // Rows 0 to 3 are the chats and the work, 4 is [a], and 5 to 8 are what it hides. The end is
  // exclusive.
  expect(findDisclosureChange(rowsWith(), rowsWith('a'))).toMatchObject({ opened: false, blockStart: 5, blockEnd: 9 })
  expect(findDisclosureChange(rowsWith('b'), rowsWith())).toMatchObject({ opened: true, blockStart: 10, blockEnd: 11 })
  expect(findDisclosureChange(rowsWith(), rowsWith('a', 'b'))).toBeNull()
})

// [a] one two (x) .tree [b] <loading>
test.each<[number, ListKey, string | null]>([
  [1, 'inward', 'toggle 1'],
  [2, 'inward', null],
  [0, 'inward', 'focus 1'],
  [0, 'outward', 'toggle 0'],
  [2, 'outward', 'focus 0'],
  [4, 'outward', 'focus 3'],
  [1, 'End', 'focus 5'],
  [5, 'ArrowDown', 'focus 5'],
  [3, 'PageUp', 'focus 0'],
])('in row %i the key %s', (index, key, expected) => {
  // These five sessions bring no chats and no work, so the rows are 0 to 6 as sketched above. The
  // notice in row 6 takes no focus: End, and ArrowDown from row 5, stop at [b].
  const { rows } = createTestSidebar()(sessions.slice(0, 5), { groupStatusByKey: status('b:root', 'loading') }).model
  const step = findListStep(rows, index, key)
  expect(step && `${step.type} ${step.index}`).toBe(expected)
})
