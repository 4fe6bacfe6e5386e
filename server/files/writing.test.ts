/*
 * Drives the file-changing calls of a served test room over HTTP, then checks both the answer and
 * what is left on disk. A new room is set up before each test and closed after it, and the helpers
 * read the shared `room` when they are called, so they work only inside a test or hook. Most tests
 * put files in place, send a request through a small wrapper for its route, and compare the status
 * and reason with the files. Where timing matters, they change the disk between two requests, or
 * while one is still running.
 */
import { spawnSync } from 'node:child_process'
import { randomUUID } from 'node:crypto'
import {
  chmodSync,
  existsSync,
  linkSync,
  lstatSync,
  mkdirSync,
  readFileSync,
  readdirSync,
  readlinkSync,
  renameSync,
  rmSync,
  statSync,
  symlinkSync,
} from 'node:fs'
import { connect } from 'node:net'
import { join } from 'node:path'
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { type FileChangeAnswer, type FileVersion, readFileTag } from '../../src/contract/files'
import { runTestGit } from '../git/test-git'
import { openTraces } from '../storage/traces'
import { serveTestRoom, type TestRoom } from './test-room'

let room: TestRoom
// `void` makes the hook resolve to undefined, because vitest takes a function returned from
// beforeEach for a cleanup step.
beforeEach(async () => void (room = await serveTestRoom()))
afterEach(() => room.close())

/**
 * `join` resolves `..` before the request is sent, so `at('../outside/x.txt')` reaches the server
 * as a plain path beside the project.
 */
const at = (path: string) => join(room.project, path)
const text = (path: string) => readFileSync(at(path), 'utf8')
/**
 * A reason wins over `success`, so a refusal reads as [409, 'changed'] and a success as [200,
 * true]. An answer with neither gives undefined in second place. It consumes the body, so an
 * answer can be passed here once.
 */
const outcome = async (answer: Response) => {
  const { reason, success } = await answer.json()
  return [answer.status, reason ?? success]
}
const bytes = (content: string) => new TextEncoder().encode(content)

