/*
 * Drives the git endpoints over their API paths and checks each answer against the files on the
 * disk and what git itself reports. Before each test a fresh room is served and `fill` gives it
 * the starting history, in which main is checked out and topic is two commits ahead. The tests
 * then act from two sides: `git` and `put` stand for a terminal or an agent, `post` and `get` for
 * the app. Many of them rest on one collision: topic changes the second line of a.txt, so a commit
 * on main that changes it too makes git stop.
 */
import { copyFileSync, existsSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { join, relative } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { GitStatus, WorktreeEntry } from '../../../src/contract/git'
import type {
  CommitDetails,
  ConflictDetails,
  GitOperation,
  GitStash,
  HistoryPage,
  Integration,
  IntegrationResult,
  MergeResult,
  RangeFiles,
} from '../../../src/contract/git-history'
import { pause } from '../../../src/lib/pause'
import type { TestRoom } from '../../files/test-room'
import { fillOnce, serveGitRoom } from '../test-repositories'
import { countOwnCommits } from '../worktrees/worktree-state'

/**
 * Replaced before each test. The helpers read it when they are called, and so do defaults such as
 * `folder = room.project`, so none of them may run while the file is still loading.
 */
let room: TestRoom

beforeEach(async () => {
  room = await serveGitRoom()
  // Has to follow the assignment, because the commands in `fill` reach the repository through
  // `room`.
  fill(room)
})
afterEach(() => room.close())

/**
 * First is on main and topic. Topic turns "two" into "TOPIC", and Other file adds b.txt. main has
 * no commit of its own yet, so a test that needs a real merge has to add one.
 */
const fill = fillOnce(() => {
  git('init', '--initial-branch=main')
  commit('First', { 'a.txt': 'one\ntwo\nthree\n' })
  git('switch', '--create=topic')
  commit('Topic', { 'a.txt': 'one\nTOPIC\nthree\n' })
  commit('Other file', { 'b.txt': 'b\n' })
  git('switch', 'main')
})

/**
 * The trimming also takes the leading space from the first line of a status: " M c.txt" arrives as
 * "M c.txt", while later lines keep theirs.
 */
const git = (...args: string[]) => room.git(room.project, ...args).trim()
const text = (path: string, folder = room.project) => readFileSync(join(folder, path), 'utf8')
/**
 * Paths are put under `folder`, which counts from the disk of the room: "a.txt" becomes
 * "project/a.txt". A path may begin with ".git/" to plant a lock or a setting.
 */
const put = (files: Record<string, string>, folder = 'project') => {
  room.put(Object.fromEntries(Object.entries(files).map(([path, content]) => [`${folder}/${path}`, content])))
}
/**
 * Stages all that lies in the project, so files left over from earlier steps of a test go into the
 * commit too. It lands on whatever is checked out at that moment.
 */
function commit(message: string, files: Record<string, string>): string {
  put(files)
  git('add', '.')
  git('commit', `--message=${message}`)
  return git('rev-parse', 'HEAD')
}
/**
 * Gives back status and body, and does not throw on a refusal, so tests can look at the 409 and
 * its `code`. The type of the answer is only claimed, not checked.
 */
const post = async <Answer>(path: string, body: object) => {
  return room.call<Answer & { error?: string; code?: string }>('POST', `/api/git/${path}`, { directory: room.project }, body)
}
/**
 * Leaves out the status, so a refusal shows only as a body that does not match. `directory` lets a
 * test ask from another worktree.
 */
const get = async <Answer>(path: string, query: Record<string, string> = {}, directory = room.project) => {
  return (await room.call<Answer>('GET', `/api/git/${path}`, { directory, ...query })).body
}

test('pages of the history join into what git lists, and a change between two of them is noticed', async () => {
  // main could simply be moved forward to topic. Forcing a merge commit makes it four commits,
  // which fill two pages of two.
  git('merge', '--no-ff', '--no-edit', 'topic')
  // Puts a second name on the commit that topic points to, so that one commit has to list a tag
  // and a branch.
  git('tag', 'v1', 'topic')
  const first = await get<HistoryPage>('history', { all: 'true', count: '2' })
  const second = await get<HistoryPage>('history', { all: 'true', skip: '2', count: '2', version: first.version })
  expect([...first.commits, ...second.commits].map(({ hash }) => hash)).toEqual(git('rev-list', '--date-order', '--all').split('\n'))
  expect(first).toMatchObject({ total: 4, commits: [{ refs: [{ name: 'main', kind: 'head' }] }, { subject: 'Other file' }] })
  expect(first.commits[1]!.refs).toEqual([
    { name: 'v1', kind: 'tag' },
    { name: 'topic', kind: 'branch' },
  ])
  // A tag adds no commit, yet it changes what the pages show. The next page therefore comes back
  // empty with another version, instead of being joined to a list it no longer fits.
  git('tag', 'v2')
  const late = await get<HistoryPage>('history', { all: 'true', skip: '2', version: first.version })
  expect([late.commits, late.version === first.version]).toEqual([[], false])
})

// On a Mac that is also "head", a usual name for a folder.
test('a file called HEAD hides neither the history nor the commits that would go with a branch', async () => {
  git('switch', 'topic')
  // With such a file in the folder, git cannot tell whether HEAD means a commit or a path unless
  // the command separates the two with "--".
  const hash = commit('Name', { HEAD: 'one\n' })
  expect((await get<HistoryPage>('history')).commits[0]).toMatchObject({ hash, subject: 'Name' })
  // Topic, Other file and Name. First does not count, since main has it as well.
  expect(await countOwnCommits(room.project)).toBe(3)
})

test('messages are read as they were written, whatever letters the user’s terminal has', async () => {
  // Git writes its log in the encoding set for commits unless told otherwise, so with this setting
  // "ü" would arrive as a single Latin-1 byte, which is not valid UTF-8.
  room.put({ 'user-settings': '[i18n]\n  commitEncoding = ISO-8859-1\n[user]\n  name = Ünal\n  email = u@example.org\n' })
  vi.stubEnv('GIT_CONFIG_GLOBAL', join(room.disk, 'user-settings'))
  put({ 'a.txt': 'changed\n' })
  await post('commit', { message: 'Grün', files: ['a.txt'], stage: true })
  const [newest] = (await get<HistoryPage>('history')).commits
  // Taken back before the expectations, so that a failing one does not leave the setting to later
  // tests, and so that the last `git` call reads the message without it.
  vi.unstubAllEnvs()
  expect(newest).toMatchObject({ subject: 'Grün', author: 'Ünal' })
  expect(git('log', '-1', '--format=%s')).toBe('Grün')
})

test('a commit from a year that no calendar has gets the last date that there is', async () => {
  const person = 'Test <test@example.org> 99999999999999 +0000'
  // The object is written by hand, with the tree of HEAD and no parent. It lies in .git so that it
  // does not show up as a new file.
  put({ '.git/late': `tree ${git('rev-parse', 'HEAD^{tree}')}\nauthor ${person}\ncommitter ${person}\n\nLate\n` })
  // The inner call stores the object and returns its hash, and main is then set to it.
  // `--literally` keeps git from checking the content.
  git('reset', '--hard', git('hash-object', '-t', 'commit', '-w', '--literally', '.git/late'))
  const [latest] = (await get<HistoryPage>('history')).commits
  // A JavaScript date ends at 8.64e15 milliseconds. The seconds above make about 1e17, for which
  // `getTime` gives NaN, so the number comes back unchanged only if it was brought into the range.
  expect(new Date(latest!.time).getTime()).toBe(latest!.time)
})

test('a branch is compared with the point where it left another one, with what is not committed yet', async () => {
  // Moves main past the point where topic left it. Compared with the tip of main, a.txt would
  // count two added lines; compared with that point it is one added and one removed.
  commit('Meanwhile', { 'a.txt': 'one\ntwo\n' })
  git('switch', '--create=next', 'topic')
  // Git noted "Created from topic" for this branch. For topic it noted only HEAD, so there
  // `readBranchBase` takes the answer from the checkout that moved from main to topic.
  expect(await get('branch-base', { branch: 'next' })).toEqual({ base: 'topic' })
  expect(await get('branch-base', { branch: 'topic' })).toEqual({ base: 'main' })
  expect(await get('branch-base', { branch: 'unknown' })).toEqual({ base: null })
  git('switch', 'main')
  // The oldest note of main is its first commit, which names no origin.
  expect(await get('branch-base', { branch: 'main' })).toEqual({ base: null })
  git('switch', 'next')
  // One file ends up staged and the other untracked. The diff against the start knows only the
  // staged one, and `readRangeFiles` appends the other after it, which gives the order expected
  // below.
  put({ 'b.txt': 'b\nb\n', 'new.txt': 'new\n' })
  git('add', 'b.txt')
  const { start, files } = await get<RangeFiles>('range-files', { base: 'refs/heads/main' })
  expect(start).toBe(git('merge-base', 'main', 'topic'))
  expect(files.map(({ path, change, insertions, deletions }) => [path, change, insertions, deletions])).toEqual([
    ['a.txt', 'M', 1, 1],
    ['b.txt', 'A', 2, 0],
    ['new.txt', 'A', 1, 0],
  ])
  // Each path has to open with the same start, also new.txt, which git does not track.
  for (const { path } of files) expect((await get<{ diff: string }>('diff', { since: start, path })).diff).toMatch(/^@@/m)
  // The latest point counts of all that is known of the base, which may be here only, or only on the remote.
  const base = 'refs/remotes/origin/topic refs/heads/main refs/heads/topic'
  // The first name does not exist here and is passed over. Of the other two, topic shares the
  // later commit with next: its own tip.
  expect((await get<RangeFiles>('range-files', { base })).start).toBe(git('rev-parse', 'topic'))
})

test('a branch is merged, not the tag of the same name', async () => {
  // Git looks among tags before branches. A plain "topic" would mean this tag, which main already
  // contains, and b.txt would never arrive.
  git('tag', 'topic', 'main')
  await post('merge', { branch: 'topic' })
  expect(text('b.txt')).toBe('b\n')
})

test.each(['merge', 'rebase'])('a %s waits for the index also where git itself puts changes away for it', async (operation) => {
  git('config', `${operation}.autoStash`, 'true')
  // Gives main a commit of its own, so that the merge has two sides and the rebase has something
  // to replay.
  commit('Mine', { 'c.txt': 'c\n' })
  put({ 'c.txt': 'edited\n', '.git/index.lock': '' })
  // Not awaited, since the request has to be under way while the lock is there. Both keys are sent
  // because a merge names its `branch` and a rebase its `onto`.
  const answer = post<MergeResult>(operation, { branch: 'topic', onto: 'topic' })
  await pause(600)
  rmSync(join(room.project, '.git/index.lock'))
  expect((await answer).body).toEqual({ conflict: false, conflictFiles: [] })
  // The unsaved edit has to be back in the file as well, not left in the stash that git made for
  // it.
  expect([text('b.txt'), text('c.txt')]).toEqual(['b\n', 'edited\n'])
})

test('a merge that finds the index locked is not taken for begun', async () => {
  commit('Mine', { 'c.txt': 'c\n' })
  put({ '.git/index.lock': '' })
  // Here the lock stays until the server gives up waiting, unlike in the test before.
  expect((await post('merge', { branch: 'topic' })).body.code).toBe('locked')
  // Finishing it would have undone what the other branch has done.
  expect((await get<GitStatus>('status')).attentionReason).toBeUndefined()
  rmSync(join(room.project, '.git/index.lock'))
  // The same call goes through once the lock is gone, which shows that the refusal left nothing
  // half done.
  expect((await post<MergeResult>('merge', { branch: 'topic' })).body.conflict).toBe(false)
  expect([text('a.txt'), text('b.txt')]).toEqual(['one\nTOPIC\nthree\n', 'b\n'])
})

test('a commit tells its files, also of a rename, the first commit and a merge', async () => {
  git('mv', 'a.txt', 'new name.txt')
  // The zero byte makes git treat the file as binary, so it has no line counts and is reported
  // with zeros and `isBinary`.
  const hash = commit('Move\n\nBecause.', { picture: '\0' })
  const { message, files } = await get<CommitDetails>('commit', { hash })
  expect(message).toBe('Move\n\nBecause.')
  expect(files).toEqual([
    { path: 'new name.txt', from: 'a.txt', change: 'R', insertions: 0, deletions: 0, isBinary: false },
    { path: 'picture', change: 'A', insertions: 0, deletions: 0, isBinary: true },
  ])
  // The first commit has no parent to be compared with, so all three lines of a.txt count as
  // added.
  expect((await get<CommitDetails>('commit', { hash: git('rev-list', '--max-parents=0', 'HEAD') })).files).toMatchObject([
    { path: 'a.txt', insertions: 3 },
  ])
  git('merge', '--no-edit', 'topic')
  // A merge is told by what it brought to the branch it was made on. The change topic made to
  // a.txt follows the rename and appears under the new name.
  expect((await get<CommitDetails>('commit', { hash: 'HEAD' })).files.map(({ path }) => path)).toEqual(['b.txt', 'new name.txt'])
  expect((await get<{ diff: string }>('commit-diff', { hash: 'HEAD', path: 'b.txt' })).diff).toContain('+b')
})

test('where a shallow clone ends, nobody pretends to know what a commit changed, and reverting it removes no files', async () => {
  const hash = commit('Second', { 'a.txt': 'changed\n' })
  // Git treats the commits listed in this file as having no parents. Second then looks as if it
  // had added the whole tree, and undoing it would delete a.txt.
  put({ '.git/shallow': `${hash}\n` })
  expect(await get<CommitDetails>('commit', { hash })).toMatchObject({ isEndOfClone: true })
  expect(await post('revert-commit', { hash })).toMatchObject({ status: 409, body: { error: expect.stringContaining('older commits') } })
  expect(text('a.txt')).toBe('changed\n')
})

/**
 * What git calls the operation, the path that begins it, and the body to send. The bodies are
 * functions because the hashes exist only once a test has filled its repository, and HEAD~1
 * depends on what was committed since. topic~1 is the commit that collides with Mine.
 */
const conflicts: [GitOperation, string, () => object][] = [
  ['merge', 'merge', () => ({ branch: 'topic' })],
  ['rebase', 'rebase', () => ({ onto: 'topic' })],
  ['cherry-pick', 'cherry-pick', () => ({ hash: git('rev-parse', 'topic~1') })],
  ['revert', 'revert-commit', () => ({ hash: git('rev-parse', 'HEAD~1') })],
]

test.each(conflicts)(
  'a %s that stops on a conflict is told, aborted without a trace or a loss, and finished once resolved',
  async (operation, path, bodyOf) => {
    commit('Mine', { 'a.txt': 'one\nMINE\nthree\n' })
    // Reverting Mine collides only if a later commit has changed the same line again. For the
    // others, spreading `false` adds nothing.
    commit('Later', { 'later.txt': 'later\n', ...(operation === 'revert' && { 'a.txt': 'one\nAGAIN\nthree\n' }) })
    const before = git('rev-parse', 'HEAD')
    put({ 'a.txt': 'unsaved' })
    expect((await post(path, bodyOf())).body.code).toBe('uncommitted-changes')
    git('checkout', '--', '.')

    const begin = () => post<MergeResult>(path, bodyOf())
    // An empty name keeps git from committing. That has to be noticed before anything begins, so
    // the status must not speak of an operation afterwards.
    git('config', 'user.name', '')
    expect((await begin()).body.code).toBe('no-identity')
    expect((await get<GitStatus>('status')).attentionReason).toBeUndefined()
    git('config', '--unset', 'user.name')
    expect((await begin()).body).toEqual({ conflict: true, conflictFiles: ['a.txt'] })
    expect((await begin()).body.code).toBe('operation-in-progress')
    expect((await get<GitStatus>('status')).attentionReason).toBe(operation)
    const details = await get<ConflictDetails>('conflict-details')
    expect(details).toMatchObject({ operation, unmergedFiles: ['a.txt'], headInfo: expect.stringMatching(/^[0-9a-f]+ \w/) })
    expect(details.diff).toContain('<<<<<<<')
    // Nothing is resolved yet, so going on names the same file again instead of committing the
    // conflict markers.
    expect((await post<MergeResult>('operation/continue', { operation })).body.conflictFiles).toEqual(['a.txt'])
    // Work that has nothing to do with the conflict. After the abort it must still be there,
    // though no longer staged: "?? new.txt".
    put({ 'new.txt': 'written meanwhile\n' })
    git('add', 'new.txt')
    // A rebase has not come to this one yet.
    git('checkout', before, '--', 'later.txt')
    expect((await post('operation/abort', { operation })).status).toBe(200)
    expect([git('rev-parse', 'HEAD'), git('status', '--porcelain')]).toEqual([before, '?? new.txt'])
    // Nothing is left to abort, and a second call must not reset the branch once more.
    expect((await post('operation/abort', { operation })).body.code).toBe('changed')
    // Otherwise the status after the second round could not be free of changes.
    rmSync(join(room.project, 'new.txt'))

    await begin()
    put({ 'a.txt': 'one\nBOTH\nthree\n' })
    git('add', 'a.txt')
    expect((await post<MergeResult>('operation/continue', { operation })).body).toEqual({ conflict: false, conflictFiles: [] })
    expect(await get<GitStatus>('status')).toMatchObject({ isClean: true, current: 'main' })
    expect(text('a.txt')).toContain('BOTH')
    // Git lists the conflicting files in the prepared message as lines that begin with "#". They
    // must not end up in the commit.
    expect(git('log', '-1', '--format=%B')).not.toContain('#')
    // Somebody has switched in a terminal since the user looked.
    expect((await post(path, { ...bodyOf(), current: 'topic' })).body.code).toBe('changed')
  },
)

// All four operations, and the rebase a second time with the other backend of git, which keeps its
// state in a different folder.
test.each([...conflicts.map((conflict) => [...conflict, 'merge'] as const), [...conflicts[1]!, 'apply'] as const])(
  'an aborted %s takes back what was resolved, and nothing that an agent has done in other files',
  async (operation, path, bodyOf, backend) => {
    git('config', 'rebase.backend', backend)
    commit('Others', { 'c.txt': 'c\n', 'd.txt': 'd\n' })
    // Puts c.txt and d.txt on both branches, so that the operation itself touches neither and any
    // difference there is the agent's. The command leaves topic checked out, hence the switch
    // back.
    git('rebase', 'main', 'topic')
    git('switch', 'main')
    commit('Mine', { 'a.txt': 'one\nMINE\nthree\n' })
    if (operation === 'revert') commit('Mine again', { 'a.txt': 'one\nAGAIN\nthree\n' })
    const before = git('rev-parse', 'HEAD')
    // As for a picture, git leaves one side there.
    put({ '.git/info/attributes': 'a.txt -merge\n' })
    expect((await post(path, bodyOf())).body).toMatchObject({ conflict: true })
    put({ 'a.txt': 'resolved\n', 'c.txt': 'agent\n' })
    git('add', 'a.txt', 'c.txt')
    // a.txt now differs from its staged version too, and both have to go. c.txt is staged and
    // d.txt is not, so the abort meets both kinds of foreign work.
    put({ 'a.txt': 'resolved anew\n', 'd.txt': 'agent\n' })
    expect((await post('operation/abort', { operation })).status).toBe(200)
    // Both files keep their content, but c.txt is no longer staged. Its line lacks the leading
    // space only because `git` trims.
    expect([git('rev-parse', 'HEAD'), git('status', '--porcelain')]).toEqual([before, 'M c.txt\n M d.txt'])
    expect([text('c.txt'), text('d.txt'), git('branch', '--show-current')]).toEqual(['agent\n', 'agent\n', 'main'])
    expect((await get<GitStatus>('status')).attentionReason).toBeUndefined()
  },
)

test.each([
  ['checking out the other branch', () => git('checkout', '--force', 'topic')],
  ['going back to its own', () => git('checkout', '--force', 'main')],
  ['checking out an older commit', () => git('checkout', '--force', '--detach', 'main~1')],
])('a rebase that was given up by %s takes none of the work there with it when it is aborted', async (_, giveUp) => {
  commit('Mine', { 'a.txt': 'one\nMINE\nthree\n' })
  // Stops on the conflict, with HEAD detached on top of topic. The forced checkouts then leave
  // that place, while git's notes about the rebase remain.
  await post('rebase', { onto: 'topic' })
  giveUp()
  commit('Agent', { 'c.txt': 'agent\n' })
  // Lists the commit of each branch and tag, so an equal list afterwards proves that none of them
  // was moved.
  const before = git('for-each-ref')
  expect((await post('operation/continue', { operation: 'rebase' })).status).toBe(409)
  put({ 'new.txt': 'agent\n' })
  git('add', 'new.txt')
  expect((await post('operation/abort', { operation: 'rebase' })).status).toBe(200)
  // The file staged after the rebase was given up is still staged, so the abort has only ended the
  // rebase and gone back to main.
  expect([git('for-each-ref'), git('branch', '--show-current'), git('status', '--porcelain')]).toEqual([before, 'main', 'A  new.txt'])
  expect((await get<GitStatus>('status')).attentionReason).toBeUndefined()
})

test('a branch that was made in the middle of a rebase stays where it is when that is aborted', async () => {
  commit('Mine', { 'a.txt': 'one\nMINE\nthree\n' })
  await post('rebase', { onto: 'topic' })
  // HEAD now belongs to helper instead of being detached, so a plain reset to the old commit would
  // move helper along.
  git('checkout', '-b', 'helper')
  const before = git('for-each-ref')
  expect((await post('operation/abort', { operation: 'rebase' })).status).toBe(200)
  expect([git('for-each-ref'), git('branch', '--show-current'), git('status', '--porcelain')]).toEqual([before, 'main', ''])
})

test.each(conflicts.slice(0, 2))('a %s that cannot be aborted without a loss says what to do', async (operation, path, bodyOf) => {
  commit('Mine', { 'a.txt': 'one\nMINE\nthree\n' })
  await post(path, bodyOf())
  // topic brought b.txt and main has none, so going back would have to delete the file together
  // with what the agent wrote.
  put({ 'b.txt': 'agent\n' })
  const abort = () => post('operation/abort', { operation })
  expect(await abort()).toMatchObject({ status: 409, body: { error: expect.stringContaining('changed meanwhile') } })
  expect(text('b.txt')).toBe('agent\n')
  // Takes the edit back to what is staged. With nothing left to lose, the same abort goes through.
  git('checkout', '--', 'b.txt')
  expect((await abort()).status).toBe(200)
})

test('a rebase is not aborted over a new file that somebody has written, though the branch has one of that name', async () => {
  commit('Mine', { 'a.txt': 'one\nMINE\nthree\n' })
  commit('Later', { 'later.txt': 'later\n' })
  await post('rebase', { onto: 'topic' })
  // The rebase stopped at Mine, so Later is not replayed yet and its file is absent. The abort
  // would have to write main's version over this one.
  put({ 'later.txt': 'agent\n' })
  git('add', 'later.txt')
  expect((await post('operation/abort', { operation: 'rebase' })).status).not.toBe(200)
  expect(text('later.txt')).toBe('agent\n')
})

test.each([
  ['merge', 'new.txt', 'is stopped'],
  ['merge', 'b.txt', 'is refused'],
  ['revert', 'new.txt', 'is refused'],
  ['revert', 'a.txt', 'is refused'],
])('a %s that waits while an agent stages %s leaves that alone when it %s', async (operation, file, end) => {
  const hash = commit('Mine', { 'a.txt': 'one\nMINE\nthree\n', 'c.txt': 'c\n' })
  // The index is swapped by hand to hold git at the moment when an agent's `git add` has written
  // its new index to the lock file but not yet put it in place.
  const [index, lock, former] = [join(room.project, '.git/index'), join(room.project, '.git/index.lock'), join(room.disk, 'former')]
  copyFileSync(index, former)
  put({ [file]: 'agent\n' })
  git('add', file)
  // The order counts: the staged index has to be moved away before the former one takes its name,
  // or it would be overwritten.
  renameSync(index, lock)
  renameSync(former, index)
  const answer = operation === 'merge' ? post('merge', { branch: 'topic' }) : post('revert-commit', { hash })
  await pause(800)
  // This is how git ends its own write. From here on the waiting request meets an index that
  // already holds the agent's file.
  renameSync(lock, index)
  // new.txt is not in the way of the merge, which could go on by now. Only the stop ends it, while
  // the other rows are refused by themselves.
  if (end === 'is stopped') await post('stop', {})
  expect((await answer).status).toBe(409)
  const { attentionReason } = await get<GitStatus>('status')
  expect([attentionReason, text(file), git('diff', '--cached', '--name-only')]).toEqual([undefined, 'agent\n', file])
})

test('a rebase tells of changes that are not staged, and takes them along once they are', async () => {
  commit('Mine', { 'a.txt': 'one\nMINE\nthree\n' })
  await post('rebase', { onto: 'topic' })
  // In a rebase "theirs" is the commit being replayed, so this takes the line of Mine. In a
  // cherry-pick onto main the same word would mean the other branch.
  git('checkout', '--theirs', 'a.txt')
  git('add', 'a.txt')
  put({ 'b.txt': 'mended\n' })
  const goOn = () => post<MergeResult>('operation/continue', { operation: 'rebase' })
  expect(await goOn()).toMatchObject({ status: 409, body: { error: expect.stringContaining('not staged') } })
  git('add', 'b.txt')
  expect((await goOn()).body.conflict).toBe(false)
  // The file mended during the stop becomes part of the commit that was being replayed.
  expect(git('show', '--name-only', '--format=%s')).toBe('Mine\n\na.txt\nb.txt')
})

test('a conflict that is resolved as it was leaves nothing to commit, and the operation still ends', async () => {
  commit('Mine', { 'a.txt': 'one\nMINE\nthree\n' })
  await post('cherry-pick', { hash: git('rev-parse', 'topic~1') })
  // Keeps the line as main has it, so the picked commit has become empty, which git does not
  // commit by itself.
  git('checkout', '--ours', 'a.txt')
  git('add', 'a.txt')
  expect((await post<MergeResult>('operation/continue', { operation: 'cherry-pick' })).body.conflict).toBe(false)
  expect((await get<GitStatus>('status')).attentionReason).toBeUndefined()
  // Joins the histories without taking any content. topic is then part of main, and merging it
  // again has nothing to do.
  git('merge', '--strategy=ours', '--no-edit', 'topic')
  expect((await post<MergeResult>('merge', { branch: 'topic' })).body.isUnchanged).toBe(true)
})

test('a revert that changes nothing ends, too, whatever else has changed there', async () => {
  commit('Mine', { 'a.txt': 'one\nMINE\nthree\n', 'b.txt': 'one\n' })
  commit('Mine again', { 'a.txt': 'one\nAGAIN\nthree\n' })
  const [mine, again] = [git('rev-parse', 'HEAD~1'), git('rev-parse', 'HEAD')]
  // One round with a file that git doesn't know and one with a change to a tracked file. Neither
  // may be taken for a part of the revert.
  for (const [name, content] of Object.entries({ 'new.txt': 'new\n', 'b.txt': 'two\n' })) {
    expect((await post<MergeResult>('revert-commit', { hash: mine })).body.conflict).toBe(true)
    // Puts back all that the revert touched, also b.txt, which Mine had added and the revert
    // removes. Nothing is then left to commit.
    git('checkout', 'HEAD', '--', '.')
    put({ [name]: content })
    expect((await post<MergeResult>('operation/continue', { operation: 'revert' })).body.conflict).toBe(false)
    expect((await get<GitStatus>('status')).attentionReason).toBeUndefined()
  }
  expect([text('new.txt'), text('b.txt')]).toEqual(['new\n', 'two\n'])
  await post('revert-commit', { hash: again })
  // The first revert brought the line back to MINE, so the second finds it already undone.
  expect((await post<MergeResult>('revert-commit', { hash: again })).body.isUnchanged).toBe(true)
})

test('a stash is known by its commit, whatever number it has by now, and comes back as it was staged', async () => {
  put({ 'a.txt': 'staged\n', 'new.txt': 'new\n' })
  git('add', 'a.txt')
  const first = (await post<{ commit: string }>('stashes', { message: 'Half done' })).body.commit
  // With nothing left to put away there is no stash, and the answer is null rather than the commit
  // of the former one.
  expect((await post<{ commit: string | null }>('stashes', {})).body.commit).toBeNull()
  put({ 'a.txt': 'later\n' })
  const second = (await post<{ commit: string }>('stashes', {})).body.commit
  // The newest comes first, so the first stash is number 1 by now. It counts two files because the
  // untracked new.txt went with it.
  expect((await get<{ stashes: GitStash[] }>('stashes')).stashes).toMatchObject([
    { commit: second, message: '', branch: 'main', fileCount: 1 },
    { commit: first, message: 'Half done', branch: 'main', fileCount: 2 },
  ])
  expect((await post('stashes/pop', { commit: first })).status).toBe(200)
  expect(git('status', '--porcelain')).toBe('M  a.txt\n?? new.txt')
  expect((await post('stashes/drop', { commit: first })).body.code).toBe('gone')
  // The line of the second stash was changed from the same starting point, so it now collides with
  // this commit. The failed pop must leave the stash in the list.
  git('commit', '--all', '--message=Meanwhile')
  expect((await post('stashes/pop', { commit: second })).status).toBe(409)
  expect(git('stash', 'list').split('\n')).toHaveLength(1)
  git('reset', '--hard')
  put({ 'a.txt': 'not committed\n' })
  // Here the file has unsaved changes instead, and the answer names it in `names`.
  expect((await post('stashes/pop', { commit: second })).body).toMatchObject({ code: 'stash-over-changes', names: '"a.txt"' })
})

test('a stash that was staged comes back beside other staged files, which stay so', async () => {
  put({ 'a.txt': 'mine\n' })
  git('add', '.')
  const { commit } = (await post<{ commit: string }>('stashes', {})).body
  put({ 'other.txt': 'other\n' })
  git('add', '.')
  expect((await post('stashes/pop', { commit })).status).toBe(200)
  // a.txt was staged when it was put away but returns unstaged, because the index already holds
  // other.txt.
  expect([text('a.txt'), git('diff', '--cached', '--name-only')]).toEqual(['mine\n', 'other.txt'])
})

test('changes in the way of a merge come back after it, or when its conflicts are over', async () => {
  put({ 'b.txt': 'mine\n', 'new.txt': 'new\n' })
  const isWaiting = async () => Boolean((await get<GitStatus>('status')).waitingStash)
  // Picks the change to a.txt, which has nothing to do with the two new files. `stash` is the
  // message under which they wait.
  const clean = await post<MergeResult>('cherry-pick', { hash: git('rev-parse', 'topic~'), stash: 'Before' })
  expect([clean.body.conflict, await isWaiting(), git('status', '--porcelain')]).toEqual([false, false, '?? b.txt\n?? new.txt'])

  git('reset', '--hard', 'HEAD~')
  // The reset has left b.txt and new.txt where they were, and `commit` takes them in. The merge
  // with topic therefore collides in b.txt as well as in a.txt.
  commit('Mine', { 'a.txt': 'one\nMINE\nthree\n' })
  const begin = async () => {
    put({ 'a.txt': 'one\nMINE\nthree\nfour\n' })
    expect((await post<MergeResult>('merge', { branch: 'topic', stash: 'Before' })).body.conflict).toBe(true)
    expect(await isWaiting()).toBe(true)
  }
  await begin()
  expect((await post('operation/abort', { operation: 'merge' })).status).toBe(200)
  expect([await isWaiting(), text('a.txt')]).toEqual([false, 'one\nMINE\nthree\nfour\n'])
  await begin()
  // Resolves all files for main at once. The commit below then ends the merge through the ordinary
  // commit path, which must bring the stash back just as the abort did.
  git('checkout', '--ours', '.')
  git('add', '.')
  expect((await post('commit', { message: 'Merge', files: [], stage: false })).status).toBe(200)
  expect([await isWaiting(), text('a.txt'), git('stash', 'list')]).toEqual([false, 'one\nMINE\nthree\nfour\n', ''])
})

test('a file that keeps changes in their stash is named for as long as they wait', async () => {
  git('checkout', '--quiet', '-b', 'adds')
  commit('Adds', { 'new.txt': 'theirs\n' })
  git('checkout', '--quiet', 'main')
  put({ 'new.txt': 'mine\n' })
  // The merge itself succeeds, but it has put a new.txt where the stashed one belongs.
  const { body } = await post<MergeResult>('merge', { branch: 'adds', stash: 'Before' })
  const { waitingStash, stashHindrance } = await get<GitStatus>('status')
  expect([body.restoreFailure, stashHindrance]).toEqual([expect.stringContaining('"new.txt"'), body.restoreFailure])
  // Makes room under the old name, so the same stash can come back, and the hindrance goes from
  // the status with it.
  git('mv', 'new.txt', 'theirs.txt')
  expect((await post('stashes/pop', { commit: waitingStash })).status).toBe(200)
  expect([text('new.txt'), (await get<GitStatus>('status')).stashHindrance]).toEqual(['mine\n', undefined])
})

test('commits move to another branch all together, on top of what came there while a conflict waited', async () => {
  commit('Mine', { 'a.txt': 'one\nMINE\nthree\n' })
  const branches = { sourceBranch: 'topic', targetBranch: 'main' }
  const plan = () => get<Integration>('integration', branches)
  const { commits, targetDirectory } = await plan()
  expect(commits.map(({ subject }) => subject)).toEqual(['Topic', 'Other file'])
  expect(targetDirectory).toBe(room.project)
  const hashes = commits.map(({ hash }) => hash)
  // The caller has to name the commits that it saw in the plan. Leaving one out is taken as a sign
  // that the list has changed since.
  expect((await post('integration', { ...branches, commits: hashes.slice(1) })).body.code).toBe('changed')
  // The same call again, once git knows a name.
  git('config', 'user.name', '')
  expect((await post('integration', { ...branches, commits: hashes })).body.code).toBe('no-identity')
  git('config', '--unset', 'user.name')
  put({ 'a.txt': 'unsaved' })
  const refused = await post('integration', { ...branches, commits: hashes })
  expect([refused.status, refused.body.error]).toEqual([409, expect.stringMatching(/"main" is checked out in .*project, .*"a.txt"/)])
  // Whoever moves them works in another checkout, and commits or stashes just these files.
  expect(refused.body).toMatchObject({ code: 'stash-over-changes', names: `"a.txt" (${room.project})` })
  expect((await plan()).waiting).toBeUndefined()
  git('checkout', '--', '.')

  const { waiting } = (await post<IntegrationResult>('integration', { ...branches, commits: hashes })).body
  // Two remain, because the commit that stopped counts along with the one after it.
  expect(waiting).toMatchObject({ unmergedFiles: ['a.txt'], currentCommit: hashes[0], remainingCount: 2 })
  expect((await plan()).waiting).toEqual(waiting)
  // The folder in which the commits wait is a checkout too, but it is not listed among the
  // worktrees.
  expect((await get<{ worktrees: WorktreeEntry[] }>('worktrees')).worktrees).toHaveLength(1)
  expect(text('a.txt')).toContain('MINE')

  // Lands on main while the commits wait, so they have to be placed on top of it at the end
  // instead of on the main they started from.
  commit('Meanwhile', { 'c.txt': 'c\n' })
  const place = waiting!.directory
  writeFileSync(join(place, 'a.txt'), 'one\nBOTH\nthree\n')
  room.git(place, 'add', 'a.txt')
  expect((await post<IntegrationResult>('integration/continue', { directory: place })).body).toEqual({ moved: 2 })
  expect(git('log', '--format=%s', '-4').split('\n')).toEqual(['Other file', 'Topic', 'Meanwhile', 'Mine'])
  expect([text('a.txt'), text('b.txt'), git('status', '--porcelain')]).toEqual(['one\nBOTH\nthree\n', 'b\n', ''])
  expect(existsSync(place)).toBe(false)
})

test('what a settled conflict has brought to a branch is offered again only once that has lost it', async () => {
  commit('Mine', { 'a.txt': 'one\nMINE\nthree\n' })
  // The dot matters: what was settled is noted in git's config under the name of the branch, where
  // dots also separate the parts of a key.
  git('branch', '--move', 'topic', 'docs/v1.2')
  let sourceBranch = 'docs/v1.2'
  const list = async () => (await get<Integration>('integration', { sourceBranch, targetBranch: 'main' })).commits
  const listSubjects = async () => (await list()).map(({ subject }) => subject)
  const begin = async () => {
    const commits = (await list()).map(({ hash }) => hash)
    return (await post<IntegrationResult>('integration', { sourceBranch, targetBranch: 'main', commits })).body.waiting!.directory
  }
  const goOn = async (directory: string) => (await post<IntegrationResult>('integration/continue', { directory })).body

  const first = await begin()
  // Skipping drops Topic without settling it. Only Other file moves, and Topic is still offered.
  room.git(first, 'cherry-pick', '--skip')
  expect(await goOn(first)).toEqual({ moved: 1 })
  expect(await listSubjects()).toEqual(['Topic'])

  const second = await begin()
  put({ 'a.txt': 'one\nBOTH\nthree\n' }, relative(room.disk, second))
  room.git(second, 'add', 'a.txt')
  expect(await goOn(second)).toEqual({ moved: 1 })
  // The copy on main says BOTH and differs from Topic, so comparing changes alone would not find
  // it there.
  expect(await listSubjects()).toEqual([])
  // Git renames the config section of a branch with it, so what was settled has to be known under
  // the new name as well.
  git('branch', '--move', sourceBranch, 'topic')
  sourceBranch = 'topic'
  git('switch', '--quiet', 'topic')
  commit('Next', { 'd.txt': 'd\n' })
  git('switch', '--quiet', 'main')
  expect(await listSubjects()).toEqual(['Next'])

  const settled = git('rev-parse', 'HEAD')
  // Takes the settled copy from main, and Topic has to be offered again. Other file stays out of
  // the list, since its copy lies below.
  git('reset', '--quiet', '--hard', 'HEAD~1')
  expect(await listSubjects()).toEqual(['Topic', 'Next'])
  commit('Meanwhile', { 'c.txt': 'c\n' })
  // The copy returns with another hash, on top of Meanwhile, and still counts as what settled
  // Topic.
  git('cherry-pick', settled)
  expect(await listSubjects()).toEqual(['Next'])

  // Another note names a commit whose history this clone lacks.
  put({ '../unknown': git('cat-file', 'commit', settled).replace(/^parent .*/m, `parent ${'1'.repeat(40)}`) })
  const unknown = git('hash-object', '-t', 'commit', '-w', '../unknown')
  git('config', '--add', 'branch.topic.settledElsewhere', `${unknown} ${git('rev-parse', 'topic')}`)
  expect(await listSubjects()).toEqual(['Next'])
})

test('a conflict that was settled for the branch that gets the commits is over', async () => {
  const branches = { sourceBranch: 'topic', targetBranch: 'main' }
  const list = async () => (await get<Integration>('integration', branches)).commits.map(({ hash }) => hash)
  const begin = async () => (await post<IntegrationResult>('integration', { ...branches, commits: await list() })).body
  const goOn = async (directory: string) => (await post<IntegrationResult>('integration/continue', { directory })).body
  // In a cherry-pick "ours" is the branch that gets the commits and "theirs" the commit that is
  // copied.
  const settle = (directory: string, side: '--ours' | '--theirs') => {
    room.git(directory, 'checkout', side, 'a.txt')
    room.git(directory, 'add', 'a.txt')
    return goOn(directory)
  }
  commit('Mine', { 'a.txt': 'one\nMINE\nthree\n' })
  const { directory } = (await begin()).waiting!
  // What has come there meanwhile is in the way of the copy, too.
  commit('Meanwhile', { 'a.txt': 'one\nMEANWHILE\nthree\n' })
  // The copy now says TOPIC, and Meanwhile has changed the same line, so bringing it to main stops
  // again in the same folder.
  expect(await settle(directory, '--theirs')).toMatchObject({ waiting: { directory } })
  // Topic leaves nothing to copy this time, so the one commit that moved is Other file. Topic
  // still counts as settled, unlike one that was skipped.
  expect(await settle(directory, '--ours')).toEqual({ moved: 1 })
  expect(await list()).toEqual([])

  git('switch', '--quiet', 'topic')
  commit('Next', { 'a.txt': 'one\nNEXT\nthree\n' })
  git('switch', '--quiet', 'main')
  // Nothing at all moves, and the decision against Next has to be remembered all the same.
  expect(await settle((await begin()).waiting!.directory, '--ours')).toEqual({ moved: 0 })
  expect(await list()).toEqual([])
})

test('commits that wait on their way are told where they came from, and go with that worktree', async () => {
  commit('Mine', { 'a.txt': 'one\nMINE\nthree\n' })
  const worktree = join(room.disk, 'topic')
  git('worktree', 'add', worktree, 'topic')
  const branches = { sourceBranch: 'topic', targetBranch: 'main' }
  const commits = (await get<Integration>('integration', branches)).commits.map(({ hash }) => hash)
  const { waiting } = (await post<IntegrationResult>('integration', { ...branches, commits })).body
  const told = { directory: waiting!.directory, targetBranch: 'main' }
  const readWaiting = async (directory: string) => (await get<GitStatus>('status', {}, directory)).waitingPick
  // The worktree of topic is told where its commits wait. The folder itself is told nothing as
  // long as its own conflict is open.
  expect([await readWaiting(worktree), await readWaiting(told.directory)]).toEqual([told, undefined])
  // An agent has resolved it, and thinks that this was all.
  room.git(told.directory, 'checkout', '--theirs', 'a.txt')
  room.git(told.directory, 'add', 'a.txt')
  // `true` stands in for the editor and ends at once, so git keeps the message and does not wait
  // for input.
  room.git(told.directory, '-c', 'core.editor=true', 'cherry-pick', '--continue')
  // The picks are done but have not been brought to main, so now the folder itself says where they
  // came from.
  expect(await readWaiting(told.directory)).toEqual({ ...told, from: { directory: worktree, branch: 'topic' } })
  const body = { directory: worktree, deleteLocalBranch: false }
  expect((await room.call('DELETE', '/api/git/worktrees', { directory: room.project }, body)).status).toBe(200)
  // Only the project is left. The waiting folder went too, though the call named just the worktree
  // of topic.
  expect([git('worktree', 'list').split('\n').length, existsSync(waiting!.directory)]).toEqual([1, false])
})

test('a branch without commits of its own gets the very commits of the other one', async () => {
  const branches = { sourceBranch: 'topic', targetBranch: 'main' }
  const commits = (await get<Integration>('integration', branches)).commits.map(({ hash }) => hash)
  expect((await post<IntegrationResult>('integration', { ...branches, commits })).body).toEqual({ moved: 2 })
  // main lies on the way to topic, so it can be moved forward. Copies would have had other hashes.
  expect([git('rev-parse', 'main'), text('b.txt')]).toEqual([git('rev-parse', 'topic'), 'b\n'])
})

test('only folders that were made for it are taken for a cherry-pick', async () => {
  // The project is a checkout as well, and an abort removes the folder it is given, so a path from
  // outside must not be enough.
  expect((await post('integration/abort', { directory: room.project })).status).toBe(404)
  expect(existsSync(join(room.project, 'a.txt'))).toBe(true)
})
