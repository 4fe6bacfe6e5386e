/*
 * Checks over HTTP what the stat, read and raw calls answer, and which paths they refuse. Before
 * each test a new room is served and kept in the shared variable; the test puts files and links on
 * the real disk, asks through the room, and compares status, headers and bytes. Afterwards the
 * room is closed, so nothing carries over from one test to the next. The first group is about the
 * border of the workspace, the second about how a single file is answered; between them the expiry
 * of grants is tested against a clock of its own.
 */
import { execFileSync } from 'node:child_process'
import { existsSync, mkdirSync, readdirSync, readlinkSync, renameSync, statSync, symlinkSync, truncateSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { createGrantTable, outsideFileGrants } from './grants'
import { serveTestRoom, type TestRoom } from './test-room'

let room: TestRoom
beforeEach(async () => void (room = await serveTestRoom()))
afterEach(() => room.close())

const readCalls = ['/api/fs/stat', '/api/fs/read', '/api/fs/raw']
/**
 * Uses up the body and expects JSON, so an answer can be passed here once and not be read again.
 * The reason is undefined where the answer names none.
 */
const failure = async (answer: Response) => ({ status: answer.status, reason: (await answer.json()).reason })
const outsideWorkspace = { status: 403, reason: 'outside-workspace' }

describe('the workspace', () => {
  // Runs after the outer hook, so the room is already there. The texts of the relative links count
  // from the folder of the link: "../outside" in the project leads to its sibling. The target of
  // "dangling-link" is never made, so its way out can only be seen by reading the link itself.
  beforeEach(() => {
    room.put({ 'outside/secret.txt': 'secret', 'project/src/a.txt': 'a' })
    symlinkSync(join(room.outside, 'secret.txt'), join(room.project, 'file-link'))
    symlinkSync('../outside', join(room.project, 'folder-link'))
    symlinkSync('../outside/nothing', join(room.project, 'dangling-link'))
    symlinkSync('src/a.txt', join(room.project, 'inner-link'))
  })

  // These are appended to the disk folder as plain text and not with join(), which would apply
  // ".." before the server sees it. The last case guards the comparison of folders: "project-2"
  // begins with "project", so without a separator after the folder name it would pass as lying
  // inside.
  it.each([
    ['the parent folder', 'project/../outside/secret.txt'],
    ['backslashes', 'project\\..\\outside\\secret.txt'],
    ['a link to a file', 'project/file-link'],
    ['a link to a folder', 'project/folder-link/secret.txt'],
    ['a link to nothing', 'project/dangling-link'],
    ['a missing file', 'outside/missing.txt'],
    ['a folder whose name begins like the project', 'project-2/x'],
  ])('refuses %s outside of it', async (_case, path) => {
    for (const call of readCalls) {
      // Only stat is asked without "optional" here, because with it a refusal becomes an ordinary
      // answer. For read the option excuses missing files alone, so a path outside has to stay a
      // 403, even "outside/missing.txt".
      const answer = await room.get(call, { path: `${room.disk}/${path}`, optional: String(call !== '/api/fs/stat') })
      expect(await failure(answer), call).toEqual(outsideWorkspace)
    }
    // With "optional" a file outside that exists and one that doesn't give the same answer, so
    // nobody learns from it what is there.
    expect(await (await room.get('/api/fs/stat', { path: `${room.disk}/${path}`, optional: 'true' })).json()).toEqual({ exists: false })
  })

  it('reads through links that stay inside', async () => {
    expect(await (await room.get('/api/fs/read', { path: `${room.project}/inner-link` })).text()).toBe('a')
  })

  it('has no keys for whoever only names a file, also behind a link with a harmless name', async () => {
    room.put({ 'project/.env': 'KEY=1' })
    symlinkSync('.env', join(room.project, 'notes.md'))
    // "named" skips the quick look at the disk and judges the place where the links end:
    // "notes.md" is refused because it leads to ".env". The refusal then shows as a missing file
    // because of "optional". The inner link proves that being a link is no reason for refusal.
    const named = async (name: string) =>
      (await room.get('/api/fs/stat', { path: `${room.project}/${name}`, optional: 'true', named: 'true' })).json()
    expect(await named('notes.md')).toEqual({ exists: false })
    expect(await named('inner-link')).toMatchObject({ isFile: true })
  })

  it('notices a folder that was exchanged for a link since it was last looked at', async () => {
    room.put({ 'project/swapped/secret.txt': 'harmless' })
    const path = `${room.project}/swapped/secret.txt`
    // This call makes the quick stat remember the folder as inside for five seconds, and the
    // exchange happens within that time. The folder outside has a "secret.txt" too, so a read that
    // relied on the earlier finding would succeed instead of failing for a missing file.
    expect((await room.get('/api/fs/stat', { path })).status).toBe(200)
    renameSync(join(room.project, 'swapped'), join(room.project, 'swapped-before'))
    symlinkSync(room.outside, join(room.project, 'swapped'))
    expect(await failure(await room.get('/api/fs/read', { path }))).toEqual(outsideWorkspace)
    expect(await failure(await room.post('/api/fs/write', { path, content: 'x' }))).toEqual(outsideWorkspace)
  })

  it('opens single files outside to whoever picked them or holds their grant', async () => {
    const path = `${room.outside}/secret.txt`
    room.put({ 'outside/other.txt': 'other' })
    const { grant } = outsideFileGrants.issue(path)
    const status = async (query: Record<string, string>) => (await room.get('/api/fs/raw', query)).status
    expect(await status({ path, allowOutsideWorkspace: 'true' })).toBe(200)
    const isReadOnly = async (file: string) =>
      (await (await room.get('/api/fs/stat', { path: file, allowOutsideWorkspace: 'true' })).json()).isReadOnly
    // The project may be changed, so its isReadOnly is undefined and drops out of the JSON. Only
    // the file outside carries the mark.
    expect([await isReadOnly(path), await isReadOnly(room.project)]).toEqual([true, undefined])
    expect(await status({ path, outsideFileGrant: grant })).toBe(200)
    // A grant holds for the one path it was issued for, not for its neighbours in the same folder.
    expect(await status({ path: `${room.outside}/other.txt`, outsideFileGrant: grant })).toBe(403)
    expect(await status({ path, outsideFileGrant: 'guessed' })).toBe(403)
  })

  it('does not include folders that a repository merely calls its worktrees', async () => {
    const repository = join(room.disk, 'claims')
    room.put({
      'claims/.git/worktrees/x/gitdir': `${room.outside}/.git\n`,
      'claims/.git/worktrees/x/commondir': '../..\n',
      'claims/.git/worktrees/x/HEAD': 'ref: refs/heads/x\n',
      'outside/secret.txt': 'secret',
    })
    room.git(repository, 'init', '-q')
    // Makes sure that git itself believes the claim. Otherwise the refusal below could merely come
    // from files that git doesn't accept as a worktree.
    expect(room.git(repository, 'worktree', 'list')).toContain(room.outside)
    const { settings } = room.services
    const { projects } = settings.read()
    await settings.change({ projects: [...(projects as []), { id: 'claims', path: repository }] })
    expect(await failure(await room.get('/api/fs/read', { path: `${room.outside}/secret.txt` }))).toEqual(outsideWorkspace)
    await settings.change({ projects })
  })

  it.each([
    ['a project', 'project'],
    ['the home folder', '.'],
  ])('lets new projects and worktrees be changed at once when the server was started in %s', async (_name, place) => {
    const { workspace, settings } = room.services
    vi.stubEnv('HOME', room.disk)
    workspace.setCurrentDirectory(join(room.disk, place))
    const repository = join(room.disk, 'repository')
    const worktree = join(room.disk, 'elsewhere/worktree')
    mkdirSync(repository)
    room.git(repository, 'init', '-q')
    // The worktree below gets its branch from a commit, so the repository needs one, even if it is
    // empty.
    room.git(repository, 'commit', '-qm', 'first', '--allow-empty')
    const write = async (folder: string) => (await room.post('/api/fs/write', { path: `${folder}/a.txt`, content: 'a' })).status
    // In the second case the repository lies below the home folder in which the server was
    // started. That alone must not open it: it becomes writable only once it is among the
    // projects.
    expect(await write(repository)).toBe(403)
    await settings.change({ projects: [{ path: room.project }, { path: repository }] })
    expect(await write(repository)).toBe(200)
    await wait(300)
    room.git(repository, 'worktree', 'add', '-q', worktree)
    // The worktree lies outside the repository and the settings haven't changed since, so the
    // server has to learn of it from git's own records.
    expect(await write(worktree)).toBe(200)
    vi.unstubAllEnvs()
  })
})

it('lets grants expire', () => {
  let now = 0
  const grants = createGrantTable(1000, () => now)
  const { grant, expiresAt } = grants.issue('/a')
  expect(expiresAt).toBe(1000)
  expect(grants.find(grant)).toBe('/a')
  // The end is exclusive: a grant issued at 0 for 1000 is good until 999 and gone at 1000, the
  // very moment that expiresAt names.
  now = 1000
  expect(grants.find(grant)).toBeNull()
})

describe('one file', () => {
  const read = (path: string, query = {}) => room.get('/api/fs/read', { path: `${room.project}/${path}`, ...query })

  it('tells size and time of change exactly', async () => {
    room.put({ 'project/times.txt': 'äö' })
    const { mtimeMs } = statSync(join(room.project, 'times.txt'))
    // The doubled slash, "src/.." and the slash at the end are all resolved before the disk is
    // asked, and the answer carries the cleaned path. The size counts bytes: two letters of two
    // bytes each in UTF-8 make 4.
    const stat = await (await room.get('/api/fs/stat', { path: `${room.project}//src/../times.txt/` })).json()
    expect(stat).toEqual({ path: `${room.project}/times.txt`, isFile: true, size: 4, mtimeMs })
  })

  it('tells a folder, a missing file and a relative path apart', async () => {
    room.put({ 'project/src/a.txt': 'a' })
    expect(await failure(await read('src'))).toEqual({ status: 400, reason: 'is-directory' })
    expect(await (await read('gone.txt')).json()).toMatchObject({ error: 'File not found', reason: 'not-found' })
    // A file stands where a folder would have to be. The system reports this with another error
    // than a missing name, yet it has to count as missing.
    expect((await read('src/a.txt/below')).status).toBe(404)
    expect((await room.get('/api/fs/read', { path: 'src/a.txt' })).status).toBe(400)
    expect((await read('gone.txt', { optional: 'true' })).status).toBe(204)
    const stat = await room.get('/api/fs/stat', { path: `${room.project}/gone.txt`, optional: 'true' })
    expect(await stat.json()).toEqual({ exists: false })
  })

  it('reads the bytes as they are, whatever the name', async () => {
    const names = ['100%.txt', 'a&b=c#d?.txt', 'ü ñ 漢 🙂.txt', `'";$(x).txt`, '-rf', 'line\nbreak', 'x'.repeat(255)]
    // A byte order mark, two bytes that are not valid UTF-8, and a Windows line end. Decoding to
    // text and back would lose or replace some of them, which is why the answer is compared as
    // bytes.
    const bytes = new Uint8Array([0xef, 0xbb, 0xbf, 0x67, 0xfc, 0xff, 0x0d, 0x0a])
    for (const name of names) {
      room.put({ [`project/strange/${name}`]: bytes })
      expect(new Uint8Array(await (await read(`strange/${name}`)).arrayBuffer()), name).toEqual(bytes)
    }
  })

  it('answers an unchanged file without its text', async () => {
    room.put({ 'project/cached.txt': 'one' })
    const first = await read('cached.txt')
    const again = () =>
      room.get('/api/fs/read', { path: `${room.project}/cached.txt` }, { headers: { 'if-none-match': first.headers.get('etag') ?? '' } })
    expect((await again()).status).toBe(304)
    // The new text is as long as the old one, so a tag made of the size alone would wrongly answer
    // 304 again.
    room.put({ 'project/cached.txt': 'two' })
    expect(await (await again()).text()).toBe('two')
  })

  it('opens no pipes and devices', async () => {
    // Opening a pipe to read normally waits until somebody writes, and "/dev/zero" never ends.
    // Either could hold a call forever, so both must be refused for what they are; the second is
    // asked with leave to go outside, so that the border isn't the reason.
    execFileSync('mkfifo', [join(room.project, 'pipe')])
    expect((await read('pipe')).status).toBe(400)
    expect((await room.get('/api/fs/raw', { path: '/dev/zero', allowOutsideWorkspace: 'true' })).status).toBe(400)
  })

  it('reads no endless text, and parts of files of any size', async () => {
    const size = 6 * 1024 ** 3
    room.put({ 'project/huge.bin': '' })
    // Sets the length without writing the content, which takes hardly any room where the file
    // system supports holes. At 6 GiB the offsets also exceed 32 bits.
    truncateSync(join(room.project, 'huge.bin'), size)
    expect(await failure(await read('huge.bin'))).toEqual({ status: 413, reason: 'too-large' })
    const end = await room.get('/api/fs/raw', { path: `${room.project}/huge.bin` }, { headers: { range: 'bytes=-3' } })
    expect(end.headers.get('content-range')).toBe(`bytes ${size - 3}-${size - 1}/${size}`)
    expect((await end.arrayBuffer()).byteLength).toBe(3)

    const whole = await room.get('/api/fs/raw', { path: `${room.project}/huge.bin` })
    expect(whole.headers.get('content-length')).toBe(String(size))
    await whole.body?.cancel()
    // The file is closed some time after the cancelled body, so this asks repeatedly instead of
    // once.
    await expect.poll(() => openFiles('huge.bin')).toEqual([])
  })

  // For ten bytes, an end past the last one is cut to 9, and a suffix longer than the file means
  // all of it. A range without a single byte in the file gives 416. Reversed, multiple or unknown
  // ranges are ignored, and the whole file comes with 200.
  it.each([
    ['bytes=0-3', 206, '0123', 'bytes 0-3/10'],
    ['bytes=7-', 206, '789', 'bytes 7-9/10'],
    ['bytes=8-99', 206, '89', 'bytes 8-9/10'],
    ['bytes=-4', 206, '6789', 'bytes 6-9/10'],
    ['bytes=-99', 206, '0123456789', 'bytes 0-9/10'],
    ['bytes=10-', 416, '', 'bytes */10'],
    ['bytes=-0', 416, '', 'bytes */10'],
    ['bytes=5-2', 200, '0123456789', null],
    ['bytes=0-1,4-5', 200, '0123456789', null],
    ['lines=1-2', 200, '0123456789', null],
  ])('answers the range %s', async (range, status, text, contentRange) => {
    room.put({ 'project/digits.txt': '0123456789' })
    const answer = await room.get('/api/fs/raw', { path: `${room.project}/digits.txt` }, { headers: { range } })
    expect([answer.status, await answer.text(), answer.headers.get('content-range')]).toEqual([status, text, contentRange])
  })

  it('streams a large file unchanged', async () => {
    // The pattern repeats every 251 bytes, which doesn't divide evenly into the usual block sizes,
    // so a lost or swapped block would show.
    const bytes = Uint8Array.from({ length: 3_000_001 }, (_, index) => (index * 7919) % 251)
    room.put({ 'project/large.bin': bytes })
    const answer = await room.get('/api/fs/raw', { path: `${room.project}/large.bin` })
    expect(Buffer.from(await answer.arrayBuffer()).equals(bytes)).toBe(true)
  })

  it.each([
    ['photo.png', '\xff\xd8\xff\xe0', 'image/jpeg'],
    ['page.HTML', '<p>', 'text/html; charset=utf-8'],
    ['program.ts', 'let a', 'text/plain; charset=utf-8'],
    ['film.ts', 'G\0\0', 'video/mp2t'],
    ['Makefile', 'all:', 'text/plain; charset=utf-8'],
    ['program', '\x7fELF\0', 'application/octet-stream'],
    ['sound.flac', 'fLaC\0', 'audio/flac'],
  ])('names the media type of %s', async (name, content, type) => {
    // Latin-1 turns each character into one byte. As UTF-8, "\xff" would become two, and the
    // picture would no longer be known by its first bytes.
    room.put({ [`project/${name}`]: Buffer.from(content, 'latin1') })
    const answer = await room.get('/api/fs/raw', { path: `${room.project}/${name}` })
    expect(answer.headers.get('content-type')).toBe(type)
    expect(answer.headers.get('content-security-policy')).toBe('sandbox')
    expect(answer.headers.get('x-content-type-options')).toBe('nosniff')
  })

  it('shows no drawing that would stop the window', async () => {
    // In the first drawing the group contains a use of itself, so drawing it would never end. In
    // the second nothing has the id "a". A download isn't drawn, so it is let through.
    room.put({ 'project/a.svg': '<svg><g id="a"><use href="#a"/></g></svg>', 'project/b.svg': '<svg><use href="#a"/></svg>' })
    const status = async (name: string, query = {}) => (await room.get('/api/fs/raw', { path: `${room.project}/${name}`, ...query })).status
    expect([await status('a.svg'), await status('a.svg', { download: 'true' }), await status('b.svg')]).toEqual([415, 200, 200])
  })

  it('leaves no file to pages of other origins', async () => {
    room.put({ 'project/icon.svg': '<svg/>', 'project/secrets.js': 'key = 1' })
    const policy = async (name: string) => {
      return (await room.get('/api/fs/raw', { path: `${room.project}/${name}` })).headers.get('cross-origin-resource-policy')
    }
    expect([await policy('icon.svg'), await policy('secrets.js')]).toEqual(['same-origin', 'same-origin'])
  })

  it('names a download so that no name can break the header', async () => {
    mkdirSync(join(room.project, 'downloads'))
    room.put({ 'project/downloads/a"b\r\nX: ü.txt': '' })
    const answer = await room.get('/api/fs/raw', { path: `${room.project}/downloads/a"b\r\nX: ü.txt`, download: 'true' })
    // The plain name replaces quotes, line breaks and letters beyond ASCII with "_", while the
    // second one keeps them percent-encoded: the line break becomes %0D%0A and can't begin a
    // header of its own.
    expect(answer.headers.get('content-disposition')).toBe(
      `attachment; filename="a_b__X: _.txt"; filename*=UTF-8''a%22b%0D%0AX%3A%20%C3%BC.txt`,
    )
  })
})

/** Files of this name that this process holds open, where the system tells. */
function openFiles(name: string): string[] {
  const descriptors = existsSync('/proc/self/fd') ? readdirSync('/proc/self/fd') : []
  const files = descriptors.map((descriptor) => {
    try {
      return readlinkSync(`/proc/self/fd/${descriptor}`)
    } catch {
      // The list also holds the descriptor with which the folder itself was read. It is closed by
      // now, so its link can't be followed.
      return ''
    }
  })
  return files.filter((file) => file.endsWith(name))
}