describe('write', () => {
  const write = async (path: string, content: string) => outcome(await room.post('/api/fs/write', { path: at(path), content }))

  it('writes exactly the given text and makes missing folders', async () => {
    // A byte order mark, a Windows line break, a null character, letters of two and four bytes and
    // a trailing space: each is something that a text conversion or a trim could change.
    const content = '\uFEFFa\r\n\0ü🙂 '
    expect(await write('new/folder/a.txt', content)).toEqual([200, true])
    expect(text('new/folder/a.txt')).toBe(content)
    // The listing also proves that no draft stays behind next to the file.
    expect(readdirSync(at('new/folder'))).toEqual(['a.txt'])
  })

  it('keeps the mode of the file, and the link that leads to it', async () => {
    room.put({ 'project/run.sh': 'old' })
    // Under the common umask 022 a newly made file could have 0o755 at most. The group's write bit
    // therefore shows that the mode was carried over, not just set by default.
    chmodSync(at('run.sh'), 0o775)
    symlinkSync('run.sh', at('run-link'))
    expect(await write('run-link', 'new')).toEqual([200, true])
    expect(text('run.sh')).toBe('new')
    expect(statSync(at('run.sh')).mode & 0o777).toBe(0o775)
    expect(readlinkSync(at('run-link'))).toBe('run.sh')
  })

  it.runIf(process.platform === 'linux')('keeps further attributes of the file', async ({ skip }) => {
    room.put({ 'project/tagged.txt': 'old' })
    // Node has no call for extended attributes, so Python sets and reads them. Where python3 is
    // missing, `status` is null, which also differs from 0 and skips the test.
    const python = (code: string) => spawnSync('python3', ['-c', `import os, sys; ${code}`, at('tagged.txt')], { encoding: 'utf8' })
    skip(python('os.setxattr(sys.argv[1], "user.tag", b"red")').status !== 0, 'no Python, or no attributes on this disk')
    expect(await write('tagged.txt', 'new')).toEqual([200, true])
    expect([text('tagged.txt'), python('print(os.getxattr(sys.argv[1], "user.tag"))').stdout]).toEqual(['new', "b'red'\n"])
  })

  // The old text has 8 characters. The longer content must arrive whole, and the single dash must
  // cut off the rest: without truncation the file would read `-ld text`.
  it.each(['longer than it was before', '-'])('keeps the other names of a file (%s)', async (content) => {
    room.put({ 'project/one.txt': 'old text' })
    rmSync(at('other.txt'), { force: true })
    linkSync(at('one.txt'), at('other.txt'))
    expect(await write('one.txt', content)).toEqual([200, true])
    // Renaming a draft over `one.txt` would leave `other.txt` with the old text and bring the link
    // count down to 1. Equal contents and a count of 2 show that the shared file itself was
    // written.
    expect([text('one.txt'), text('other.txt'), statSync(at('one.txt')).nlink]).toEqual([content, content, 2])
    expect(readdirSync(at('.')).filter((name) => name.startsWith('.morvalen'))).toEqual([])
  })

  // Sets up by hand what a server leaves when it dies while copying a draft into its target: the
  // whole draft, a target with mixed text, and a trace that names both. Opening the traces again
  // plays the next start.
  it('is finished at the next start where a killed server has left a file half written', async () => {
    const draft = `.morvalen-${randomUUID()}.new`
    const trace = JSON.stringify({ path: at(draft), into: at('half.txt') })
    room.put({ [`project/${draft}`]: 'the new text', 'project/half.txt': 'the new old', 'data/traces/draft-1.json': trace })
    await openTraces(join(room.disk, 'data'), room.services.log)
    // Polled, because the test does not rely on the repair being finished when `openTraces`
    // resolves. The draft has to go as well, not only the text be completed.
    await vi.waitFor(() => expect([text('half.txt'), existsSync(at(draft))]).toEqual(['the new text', false]))
  })

  it('never shows half a file to a reader', async () => {
    // Each content is one letter repeated, so a short read or a mix of both equals neither string
    // and fails the check below.
    const contents = ['a', 'b'].map((letter) => letter.repeat(2_000_000))
    // The file must exist before the loop starts, or the first read could meet a missing file
    // instead of a content.
    await write('busy.txt', contents[0] ?? '')
    const writing = Promise.all(Array.from({ length: 10 }, (_, index) => write('busy.txt', contents[index % 2] ?? '')))
    let isDone = false
    void writing.then(() => (isDone = true))
    // Each turn awaits a read, which lets the writes go on and finally set the flag.
    while (!isDone) {
      expect(contents.includes(await (await room.get('/api/fs/read', { path: at('busy.txt') })).text())).toBe(true)
    }
  })

  it('writes neither folders nor outside of the workspace, also through a link to nothing', async () => {
    // The link's target does not exist, so a check that follows links would report the name as
    // free, and opening it for writing would create the file outside. The empty folder at the end
    // shows that this did not happen.
    symlinkSync(join(room.outside, 'planted.txt'), at('trap'))
    mkdirSync(at('new'))
    expect(await write('new', 'x')).toEqual([400, 'is-directory'])
    expect(await write('../outside/x.txt', 'x')).toEqual([403, 'outside-workspace'])
    expect(await write('trap', 'x')).toEqual([403, 'outside-workspace'])
    expect(readdirSync(room.outside)).toEqual([])
  })

  // The server's current directory normally counts as a place to write. The two rows set it to the
  // home folder and to the parent of home, where that would open far too much.
  it.each([
    ['home', '.'],
    ['what holds home', '..'],
  ])('does not take %s for a project because the server was started there', async (_name, place) => {
    const { workspace } = room.services
    vi.stubEnv('HOME', room.outside)
    workspace.setCurrentDirectory(join(room.outside, place))
    expect(await write('../outside/x.txt', 'x')).toEqual([403, 'outside-workspace'])
    // With HOME restored, the same folder as current directory is accepted. The refusals above
    // therefore came from its being home, not from anything else about the folder.
    vi.unstubAllEnvs()
    workspace.setCurrentDirectory(room.outside)
    expect(await write('../outside/x.txt', 'x')).toEqual([200, true])
    workspace.setCurrentDirectory(room.project)
    rmSync(join(room.outside, 'x.txt'))
  })
})

