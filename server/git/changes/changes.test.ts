/*
 * Tests the git calls over HTTP against real repositories on disk. Before each test `serveGitRoom`
 * opens a room and `fill` puts a small project with one commit into it. A test then prepares a
 * situation with `git` or `room.put`, sends requests through `post` and `get`, and mostly checks
 * the outcome with git itself or by reading files, so that the server's answer isn't the only
 * witness. The tests share `room`, which is replaced before each one, so they have to run one
 * after the other.
 */
import { existsSync, readFileSync, renameSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { hasUncommittedChanges, type GitLog, type GitStatus } from '../../../src/contract/git'
import type { CreatedCommit, GitDiff } from '../../../src/contract/git-changes'
import type { TestRoom } from '../../files/test-room'
import { fillOnce, serveGitRoom } from '../test-repositories'

let room: TestRoom

beforeEach(async () => {
  room = await serveGitRoom()
  fill(room)
})
afterEach(() => room.close())

/**
 * `old.txt` is long enough to be renamed and edited at once: with its last line changed, 16 of its
 * 22 bytes remain, about 73 percent, and git by default takes 50 percent for a rename.
 */
const fill = fillOnce(() => {
  room.put({ 'project/a.txt': 'one\ntwo\nthree\nfour\n', 'project/old.txt': 'always\nthe\nsame\nlines\n', 'project/src/gone.txt': 'g\n' })
  git('init', '--initial-branch=main')
  git('add', '.')
  git('commit', '--message=First')
})

/**
 * Only one newline at the end goes. A full `trim` would also eat the leading space of a status
 * line such as ` M a.txt`, where it means that nothing is staged.
 */
const git = (...args: string[]) => room.git(room.project, ...args).replace(/\n$/, '')
/**
 * `core.quotePath=false` leaves letters such as ü readable, and `--untracked-files=all` names the
 * files in a new folder instead of the folder.
 */
const porcelain = () => git('-c', 'core.quotePath=false', 'status', '--porcelain', '--untracked-files=all').split('\n').filter(Boolean)
const post = async <Answer>(path: string, body: object, method = 'POST') => {
  return room.call<Answer & { error?: string; code?: string }>(method, `/api/git/${path}`, { directory: room.project }, body)
}
const get = async <Answer>(path: string, query: Record<string, string> = {}) => {
  return (await room.call<Answer>('GET', `/api/git/${path}`, { directory: room.project, ...query })).body
}
const text = (path: string) => readFileSync(join(room.project, path), 'utf8')

/** Every kind of change that git tells apart, with names that other programs stumble over. */
function changeEverything(): void {
  room.put({
    'project/a.txt': 'one\n2\nthree\nfour\n',
    'project/new: *[x].txt': 'n',
    'project/ü/-f "q".txt': 'n',
    'project/inner/file': 'i',
  })
  // The link leads nowhere, so whatever follows links finds no file here, though git lists it as a
  // new one.
  symlinkSync('/nowhere', join(room.project, 'link'))
  git('mv', 'old.txt', 'renamed.txt')
  git('rm', '--quiet', 'src/gone.txt')
  // With a repository of its own inside, git lists `inner/` as one entry and not its files.
  room.git(join(room.project, 'inner'), 'init', '--quiet')
}

test('the list says what git says, and staging and unstaging all of it leads there and back', async () => {
  changeEverything()
  const { files } = await get<GitStatus>('status')
  const lines = files.map(({ path, index, working_dir, from, nested }) => {
    return `${index}${working_dir} ${from ? `${from} -> ` : ''}${path}${nested ? '/' : ''}`
  })
  // Git still quotes a name with spaces or quotes in it. The first three characters are the two
  // letters and a space; after them the outer quotes are dropped and the inner ones lose their
  // backslash, so `?? "ü/-f \"q\".txt"` becomes `?? ü/-f "q".txt`.
  const unquoted = porcelain().map((line) => line.replace(/^(...)"(.*)"$/, (_line, letters, path) => letters + path.replaceAll('\\"', '"')))
  expect(lines.sort()).toEqual(unquoted.sort())

  const paths = files.filter(({ nested }) => !nested).map(({ path }) => path)
  expect((await post('stage', { paths })).status).toBe(200)
  expect((await get<GitStatus>('status')).files.filter(({ working_dir }) => working_dir !== ' ').map(({ path }) => path)).toEqual(['inner'])
  expect((await post('stage', { paths: ['inner'] })).body.error).toContain('repository of its own')
  await post('unstage', { paths })
  expect(git('diff', '--cached')).toBe('')
})

test.skipIf(process.platform !== 'linux')('what git could not be told by its name is not left out without a word', async () => {
  // In UTF-8 the byte 0xe9 begins a longer character, and here nothing follows it, so no string
  // can name this file. Linux allows such names because it takes them as plain bytes.
  const name = Buffer.concat([Buffer.from(`${room.project}/caf`), Buffer.from([0xe9])])
  writeFileSync(name, 'new')
  room.put({ 'project/a.txt': 'changed\n' })
  const paths = (await get<GitStatus>('status')).files.map(({ path }) => path)
  for (const [path, body] of [
    ['stage', { paths }],
    ['unstage', { paths }],
    ['revert', { paths, scope: 'all' }],
    ['commit', { message: 'All', files: paths, stage: true }],
  ] as const) {
    expect(await post(path, body)).toMatchObject({ status: 409, body: { error: expect.stringContaining('not UTF-8') } })
  }
  expect([porcelain().length, text('a.txt'), existsSync(name)]).toEqual([2, 'changed\n', true])
})

test('the patches of all files are those of the single ones', async () => {
  changeEverything()
  // This edit is not staged, so the commit below holds the plain rename and the edit stays on
  // disk. Seen from `HEAD~1`, both together are one rename with a changed line.
  room.put({ 'project/renamed.txt': 'always\nthe\nsame\nLINES\n' })
  git('commit', '--message=Second')
  room.put({ 'project/a.txt': 'one\n2\nthree\n4\n' })
  const sources: [all: object, single: [path: string, query: Record<string, string>]][] = [
    [{}, ['diff', {}]],
    [{ since: 'HEAD~1' }, ['diff', { since: 'HEAD~1' }]],
    [{ commit: 'HEAD' }, ['commit-diff', { hash: 'HEAD' }]],
  ]
  for (const [all, [path, query]] of sources) {
    // The lookahead cuts in front of each header without eating it, so every piece is a complete
    // patch that can be compared letter by letter.
    const whole = (await get<GitDiff>('whole-diff', { ...all })).diff.split(/^(?=diff --git )/m)
    expect(whole.length).toBeGreaterThan(0)
    for (const patch of whole) {
      const [, from = '', to = ''] = /^diff --git a\/(.+) b\/(.+)$/m.exec(patch) ?? []
      expect(patch).toBe((await get<GitDiff>(path, { ...query, path: to, from })).diff)
    }
  }
})

test('a new file is shown whole, and nothing outside the repository ever is', async () => {
  room.put({ 'project/new.txt': 'hello\n', 'outside/secret.txt': 'secret\n' })
  symlinkSync(room.outside, join(room.project, 'way'))
  // An answer without a `diff` counts as empty text, so the paths below pass when they are refused
  // as well as when something else is shown. They leave the project through a link, through `..`
  // and as an absolute path.
  const show = async (path: string) => (await get<Partial<GitDiff>>('diff', { path })).diff ?? ''
  expect(await show('new.txt')).toContain('+hello')
  for (const path of ['way/secret.txt', '../outside/secret.txt', join(room.outside, 'secret.txt')])
    expect(await show(path)).not.toContain('secret')
})

test('reverting brings everything back as it was committed, and never touches another repository', async () => {
  changeEverything()
  const { files } = await get<GitStatus>('status')
  expect((await post('revert', { paths: ['inner'], scope: 'all' })).status).toBe(409)
  await post('revert', { paths: files.filter(({ nested }) => !nested).map(({ path }) => path), scope: 'all' })
  expect(porcelain()).toEqual(['?? inner/'])
  expect([text('a.txt'), text('old.txt'), existsSync(join(room.project, 'ü'))]).toEqual([
    'one\ntwo\nthree\nfour\n',
    'always\nthe\nsame\nlines\n',
    false,
  ])
})

test('reverting deletes nothing behind a link, and gives a renamed file its old name back though a new one has taken it', async () => {
  room.put({ 'project/sub/note.txt': 'n', 'outside/note.txt': 'precious' })
  git('mv', 'old.txt', 'renamed.txt')
  git('add', 'sub')
  rmSync(join(room.project, 'sub'), { recursive: true })
  // `sub/note.txt` is staged as a new file, but its folder is now a link to a place with a file of
  // the same name. Deleting by the plain path would go through the link and destroy `precious`.
  symlinkSync(room.outside, join(room.project, 'sub'))
  room.put({ 'project/old.txt': 'another' })
  expect((await post('revert', { paths: ['sub/note.txt', 'renamed.txt', 'old.txt'], scope: 'all' })).status).toBe(200)
  expect([readFileSync(join(room.outside, 'note.txt'), 'utf8'), porcelain()]).toEqual(['precious', ['?? sub']])
})

test('reverting what is not staged keeps what is', async () => {
  room.put({ 'project/a.txt': 'staged' })
  git('add', 'a.txt')
  git('rm', '--quiet', 'src/gone.txt')
  room.put({ 'project/a.txt': 'later', 'project/announced.txt': 'n', 'project/src/gone.txt': 'back' })
  renameSync(join(room.project, 'old.txt'), join(room.project, 'renamed.txt'))
  // `--intent-to-add` enters only the names in the index, not the contents, so these files count
  // as not staged and the scope `working` reaches them.
  git('add', '--intent-to-add', 'announced.txt', 'renamed.txt')
  await post('revert', { paths: ['a.txt', 'announced.txt', 'renamed.txt', 'src/gone.txt'], scope: 'working' })
  // Files go back to the index, not to the commit: `a.txt` gets its staged text, and
  // `src/gone.txt`, whose deletion is staged, vanishes again. The rename was never staged, so
  // `old.txt` returns.
  expect([text('a.txt'), text('old.txt'), porcelain()]).toEqual(['staged', 'always\nthe\nsame\nlines\n', ['M  a.txt', 'D  src/gone.txt']])
})

test('a file that git was only told to be renamed is committed as a renamed one', async () => {
  renameSync(join(room.project, 'old.txt'), join(room.project, 'renamed.txt'))
  git('add', '--intent-to-add', 'renamed.txt')
  expect((await post('commit', { message: 'Rename', files: ['renamed.txt'], stage: true })).status).toBe(200)
  // The request named just the new path, yet `old.txt` is gone from the index as well. Otherwise
  // the commit would hold the file twice.
  expect([git('ls-files'), porcelain()]).toEqual(['a.txt\nrenamed.txt\nsrc/gone.txt', []])
})

test('in a clone without older files the last commit can be undone, whatever it renamed', async () => {
  git('mv', 'old.txt', 'renamed.txt')
  // The edit matters: git pairs an unchanged file by its hash alone, but needs both contents to
  // compare an edited one.
  room.put({ 'project/renamed.txt': 'always\nthe\nsame\nfew\nlines\n' })
  git('commit', '--all', '--message=Second')
  const clone = join(room.project, 'clone')
  git('config', 'uploadpack.allowFilter', 'true')
  git('config', 'uploadpack.allowAnySHA1InWant', 'true')
  git('clone', '--quiet', '--filter=blob:none', `file://${room.project}`, clone)
  room.git(clone, 'reset', '--quiet', '--soft', 'HEAD~1')
  const ask = async (path: string) => {
    return (await room.call<GitStatus & { error?: string }>('GET', `/api/git/${path}`, { directory: clone, staged: 'true' })).body
  }
  // Without the old content the rename is told as a deletion and a new file, so the list still
  // works. The whole diff answers with an error instead.
  expect((await ask('status')).files.map(({ index, path }) => index + path)).toEqual(['Dold.txt', 'Arenamed.txt'])
  expect((await ask('whole-diff')).error).toMatch(/^This clone has left older files with its remote/)
})

test('what is written while the user is asked is not lost', async () => {
  room.put({ 'project/a.txt': 'mine\n' })
  const ask = async (paths?: string[]) => (await post<{ state: string }>('changes-state', { paths })).body.state
  const changes: [path: string, body: object, paths?: string[]][] = [
    ['revert', { paths: ['a.txt'], scope: 'working' }, ['a.txt']],
    ['revert', { paths: ['a.txt'], scope: 'all' }, ['a.txt']],
    ['reset', { hash: 'HEAD', mode: 'hard', branch: 'main' }],
  ]
  for (const [path, body, paths] of changes) {
    const state = await ask(paths)
    const later = `written before the ${path}: ${JSON.stringify(body)}\n`
    room.put({ 'project/a.txt': later })
    // The state is older than the file, so the call has to refuse and leave the text alone. With a
    // state read afterwards the same call goes through and does throw the text away.
    const refused = await post(path, { ...body, state })
    expect([refused.status, refused.body.code, text('a.txt')]).toEqual([409, 'CHANGED', later])
    expect((await post(path, { ...body, state: await ask(paths) })).status).toBe(200)
    expect(text('a.txt')).toBe('one\ntwo\nthree\nfour\n')
  }
})

test('a commit holds what the user saw staged, and nothing else', async () => {
  room.put({ 'project/a.txt': 'staged\n', 'project/b.txt': 'b\n' })
  await post('stage', { paths: ['a.txt'] })
  room.put({ 'project/a.txt': 'staged\nand more\n' })
  // Staged past the server, so the index holds a file that the request below doesn't list.
  git('add', 'b.txt')
  const refused = await post('commit', { message: 'x', files: ['a.txt'], stage: false })
  expect([refused.status, refused.body.code]).toEqual([409, 'changed'])
  await post('unstage', { paths: ['b.txt'] })
  // The first line would be lost if git cleaned the message as it does after an editor, where
  // lines with `#` are comments.
  const { body } = await post<CreatedCommit>('commit', { message: '# A title\n\nWhy', files: ['a.txt'], stage: false })
  expect([git('show', 'HEAD:a.txt'), git('log', '-1', '--format=%B').trim(), porcelain()]).toEqual([
    'staged',
    '# A title\n\nWhy',
    [' M a.txt', '?? b.txt'],
  ])
  const { all } = await get<GitLog>('log')
  expect(all.map(({ message, body: rest, refs }) => [message, rest, refs])).toEqual([
    ['# A title', 'Why', 'HEAD -> main'],
    ['First', '', ''],
  ])
  expect([all[0]!.hash, all[0]!.parents]).toEqual([body.commit, [all[1]!.hash]])
})

test('a commit stays off a branch that somebody has checked out meanwhile', async () => {
  room.put({ 'project/b.txt': 'b\n' })
  // `current` names the branch that the commit is meant for. After the switch to `other` it no
  // longer fits, so the call is refused and `b.txt` stays untracked.
  const commit = () => post('commit', { message: 'Mine', files: ['b.txt'], stage: true, current: 'main' })
  git('switch', '--create=other')
  expect([(await commit()).body.code, git('log', '--format=%s'), porcelain()]).toEqual(['changed', 'First', ['?? b.txt']])
  git('switch', 'main')
  expect((await commit()).status).toBe(200)
  // Another window sends the same a moment later.
  expect((await commit()).body.code).toBe('changed')
})

test('a commit takes the place of the last one, unless that is another one by now', async () => {
  const [first, last] = [git('rev-parse', 'HEAD'), () => git('log', '--format=%s', '--name-only')]
  room.put({ 'project/b.txt': 'b\n' })
  await post('stage', { paths: ['b.txt'] })
  // `amend` carries the hash of the commit to be replaced. The first call puts a new commit in its
  // place, so the second one, with the same hash, comes too late. The list of files follows the
  // status, since nothing is staged any more by then.
  const amend = (message: string) =>
    post<CreatedCommit>('commit', { message, files: porcelain().length ? ['b.txt'] : [], stage: false, amend: first })
  expect((await amend('Better')).status).toBe(200)
  expect(last()).toBe('Better\n\na.txt\nb.txt\nold.txt\nsrc/gone.txt')
  expect((await amend('Too late')).body.code).toBe('changed')
})

test('commits that no remote has are counted, also of a branch that follows none', async () => {
  const count = async () => (await post<{ counts: object }>('unpushed-counts', { branches: ['topic', 'gone'] })).body.counts
  git('checkout', '--quiet', '-b', 'topic')
  // No remote branch is known yet, so `topic` is left out and not counted with all its commits.
  // `gone` doesn't exist and is left out both times.
  expect(await count()).toEqual({})
  // Writes a remote's branch directly, without any remote. It has the first commit, so only the
  // second one on `topic` remains: 1.
  git('update-ref', 'refs/remotes/origin/main', 'main')
  git('commit', '--quiet', '--allow-empty', '--message=Second')
  expect(await count()).toEqual({ topic: 1 })
})

test('before the first commit files can be staged, unstaged and committed', async () => {
  // Removes the ref of `main` but neither the index nor the files, so all three files are staged
  // in a repository whose branch has no commit.
  git('update-ref', '-d', 'HEAD')
  expect((await get<GitLog>('log')).all).toEqual([])
  await post('unstage', { paths: ['a.txt', 'old.txt', 'src/gone.txt'] })
  expect(porcelain()).toEqual(['?? a.txt', '?? old.txt', '?? src/gone.txt'])
  expect((await post('commit', { message: 'Again', files: ['a.txt'], stage: true })).status).toBe(200)
})

test('a conflict is neither staged over nor thrown away, and the merge ends with a commit', async () => {
  git('switch', '--quiet', '--create=idea')
  room.put({ 'project/a.txt': 'theirs\n', 'project/theirs.txt': 't\n' })
  git('add', '.')
  git('commit', '--quiet', '--message=Idea')
  git('switch', '--quiet', 'main')
  room.put({ 'project/a.txt': 'ours\n' })
  git('commit', '--quiet', '--all', '--message=Ours')
  try {
    git('merge', 'idea')
  } catch {
    // The merge has conflicts.
  }
  const status = await get<GitStatus>('status')
  expect([status.mergeInProgress?.head, status.files.map(({ path, index }) => [path, index])]).toEqual([
    'idea',
    [
      ['a.txt', 'U'],
      ['theirs.txt', 'A'],
    ],
  ])
  expect((await get<GitDiff>('diff', { path: 'a.txt' })).diff).toContain('+<<<<<<< HEAD')
  // All three calls are refused while the conflict is open, even the commit, although the file it
  // names has none.
  expect((await post('revert', { paths: ['a.txt'], scope: 'all' })).body.code).toBe('operation-in-progress')
  expect((await post('checkout', { branch: 'idea' })).body.code).toBe('operation-in-progress')
  expect((await post('commit', { message: '', files: ['theirs.txt'], stage: false })).body.code).toBe('operation-in-progress')
  room.put({ 'project/a.txt': 'both\n' })
  await post('stage', { paths: ['a.txt'] })
  // An empty message is enough here because git has prepared one for the merge.
  expect((await post('commit', { message: '', files: ['a.txt', 'theirs.txt'], stage: false })).status).toBe(200)
  expect([git('log', '-1', '--format=%s'), porcelain()]).toEqual(["Merge branch 'idea'", []])
})

test.each([
  ['an unfinished change', 'uncommitted-changes', () => room.put({ 'project/a.txt': 'mine\n' }), ['checkout', { branch: 'idea' }]],
  ['a lock that was left behind', 'locked', () => room.put({ 'project/.git/index.lock': '' }), ['stage', { paths: ['a.txt'] }]],
  ['a missing identity', 'no-identity', () => git('config', 'user.name', ''), ['commit', { message: 'x', files: ['a.txt'], stage: true }]],
] as const)('%s is told in words of git and with a code', async (_name, code, prepare, [path, body]) => {
  git('switch', '--quiet', '--create=idea')
  room.put({ 'project/a.txt': 'theirs\n' })
  git('commit', '--quiet', '--all', '--message=Idea')
  git('switch', '--quiet', 'main')
  room.put({ 'project/a.txt': 'changed\n' })
  // This comes last because the commits above would themselves fail on a lock or an empty name.
  prepare()
  const answer = await post(path, body)
  expect([answer.body.code, answer.body.error?.length]).toEqual([code, expect.any(Number)])
  expect(git('diff', '--cached', '--name-only')).toBe('')
})

test('a conflict is resolved with the file of either side, or without it where that side has none, and never over edited lines', async () => {
  const paths = ['a.txt', 'binary', 'gone-here.txt', 'gone-there.txt', 'kept.txt']
  const commitSide = (side: string, missing: string) => {
    // The zero byte makes git take the file `binary` for binary, so it can't be merged by lines.
    room.put(Object.fromEntries(paths.map((path) => [`project/${path}`, path === 'binary' ? `\0${side}` : `${side}\n`])))
    if (missing) rmSync(join(room.project, missing))
    git('add', '--all')
    git('commit', `--message=${side}`)
  }
  commitSide('base', '')
  git('switch', '--create=topic')
  commitSide('topic', 'gone-there.txt')
  git('switch', 'main')
  // Now each side has deleted one file that the other has changed, and the rest differ on both.
  // `main` is checked out, so `gone-here.txt` is missing in `current` and `gone-there.txt` in
  // `incoming`.
  commitSide('main', 'gone-here.txt')
  await post('merge', { branch: 'topic' })
  const missing = Object.fromEntries((await get<GitStatus>('status')).files.map(({ path, missingIn }) => [path, missingIn]))
  expect(missing).toEqual({
    'a.txt': undefined,
    binary: undefined,
    'gone-here.txt': 'current',
    'gone-there.txt': 'incoming',
    'kept.txt': undefined,
  })

  const choose = async (path: string, side: string, overwrite?: boolean) => (await post('choose-side', { path, side, overwrite })).body
  expect(await choose('binary', 'incoming')).toEqual({ success: true })
  expect(await choose('gone-here.txt', 'current')).toEqual({ success: true })
  expect(await choose('gone-there.txt', 'incoming')).toEqual({ success: true })
  expect(await choose('kept.txt', 'current')).toEqual({ success: true })
  writeFileSync(join(room.project, 'a.txt'), 'half resolved\n')
  // The text on disk is no longer what the merge wrote there, so it takes `overwrite` to replace
  // it. Once that has resolved the file, a further choice answers `changed`.
  expect(await choose('a.txt', 'incoming')).toMatchObject({ code: 'uncommitted-changes' })
  expect(text('a.txt')).toBe('half resolved\n')
  expect(await choose('a.txt', 'incoming', true)).toEqual({ success: true })
  expect(await choose('a.txt', 'incoming')).toMatchObject({ code: 'changed' })
  // `kept.txt` and `gone-here.txt` don't show up, because choosing `current` left them as they are
  // in the commit of `main`.
  expect(porcelain()).toEqual(['M  a.txt', 'M  binary', 'D  gone-there.txt'])
  expect([text('a.txt'), text('binary'), text('kept.txt'), existsSync(join(room.project, 'gone-here.txt'))]).toEqual([
    'topic\n',
    '\0topic',
    'main\n',
    false,
  ])
})

// The last value tells whose second line must win. In a rebase the sides look swapped: the work of
// `main` is put onto `topic`, so `current` is `topic` and `incoming` is the commit of `main`.
test.each([
  ['merge', 'current', 'main'],
  ['merge', 'incoming', 'topic'],
  ['rebase', 'current', 'topic'],
  ['rebase', 'incoming', 'main'],
])('in a %s, a side that is chosen (%s) decides only where both have changed the same lines', async (operation, side, name) => {
  const path = 'ü, *[x] "q".txt'
  // Only the second line is changed on both sides. The fifth is changed by `main` and the eighth
  // by `topic`, so `five` and `eight` must be there whichever side is chosen.
  const write = (second: string, fifth: string, eighth: string) => {
    room.put({ [`project/${path}`]: ['1', second, '3', '4', fifth, '6', '7', eighth, '9', ''].join('\r\n') })
  }
  // As on Windows: git turns the line ends, and the disk can't say what may be run.
  git('config', 'core.autocrlf', 'true')
  git('config', 'core.fileMode', 'false')
  write('2', '5', '8')
  git('add', '--chmod=+x', path)
  git('commit', '--message=Base')
  git('switch', '--create=topic')
  write('topic', '5', 'eight')
  git('commit', '--all', '--message=Topic')
  git('switch', 'main')
  write('main', 'five', '8')
  git('commit', '--all', '--message=Main')
  await post(operation, { branch: 'topic', onto: 'topic' })
  expect((await post('choose-side', { path, side })).body).toEqual({ success: true })
  expect(text(path)).toBe(`1\r\n${name}\r\n3\r\n4\r\nfive\r\n6\r\n7\r\neight\r\n9\r\n`)
  // An entry at stage 0 means that the conflict is over. The file is still executable, and its
  // lines end with LF in the index and with CRLF on disk.
  expect(git('ls-files', '--stage', '--eol', '-z', '--', path)).toMatch(/100755 \w+ 0\t.*i\/lf +w\/crlf/)
  expect((await post('operation/continue', { operation })).body).not.toHaveProperty('error')
  expect(porcelain()).toEqual([])
})

test('a conflict in submodules that were never fetched is resolved with the commit of one side', async () => {
  // Writes submodule entries straight into the index. Mode 160000 stands for a commit of another
  // repository, and git takes a made-up hash, such as forty times `2`, without having that commit,
  // so nothing has to be cloned. An empty digit removes the path.
  const point = (modules: Record<string, string>) => {
    for (const [path, digit] of Object.entries(modules)) {
      git('update-index', ...(digit ? ['--add', '--cacheinfo', `160000,${digit.repeat(40)},${path}`] : ['--force-remove', path]))
    }
    git('commit', '--message=Modules')
  }
  point({ both: '1', gone: '1', kept: '1' })
  git('switch', '--quiet', '--create=topic')
  point({ both: '2', gone: '', kept: '2' })
  git('switch', '--quiet', 'main')
  point({ both: '3', gone: '3', kept: '3' })
  expect(() => git('merge', 'topic')).toThrow()
  expect((await get<GitStatus>('status')).files).toMatchObject(
    ['both', 'gone', 'kept'].map((path) => ({ path, nested: 'submodule', isEmpty: true })),
  )
  for (const [path, side] of [
    ['both', 'incoming'],
    ['gone', 'incoming'],
    ['kept', 'current'],
  ]) {
    expect((await post('choose-side', { path, side })).body).toEqual({ success: true })
  }
  expect(git('diff', '--cached', '--raw', '--abbrev=1').match(/ \w\t\w+/g)).toEqual([' M\tboth', ' D\tgone'])
  expect(git('ls-files', '--stage', 'both')).toContain('2'.repeat(40))
})

/** Another repository, as the submodule "lib". Answers where it comes from. */
function addLibrary(): string {
  const library = join(room.outside, 'library')
  room.put({ 'outside/library/lib.txt': 'lib\n' })
  room.git(library, 'init', '--initial-branch=main')
  room.git(library, 'add', '.')
  room.git(library, 'commit', '--message=One')
  // Git doesn't clone submodules from local paths unless `protocol.file.allow` permits it.
  git('-c', 'protocol.file.allow=always', 'submodule', 'add', library, 'lib')
  return library
}

test('a submodule that another branch has left behind goes back for everybody only when it is staged by itself', async () => {
  const library = addLibrary()
  git('commit', '--message=Use the library')
  git('switch', '--quiet', '--create=newer')
  room.git(library, 'commit', '--allow-empty', '--message=Two')
  room.git(join(room.project, 'lib'), 'pull', '--quiet')
  git('commit', '--all', '--message=Use the newer one')
  const wanted = git('rev-parse', 'HEAD:lib')
  git('switch', '--quiet', 'main')
  // The folder goes one commit back, and then the merge makes `main` want the newer one, as when
  // somebody else has updated the library and the folder here was not brought along. Committing
  // the folder as it stands would undo that update.
  room.git(join(room.project, 'lib'), 'checkout', '--quiet', 'HEAD~')
  git('merge', '--quiet', '--no-edit', 'newer')
  expect(await post('commit', { message: 'x', files: ['lib'], stage: true })).toMatchObject({
    status: 409,
    body: { error: expect.stringContaining('"lib"') },
  })
  room.put({ 'project/a.txt': 'x\n' })
  // With `isBulk` the submodule is passed over while `a.txt` is staged. The same path without it,
  // at the end of the test, does get staged.
  await post('stage', { paths: ['a.txt', 'lib'], isBulk: true })
  expect(porcelain()).toEqual(['M  a.txt', ' M lib'])
  await post('unstage', { paths: ['a.txt'] })
  expect((await post('commit', { message: 'x', files: ['a.txt', 'lib'], stage: true })).status).toBe(200)
  expect([git('rev-parse', 'HEAD:lib'), porcelain()]).toEqual([wanted, [' M lib']])
  await post('stage', { paths: ['lib'] })
  expect(porcelain()).toEqual(['M  lib'])
})

test('a submodule whose commit could not be fetched goes back for nobody', async () => {
  addLibrary()
  room.git(join(room.project, 'lib'), 'commit', '--allow-empty', '--message=Not pushed')
  git('commit', '--all', '--message=Use the library')
  const wanted = git('rev-parse', 'HEAD:lib')
  git('submodule', 'deinit', '--force', 'lib')
  // Removes the last copy of a commit that was never pushed, so the update below can't get it and
  // fails.
  rmSync(join(room.project, '.git/modules'), { recursive: true })
  expect(() => git('-c', 'protocol.file.allow=always', 'submodule', 'update', '--init')).toThrow()
  room.put({ 'project/a.txt': 'x\n' })
  expect((await post('commit', { message: 'x', files: ['a.txt', 'lib'], stage: true })).status).toBe(200)
  expect(git('rev-parse', 'HEAD:lib')).toBe(wanted)
})

test('of a submodule only another commit can be committed, not what is edited inside', async () => {
  addLibrary()
  git('commit', '--message=Use the library')
  room.put({ 'project/lib/lib.txt': 'edited\n' })
  const status = await get<GitStatus>('status')
  // `repository` is the answer for edits inside, which a commit out here can't take up, and
  // `hasUncommittedChanges` doesn't count them. After a commit inside, the entry becomes
  // `submodule`, as there is another hash to record.
  expect(status.files).toMatchObject([{ path: 'lib', nested: 'repository' }])
  expect(hasUncommittedChanges(status)).toBe(false)
  room.git(join(room.project, 'lib'), 'commit', '--all', '--message=Two')
  expect((await get<GitStatus>('status')).files).toMatchObject([{ path: 'lib', nested: 'submodule' }])
})

test('a hook that hangs can be stopped, and the commit is not made', async () => {
  // The hook creates `started` before it sleeps, which is how the test knows that the commit is
  // under way and can be stopped.
  writeFileSync(join(room.project, '.git/hooks/pre-commit'), '#!/bin/sh\ntouch started\nsleep 60\n', { mode: 0o755 })
  room.put({ 'project/a.txt': 'x\n' })
  const committing = post('commit', { message: 'x', files: ['a.txt'], stage: true })
  await vi.waitFor(() => expect(existsSync(join(room.project, 'started'))).toBe(true), { timeout: 30_000 })
  await post('stop', {})
  expect((await committing).body.error).toBe('It was stopped.')
  // A lock left behind would block the next change, so it has to be gone as well.
  expect([git('log', '--format=%s'), existsSync(join(room.project, '.git/index.lock'))]).toEqual(['First', false])
})

test('branches are made, renamed, checked out and deleted', async () => {
  await post('branches', { name: 'idea' })
  await post('branches', { oldName: 'idea', newName: 'plan' }, 'PUT')
  await post('checkout', { branch: 'plan' })
  expect(git('branch', '--show-current')).toBe('plan')
  // Git refuses to delete a branch that is checked out, so HEAD is detached first.
  await post('checkout', { hash: git('rev-parse', 'HEAD') })
  expect((await get<GitStatus>('status')).current).toBe('HEAD')
  expect((await post('branches', { branch: 'plan' }, 'DELETE')).status).toBe(200)
  expect((await post('branches', { name: '--force' })).status).toBe(400)
  // With HEAD detached git lists that state first, so only the last line is looked at. `plan`
  // would come after `main`, so it would be seen here if it still existed.
  expect(git('branch', '--format=%(refname:short)').split('\n').at(-1)).toBe('main')
})