describe('a save over a version', () => {
  // Takes the version from the ETag of a read, the same way a client learns which state of the
  // file it is editing.
  const expected = async (path: string) => {
    const tag = (await room.get('/api/fs/read', { path: at(path) })).headers.get('etag')
    return readFileTag(tag)!
  }
  const save = async (path: string, content: string, version: FileVersion) => {
    const written = await room.post('/api/fs/write', { path: at(path), content, expected: version })
    return (await written.json()) as FileChangeAnswer & { reason?: string }
  }
  // The body holds only the file's bytes, so the version travels in the query as size and time
  // with a comma between them. JavaScript prints a number so that `Number` gets the same value
  // back, fractions of a millisecond included.
  const upload = (path: string, content: string, { size, mtimeMs }: FileVersion) =>
    room.post('/api/fs/upload', bytes(content), { path: at(path), overwrite: 'true', expected: `${size},${mtimeMs}` })

  it('answers the version it made, for the next one', async () => {
    room.put({ 'project/draft.txt': 'one' })
    const first = await save('draft.txt', 'two', await expected('draft.txt'))
    // The answered version must equal what a later read reports. Otherwise the next save, which
    // uses it without reading again, would be refused as changed.
    expect(first.version).toEqual(await expected('draft.txt'))
    expect(await save('draft.txt', 'three', first.version!)).toMatchObject({ success: true })
    expect(await outcome(await upload('draft.txt', 'four', await expected('draft.txt')))).toEqual([200, true])
    expect(text('draft.txt')).toBe('four')
  })

  it('writes over nothing else, and brings nothing back', async () => {
    room.put({ 'project/gone/late.txt': 'one' })
    const version = await expected('gone/late.txt')
    // From 3 to 6 bytes: the size differs even on a disk whose clock is too coarse to give the
    // second write another time.
    room.put({ 'project/gone/late.txt': 'theirs' })
    expect((await save('gone/late.txt', 'mine', version)).reason).toBe('changed')
    expect(await outcome(await upload('gone/late.txt', 'mine', version))).toEqual([409, 'changed'])
    expect([text('gone/late.txt'), readdirSync(at('gone'))]).toEqual(['theirs', ['late.txt']])
    // The version is compared before missing folders are made. In the other order, a save into a
    // deleted folder would bring that folder back and only then fail.
    rmSync(at('gone'), { recursive: true })
    expect((await save('gone/late.txt', 'mine', version)).reason).toBe('not-found')
    expect(existsSync(at('gone'))).toBe(false)
  })

  it('lets exactly one of many at the same time through', async () => {
    room.put({ 'project/shared.txt': 'old' })
    const version = await expected('shared.txt')
    // All twelve carry the same version, and each new text is longer than `old`, so after the
    // first write the size alone gives the others away.
    const answers = await Promise.all(Array.from({ length: 12 }, (_, index) => save('shared.txt', `window ${index}`, version)))
    expect(answers.filter(({ reason }) => reason === 'changed')).toHaveLength(11)
    // If none had succeeded, `findIndex` would give -1, and `window -1` would match no content.
    expect(text('shared.txt')).toBe(`window ${answers.findIndex(({ success }) => success)}`)
  })
})

describe('upload', () => {
  const upload = async (path: string, content: string, query = {}) =>
    outcome(await room.post('/api/fs/upload', bytes(content), { path: at(path), ...query }))

  it('lets exactly one of many uploads with one name through', async () => {
    const outcomes = await Promise.all(Array.from({ length: 12 }, (_, index) => upload('race.txt', `upload ${index}`)))
    // Keeps the positions of the successful uploads, so that the text on disk can be matched to
    // the one request that was told it had won.
    const winners = outcomes.flatMap(([status], index) => (status === 200 ? [index] : []))
    expect(winners).toHaveLength(1)
    expect(outcomes.filter(([, reason]) => reason === 'already-exists')).toHaveLength(11)
    expect(text('race.txt')).toBe(`upload ${winners[0]}`)
  })

  it('replaces a file only when told to, and never a link by accident', async () => {
    room.put({ 'project/kept.txt': 'old' })
    // A link to nothing still occupies its name. Without `overwrite` the upload looks at the link
    // itself and does not follow it, so the name counts as taken.
    symlinkSync('nowhere', at('kept-link'))
    expect(await upload('kept.txt', 'new')).toEqual([409, 'already-exists'])
    expect(await upload('kept-link', 'new')).toEqual([409, 'already-exists'])
    expect(text('kept.txt')).toBe('old')
    expect(await upload('kept.txt', 'new', { overwrite: 'true' })).toEqual([200, true])
    expect(text('kept.txt')).toBe('new')
    // An upload without any bytes still makes a file.
    expect(await upload('empty.txt', '')).toEqual([200, true])
  })

  it('leaves nothing of an upload that breaks off', async () => {
    mkdirSync(at('uploads'))
    room.put({ 'project/uploads/old.txt': 'old' })
    // The name goes into the address unencoded, so the `&` in the second one starts a further
    // query parameter. The first round breaks off a new file, the second a replacement.
    for (const name of ['new.txt', 'old.txt&overwrite=true']) {
      const socket = connect(room.port, '127.0.0.1')
      const target = `/api/fs/upload?path=${encodeURIComponent(at('uploads'))}/${name}`
      // The header promises 1,000,000 bytes and only 300,000 follow, which keeps the server
      // waiting for the rest until the socket is destroyed.
      socket.write(
        `POST ${target} HTTP/1.1\r\nHost: 127.0.0.1\r\nx-morvalen-window: 1\r\nContent-Length: 1000000\r\n\r\n${'x'.repeat(300_000)}`,
      )
      // Two entries are `old.txt` and the draft. Without this wait the connection could end before
      // the server had made anything, and the check for leftovers would prove nothing.
      await expect.poll(() => readdirSync(at('uploads')).length).toBe(2)
      socket.destroy()
      await expect.poll(() => readdirSync(at('uploads'))).toEqual(['old.txt'])
    }
    expect(text('uploads/old.txt')).toBe('old')
  })

  it('notices a folder that becomes a link out of the workspace while the bytes arrive', async () => {
    mkdirSync(at('target'))
    // The body holds the request open: it sends one piece, waits until the draft lies in the
    // folder, swaps the folder for a link that leads outside, and only then ends. The server's
    // first look at the path finds a proper folder, so only its second look, after the bytes, can
    // notice the swap.
    const body = new ReadableStream({
      async pull(stream) {
        stream.enqueue(bytes('first'))
        await expect.poll(() => readdirSync(at('target')).length).toBe(1)
        renameSync(at('target'), at('target-before'))
        symlinkSync(room.outside, at('target'))
        stream.close()
      },
    })
    const address = `http://127.0.0.1:${room.port}/api/fs/upload?path=${encodeURIComponent(at('target/x.txt'))}`
    // `fetch` demands `duplex: 'half'` for a streamed body, and the cast lets it through where the
    // type does not know the option.
    const answer = await fetch(address, { method: 'POST', body, duplex: 'half' } as RequestInit)
    expect(await outcome(answer)).toEqual([403, 'outside-workspace'])
    expect(readdirSync(room.outside)).toEqual([])
  })
})

describe('rename', () => {
  const rename = async (oldPath: string, newPath: string) =>
    outcome(await room.post('/api/fs/rename', { oldPath: at(oldPath), newPath: at(newPath) }))

  // Runs after the outer hook, so the room is already there. Every case starts from this same
  // tree, which lets one listing below serve for all of them.
  beforeEach(() => {
    room.put({ 'project/names/a.txt': 'a', 'project/names/b.txt': 'b', 'project/names/full/x': '', 'project/names/dir/y': 'y' })
    mkdirSync(at('names/empty'))
    symlinkSync(room.outside, at('names/link'))
  })

  // The last column is the expected outcome. A folder into itself is refused with a code instead
  // of a reason, hence undefined. A file moved to its own place counts as a success, though
  // nothing moves.
  it.each([
    ['a file onto a file', 'a.txt', 'b.txt', [409, 'already-exists']],
    ['a file onto a folder', 'a.txt', 'empty', [409, 'already-exists']],
    ['a folder onto a file', 'dir', 'a.txt', [409, 'already-exists']],
    ['a folder onto a full folder', 'dir', 'full', [409, 'already-exists']],
    ['a folder onto an empty folder', 'dir', 'empty', [409, 'already-exists']],
    ['a folder into itself', 'dir', 'dir/inner', [400, undefined]],
    ['something that is missing', 'gone', 'new', [404, 'not-found']],
    ['a file to where it is', 'a.txt', 'a.txt', [200, true]],
    ['out of the workspace', 'a.txt', '../../outside/a.txt', [403, 'outside-workspace']],
    ['through a link out of the workspace', 'a.txt', 'link/a.txt', [403, 'outside-workspace']],
  ])('does not move %s', async (_case, from, to, expected) => {
    expect(await rename(`names/${from}`, `names/${to}`)).toEqual(expected)
    expect([text('names/a.txt'), text('names/b.txt'), text('names/dir/y')]).toEqual(['a', 'b', 'y'])
    expect(readdirSync(at('names'))).toEqual(['a.txt', 'b.txt', 'dir', 'empty', 'full', 'link'])
  })

  it('moves files, folders and links, and changes letter case alone', async () => {
    // On a disk that ignores letter case, `A.txt` already seems to exist, as the same file. The
    // rename has to recognise this as another spelling, or it would answer that the name is taken.
    expect(await rename('names/a.txt', 'names/A.txt')).toEqual([200, true])
    // The backslash is read as a separator, so the folder ends up as `moved` inside `empty`.
    expect(await rename('names/dir', 'names/empty\\moved')).toEqual([200, true])
    // Only the parent folder is resolved, so the link itself moves and its target stays as it was.
    expect(await rename('names/link', 'names/renamed')).toEqual([200, true])
    expect([text('names/A.txt'), text('names/empty/moved/y')]).toEqual(['a', 'y'])
    expect(readlinkSync(at('names/renamed'))).toBe(room.outside)
    expect(readdirSync(at('names'))).toEqual(['A.txt', 'b.txt', 'empty', 'full', 'renamed'])
  })
})

describe('delete', () => {
  // Takes a full path, unlike the wrappers above, because some tests delete places outside the
  // project.
  const remove = async (path: string) => outcome(await room.post('/api/fs/delete', { path }))

  it('leaves folders alone that hold another project, and so does a renaming', async () => {
    room.put({ 'project/apps/shop/x': '' })
    await room.services.settings.change({ projects: [room.project, at('apps/shop')].map((path) => ({ id: path, path })) })
    // `apps` is no project itself. It is refused because `apps/shop` below it is one.
    expect((await remove(at('apps')))[0]).toBe(403)
    expect((await room.post('/api/fs/rename', { oldPath: at('apps'), newPath: at('programs') })).status).toBe(403)
  })

  it('says so when the system keeps a file, alone or in its folder', async ({ skip }) => {
    room.put({ 'project/kept/a.txt': 'text' })
    // `+i` makes the file immutable and `-i` lifts that again. The result tells whether the
    // command worked, which usually takes root and a suitable disk.
    const lock = (sign: string) => spawnSync('chattr', [`${sign}i`, at('kept/a.txt')]).status === 0
    skip(!lock('+'), 'Only some users and disks can lock a file.')
    const answers = [await remove(at('kept/a.txt')), await remove(at('kept'))]
    // Unlocked before anything is compared: a failed expectation would otherwise leave a file that
    // the room cannot remove when it closes.
    lock('-')
    expect([...answers, text('kept/a.txt')]).toEqual([[403, 'os-permission'], [403, 'os-permission'], 'text'])
  })

  it('keeps what was written while the user was asked', async () => {
    room.put({ 'project/asked/deep/x': 'old' })
    // Fetches the state that stands for what the user saw when asked. The deletion sends it back,
    // and the server compares it with a newly read one.
    const ask = async () => (await (await room.get('/api/fs/state', { path: at('asked') })).json()).state
    const removeAsked = async (state: string) => outcome(await room.post('/api/fs/delete', { path: at('asked'), state }))
    const state = await ask()
    room.put({ 'project/asked/deep/x': 'new text' })
    expect([await removeAsked(state), text('asked/deep/x')]).toEqual([[409, 'changed'], 'new text'])
    // A state read after the change is accepted, so the refusal above was due to the old state
    // alone.
    expect(await removeAsked(await ask())).toEqual([200, true])
  })

  it('holds nobody up who knows that a program writes there, but for new files', async () => {
    room.put({ 'project/busy/x.log': '1', 'project/busy.log': '1' })
    // `names` asks for a state that ignores growing contents. The deletion need not repeat the
    // choice, since the server recognises the kind from the state it gets back.
    const ask = async (path: string) => (await (await room.get('/api/fs/state', { path: at(path), names: 'true' })).json()).state
    const removeAsked = async (path: string, state: string) => outcome(await room.post('/api/fs/delete', { path: at(path), state }))
    const [folder, file] = [await ask('busy'), await ask('busy.log')]
    // Both logs grow, but only the folder gains a new name, `plan`. That alone makes its deletion
    // fail, while the single log goes.
    room.put({ 'project/busy/x.log': '1 2', 'project/busy/plan': 'new', 'project/busy.log': '1 2' })
    expect([await removeAsked('busy', folder), await removeAsked('busy.log', file)]).toEqual([
      [409, 'changed'],
      [200, true],
    ])
    // Once `plan` is part of the known state, further growth of the log no longer stands in the
    // way.
    const known = await ask('busy')
    room.put({ 'project/busy/x.log': '1 2 3' })
    expect(await removeAsked('busy', known)).toEqual([200, true])
  })

  it('asks nothing of what git ignores, into which a program may write all the time', async () => {
    room.put({
      'project/web/.gitignore': 'cache\n*.log\n',
      'project/web/app/page': 'old',
      'project/web/app/cache/a/b': 'old',
      'project/web/app/x.log': 'old',
    })
    runTestGit(at('web'), 'init')
    const ask = async (path: string): Promise<string> => (await (await room.get('/api/fs/state', { path: at(path) })).json()).state
    // The first two places contain the tracked kind of file, `page`. The last three are ignored
    // themselves or lie in an ignored folder, and are asked about directly.
    const places = ['web', 'web/app', 'web/app/cache', 'web/app/cache/a', 'web/app/x.log']
    const states = await Promise.all(places.map(ask))
    room.put({ 'project/web/app/cache/a/b': 'new text', 'project/web/app/cache/c': 'new', 'project/web/app/x.log': 'new text' })
    expect(await Promise.all(places.map(ask))).toEqual(states)
    room.put({ 'project/web/app/page': 'new text' })
    const changed = await Promise.all(places.map(ask))
    // Changing `page` alters the state of the two folders above it and leaves the three ignored
    // places as they were.
    expect(changed.map((state, index) => state === states[index])).toEqual([false, false, true, true, true])
  })

  it('neither deletes nor moves the history of a repository', async () => {
    // An empty `HEAD` is enough, because the folder is refused for its name and not for what it
    // holds.
    room.put({ 'project/kept/.git/HEAD': '' })
    expect((await remove(at('kept/.git')))[0]).toBe(403)
    expect((await room.post('/api/fs/rename', { oldPath: at('kept/.git'), newPath: at('kept/other') })).status).toBe(403)
  })

  it('deletes whole folders, and of a link only the link', async () => {
    room.put({ 'project/old/deep/x': '', 'outside/stays.txt': '' })
    symlinkSync(room.outside, at('old/link'))
    symlinkSync(room.outside, at('outer-link'))
    // With a slash at the end, the system would take the path for the folder behind the link.
    // Still only the link may go, which `stays.txt` proves at the end.
    expect(await remove(at('outer-link/'))).toEqual([200, true])
    expect(await remove(at('old'))).toEqual([200, true])
    expect(await remove(at('old'))).toEqual([404, 'not-found'])
    expect(existsSync(at('old'))).toBe(false)
    expect(readdirSync(room.outside)).toEqual(['stays.txt'])
  })

  it('refuses projects and what holds them, home, chats and everything outside', async () => {
    // Home lies inside the project here, so nothing but the rule about home keeps it from being
    // deleted.
    const home = at('home')
    vi.stubEnv('HOME', home)
    const nested = at('packages/nested')
    const chats = room.services.workspace.chatsRoot
    room.put({ 'project/home/x': '', 'project/packages/nested/x': '', 'data/chats/2026-01-01/session-1/x': '' })
    await room.services.settings.change({ projects: [{ path: room.project }, { path: nested }, { path: room.disk }] })
    for (const path of [home, room.disk, room.project, nested, at('packages'), chats, join(room.disk, 'data')]) {
      // Only the status is compared, since the places are refused for different causes. The second
      // argument names the path in a failure message.
      expect((await remove(path))[0], path).toBe(403)
    }
    // With the whole disk as a project, `outside` would be part of the workspace. It has to be
    // dropped before the next line can expect a refusal.
    await room.services.settings.change({ projects: [{ path: room.project }] })
    expect(await remove(join(room.outside, 'stays.txt'))).toEqual([403, 'outside-workspace'])
    // The root of all chats is kept, but the folder of a single session may be deleted.
    expect(await remove(join(chats, '2026-01-01/session-1'))).toEqual([200, true])
    expect(existsSync(nested)).toBe(true)
    vi.unstubAllEnvs()
  })
})

describe('new folders', () => {
  it('come with their parents, in the workspace unless the user picked the place', async () => {
    room.put({ 'project/file': '' })
    const make = async (body: object) => outcome(await room.post('/api/fs/mkdir', body))
    const chat = join(room.services.workspace.chatsRoot, '2026-01-02/session-2')
    expect(await make({ path: chat })).toEqual([200, true])
    // Repeating the call succeeds, because a folder that already exists counts as made.
    expect(await make({ path: chat })).toEqual([200, true])
    expect(await make({ path: at('file') })).toEqual([400, 'not-directory'])
    // Here the parent is a file, so the system refuses the call itself. One line above, the name
    // is taken, and a second look shows that it is no folder.
    expect(await make({ path: at('file/below') })).toEqual([400, 'not-directory'])
    expect(await make({ path: join(room.outside, 'new') })).toEqual([403, 'outside-workspace'])
    expect(await make({ path: join(room.outside, 'new'), allowOutsideWorkspace: true })).toEqual([200, true])
    expect(lstatSync(join(room.outside, 'new')).isDirectory()).toBe(true)
  })

  // Goes through three steps: a missing folder is refused, `create` makes it but leaves the
  // current directory alone, and naming it again without `create` switches to it.
  it('become the working directory only when they are no new project', async () => {
    const direct = (body: object) => room.post('/api/morvalen/directory', body)
    const path = join(room.disk, 'fresh')
    expect(await outcome(await direct({ path }))).toEqual([404, 'not-found'])
    expect(await (await direct({ path, create: true })).json()).toEqual({ success: true, path, restarted: false })
    expect(room.services.workspace.currentDirectory()).toBe(room.project)
    expect((await direct({ path })).status).toBe(200)
    expect(room.services.workspace.currentDirectory()).toBe(path)
    // The folder lies outside the project, so this write passes only because the current directory
    // belongs to the workspace.
    expect(await outcome(await room.post('/api/fs/write', { path: join(path, 'a'), content: '' }))).toEqual([200, true])
  })
})
