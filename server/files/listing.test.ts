/*
 * Drives the calls for listings, repositories, previews and the file manager over HTTP, against
 * real files and a real git. A fresh room is served before each test, which lays out its files
 * there and then asks through the room or a plain fetch. A preview takes two steps: a POST yields
 * a grant, and that grant stands in the address of each file loaded. The server runs in this
 * process, so stubbed variables reach it and have to be undone afterwards.
 */
import { chmodSync, mkdirSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs'
import { delimiter, join } from 'node:path'
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { findCheckout } from '../git/checkout'
import { serveTestRoom, type TestRoom } from './test-room'

let room: TestRoom
beforeEach(async () => void (room = await serveTestRoom()))
afterEach(() => room.close())
afterEach(() => void vi.unstubAllEnvs())

describe('folders', () => {
  // The directory is percent-encoded so that a name such as "ö list" passes through a header
  // unchanged. It counts only when the query has no `path`.
  const list = async (query: Record<string, string>, directory = room.project) =>
    (await room.get('/api/fs/list', query, { headers: { 'x-opencode-directory': encodeURIComponent(directory) } })).json()

  it('lists everything by name, also outside of the workspace', async () => {
    const folder = join(room.outside, 'ö list')
    mkdirSync(join(folder, 'dir'), { recursive: true })
    // Compared as plain text, "file 10" would come before "file 9". The empty files must still
    // report a size of 0.
    room.put({ 'outside/ö list/file 10': '0123', 'outside/ö list/file 9': '', 'outside/ö list/.hidden': '' })
    symlinkSync('dir', join(folder, 'to-dir'))
    // Following this link fails as missing, but describeEntry drops only what is no link. It
    // stays, neither file nor folder, and without a size.
    symlinkSync('gone', join(folder, 'to-nothing'))
    const entry = (name: string, isDirectory: boolean, isFile: boolean, isSymbolicLink: boolean, size?: number) => ({
      name,
      path: `${folder}/${name}`,
      isDirectory,
      isFile,
      isSymbolicLink,
      ...(size === undefined ? {} : { size }),
    })
    // There is no `mtimeMs`: the folder changed less than two seconds ago, so settledTime gives
    // undefined and JSON leaves the field out. A longer pause before the call would add it and
    // fail this comparison.
    expect(await list({}, folder)).toEqual({
      directory: folder,
      entries: [
        entry('.hidden', false, true, false, 0),
        entry('dir', true, false, false),
        entry('file 9', false, true, false, 0),
        entry('file 10', false, true, false, 4),
        entry('to-dir', true, false, true),
        entry('to-nothing', false, false, true),
      ],
    })
  })

  it('gives no path to a name that the application would take for that of another file', async () => {
    // Only the end of a name is trimmed for the check, so " lead" can be used while "notes "
    // can't.
    room.put({ 'project/names/notes': '', 'project/names/notes ': '', 'project/names/a\\b': '', 'project/names/ lead': '' })
    // Only here may a name be something else than text.
    if (process.platform === 'linux') writeFileSync(Buffer.concat([Buffer.from(`${room.project}/names/`), Buffer.from([0x66, 0xff])]), '')
    // The byte 0xff is no UTF-8, so the name is read with a replacement character in it. No file
    // is found under that name, and the entry appears in neither list.
    const { entries, unusableNames } = await list({ path: `${room.project}/names` })
    expect([entries.map((entry: { name: string }) => entry.name), unusableNames]).toEqual([
      [' lead', 'notes'],
      ['a\\b', 'notes '],
    ])
  })

  it('leaves out what git ignores', async () => {
    // By the rules alone, git names dist, a.log, ü.log, tracked.log and "a\b.log". The second
    // question, for tracked files, then brings tracked.log back. ":(top)" would be a pattern to
    // git if it weren't passed as "./:(top)".
    room.put({
      'project/repo/.gitignore': 'dist/\n*.log\n!kept.log\n',
      'project/repo/dist/x': '',
      'project/repo/a.log': '',
      'project/repo/kept.log': '',
      'project/repo/:(top)': '',
      'project/repo/ü.log': '',
      'project/repo/tracked.log': '',
      'project/repo/a\\b.log': '',
    })
    room.git(join(room.project, 'repo'), 'init', '-q')
    // Without `--force` git refuses to add a file that `*.log` covers.
    room.git(join(room.project, 'repo'), 'add', '--force', 'tracked.log')
    const { entries, unusableNames } = await list({ path: `${room.project}/repo`, respectGitignore: 'true' })
    expect(entries.map((entry: { name: string }) => entry.name)).toEqual([':(top)', '.gitignore', 'kept.log', 'tracked.log'])
    // "a\b.log" couldn't be used either, but ignored names are taken out before the unusable ones
    // are collected.
    expect(unusableNames).toBeUndefined()
    // Eight entries besides .git, less "a\b.log", which now counts as unusable.
    expect((await list({ path: `${room.project}/repo` })).entries).toHaveLength(7)
  })

  it('shows the files of a project that the repository of the home folder ignores, and is none of that', async () => {
    // Node takes the home folder from HOME on POSIX systems and from USERPROFILE on Windows.
    vi.stubEnv('HOME', room.disk)
    vi.stubEnv('USERPROFILE', room.disk)
    room.put({ '.gitignore': '*\n', 'project/letter.txt': 'Dear Ada\n', 'outside/editor/keys.lua': '' })
    const editor = join(room.outside, 'editor')
    room.git(room.disk, 'init', '-q')
    // The repository lies above this folder but tracks nothing in it yet, so it isn't its
    // checkout.
    expect(await findCheckout(editor)).toBeNull()
    room.git(room.disk, 'add', '--force', 'outside/editor/keys.lua')
    // One tracked file makes the difference: editor now belongs to the repository, project still
    // doesn't.
    expect([await findCheckout(room.project), (await findCheckout(editor))?.root]).toEqual([null, room.disk])
    // The tracked file may lie deeper: outside holds it only by way of editor.
    expect(await findCheckout(room.outside).then((checkout) => checkout?.root)).toBe(room.disk)
    room.put({ 'outside/agent/settings.json': '' })
    // A tracked file in a neighbouring folder doesn't help: agent has none of its own.
    expect(await findCheckout(join(room.outside, 'agent'))).toBeNull()
    // The rule `*` matches letter.txt too, yet neither this listing nor the search below may lose
    // it.
    const { entries } = await list({ path: room.project, respectGitignore: 'true' })
    expect(entries.map((entry: { name: string }) => entry.name)).toEqual(['letter.txt'])
    const found = await room.get('/api/fs/find-in-files', { query: 'Dear' }, { headers: { 'x-opencode-directory': room.project } })
    expect(await found.json()).toMatchObject({ matches: [{ relativePath: 'letter.txt' }] })
  })

  it('hides what the repository of the home folder ignores in a new folder', async () => {
    vi.stubEnv('HOME', room.disk)
    vi.stubEnv('USERPROFILE', room.disk)
    room.put({ '.gitignore': 'node_modules/\n', 'project/main.ts': '', 'project/node_modules/left/index.js': '' })
    room.git(room.disk, 'init', '-q')
    expect(await findCheckout(room.project)).toBeNull()
    // Once the repository tracks something, its rules hide node_modules in project, though nothing
    // in there is tracked.
    room.git(room.disk, 'add', '.gitignore')
    const { entries } = await list({ path: room.project, respectGitignore: 'true' })
    expect(entries.map((entry: { name: string }) => entry.name)).toEqual(['main.ts'])
    // `--cached` empties the index but leaves the file, and so the rules, on disk.
    room.git(room.disk, 'rm', '--cached', '.gitignore')
    expect(await findCheckout(room.project)).toBeNull()
    room.git(room.disk, 'add', '.gitignore')
    // With this setting the repository is no checkout even for the home folder itself, although it
    // tracks .gitignore again.
    room.git(room.disk, 'config', 'status.showUntrackedFiles', 'no')
    expect([await findCheckout(room.project), await findCheckout(room.disk)]).toEqual([null, null])
  })

  it('tells why a folder cannot be listed', async () => {
    room.put({ 'project/file': '' })
    // This isn't the usual sentence for "not-found", and refusal adds no `code` beside a sentence
    // of its own. toEqual would fail on one.
    expect(await list({ path: `${room.project}/gone` })).toEqual({ error: 'Directory not found', reason: 'not-found' })
    expect(await list({ path: `${room.project}/file` })).toMatchObject({ reason: 'not-directory' })
  })

  it('tells of many paths at once which are folders', async () => {
    room.put({ 'project/file': '' })
    // Each path comes back as it was asked, the first with its trailing slash. The relative one
    // fails without a known reason, so the field is absent.
    const paths = [`${room.project}/`, `${room.project}/gone`, `${room.project}/file`, 'relative']
    expect(await (await room.post('/api/fs/directory-stats', { paths })).json()).toEqual({
      results: [
        { path: paths[0], isDirectory: true, mtimeMs: expect.any(Number) },
        { path: paths[1], isDirectory: false, reason: 'not-found' },
        { path: paths[2], isDirectory: false, reason: 'not-directory' },
        { path: paths[3], isDirectory: false },
      ],
    })
    // The body is checked before any path is looked up, so too many are refused as a whole.
    expect((await room.post('/api/fs/directory-stats', { paths: Array(201).fill('/') })).status).toBe(400)
  })

  it('finds the repositories below a folder', async () => {
    // Three are found. a/inner lies within a repository already found, node_modules and .cache are
    // passed over, and the .git of the root itself isn't below it. Five levels down still counts,
    // as in 1/2/3/4/5, but 1/2/3/4/x/y is six.
    const files = [
      'a/.git/HEAD',
      'a/inner/.git/HEAD',
      'b/c/.git',
      'node_modules/d/.git',
      '.cache/e/.git',
      '1/2/3/4/5/.git',
      '1/2/3/4/x/y/.git',
      '.git/HEAD',
    ]
    room.put(Object.fromEntries(files.map((file) => [`project/many/${file}`, ''])))
    const root = `${room.project}/many`
    // Followed, this link would bring up "circle/a" and so on without end.
    symlinkSync('.', join(root, 'circle'))
    const answer = await room.get('/api/fs/git-dirs', { path: root, directory: root })
    expect(await answer.json()).toEqual({ repositories: ['1/2/3/4/5', 'a', 'b/c'].map((path) => ({ path: `${root}/${path}` })) })
  })
})

describe('previews', () => {
  const page = async (body: object, query = {}) => room.post('/api/fs/preview', body, query)
  // Encoded piece by piece: "#" and blanks become part of the name, while the slashes still part
  // the folders.
  const load = (grant: string, path: string) =>
    fetch(`http://127.0.0.1:${room.port}/api/fs/preview/${grant}${path.split('/').map(encodeURIComponent).join('/')}`)

  it('load what lies beside the page, and nothing else', async () => {
    const site = `${room.project}/site`
    room.put({
      'project/site/sub/page #1.html': '<script src="../a.js">',
      'project/site/a.js': 'a()',
      'project/site/.env': 'secret',
      'project/site/.git/config': 'secret',
      'project/other.txt': 'other',
      'outside/secret.txt': 'secret',
    })
    symlinkSync(room.outside, join(site, 'link'))
    // A plain name for a hidden folder: only the resolved path shows that it leads into .git.
    symlinkSync('.git', join(site, 'visible'))
    // `directory` widens the grant from the folder of the page to the whole site, which "../a.js"
    // needs.
    const { grant } = await (await page({ path: `${site}/sub/page #1.html` }, { directory: site })).json()

    const answer = await load(grant, `${site}/sub/page #1.html`)
    expect(await answer.text()).toContain('script')
    // A sandbox without `allow-same-origin` gives the page an origin of its own kind, equal to no
    // other. What it fetches from here then counts as foreign, hence the `*`.
    expect(Object.fromEntries(answer.headers)).toMatchObject({
      'content-type': 'text/html; charset=utf-8',
      'access-control-allow-origin': '*',
      'content-security-policy':
        'sandbox allow-scripts allow-forms allow-popups allow-popups-to-escape-sandbox allow-modals allow-downloads',
      'cache-control': 'no-store',
    })
    expect((await load(grant, `${site}/a.js`)).headers.get('content-type')).toBe('text/javascript; charset=utf-8')

    const refused = ['/.env', '/.git/config', '/visible/config', '/link/secret.txt', '/gone.js', '/../other.txt', '']
    for (const path of refused) expect((await load(grant, site + path)).status, path).toBeGreaterThanOrEqual(400)
    // fetch resolves a plain ".." before it sends anything. Written with %2F the dots reach the
    // server, which has to refuse them itself.
    const encoded = `http://127.0.0.1:${room.port}/api/fs/preview/${grant}${site}/sub%2F..%2F..%2Fother.txt`
    expect((await fetch(encoded)).status).toBe(404)
    // An unknown grant is answered with 403, a missing file under a valid one with 404.
    expect((await load('guessed', `${site}/a.js`)).status).toBe(403)

    // Without `directory` the grant ends at sub, and a.js lies one level above.
    const ownFolder = (await (await page({ path: `${site}/sub/page #1.html` })).json()).grant
    expect((await load(ownFolder, `${site}/a.js`)).status).toBe(404)
  })

  it('run nothing and load nothing from elsewhere when they are still', async () => {
    const site = `${room.project}/site`
    // The second link has an unquoted value, a line break, single quotes and a target of its own.
    // Browsers keep the first of two equal attributes, so a `target=_blank` put in front wins over
    // "_self".
    const links = `<a href="b.html">ü</a> <a class=x\n href='https://x.test' target="_self">`
    room.put({ 'project/site/still.html': `<script src="a.js"></script>${links}` })
    const { grant } = await (await page({ path: `${site}/still.html`, still: true })).json()
    const answer = await load(grant, `${site}/still.html`)
    expect(answer.headers.get('content-security-policy')).toMatch(
      /^sandbox allow-popups allow-popups-to-escape-sandbox; default-src 'self' data: 'unsafe-inline'; script-src 'none';/,
    )
    // What leads to the web leaves the frame.
    expect(await answer.text()).toContain(links.replace('<a class', '<a target=_blank class'))
  })

  it('keep their own encoding, unless they are in UTF-8 all the same', async () => {
    for (const [encoding, expected] of [
      ['latin1', 'iso-8859-1'],
      ['utf8', 'utf-8'],
    ] as const) {
      const path = `${room.project}/${encoding}.html`
      // In latin1 "ü" and "ß" are the bytes fc and df, which are no valid UTF-8, so the declared
      // encoding holds. In the other round the tag contradicts the bytes, and the header, which
      // browsers rank above the tag, has to say utf-8.
      writeFileSync(path, '<head><meta http-equiv="Content-Type" content="text/html; charset=iso-8859-1"></head>Grüße', encoding)
      const answer = await load((await (await page({ path })).json()).grant, path)
      expect(answer.headers.get('content-type')).toBe(`text/html; charset=${expected}`)
    }
  })

  it('find what is named from the top of their site, wherever that lies in the project', async () => {
    room.put({
      "project/ada's/index.html": 'home',
      "project/ada's/deep/a.html": `<a href='/'>Home</a> <script src=/deep/b.js></script> <img src="//x.test/c.png">`,
      "project/ada's/deep/b.js": 'b()',
      "project/ada's/inner/index.html": '<a href="/">Home</a> <script src="/c.js"></script>',
      "project/ada's/inner/c.js": 'c()',
      'outside/secret.txt': 'secret',
    })
    const path = `${room.project}/ada's/deep/a.html`
    const { grant } = await (await page({ path }, { directory: room.project })).json()
    const text = await (await load(grant, path)).text()
    // The pattern stops at an apostrophe, so whole addresses come out only when the one in "ada's"
    // is encoded.
    const addresses = [...text.matchAll(/(?:href|src)=["']?([^"' >]+)/g)].map(([, address]) => `http://127.0.0.1:${room.port}${address}`)
    // Taken off the list so that it isn't fetched. Its ending shows that an address on another
    // host was left as written.
    expect(addresses.pop()).toMatch(/\/\/x\.test\/c\.png$/)
    expect(await Promise.all(addresses.map(async (address) => (await fetch(address)).text()))).toEqual(['home', 'b()'])
    expect((await fetch(`${addresses[0]}../outside/secret.txt`)).status).toBe(404)
    // The page of an inner folder leads back to where its reader came from. Of one that is the top itself, all is found there.
    for (const [way, place, found] of [
      ["/ada's//inner/", 0, 'home'],
      ["/ada's/inner/", 1, 'c()'],
    ] as const) {
      // With the doubled slash the top stays at "ada's", and link 0 leads to its index.html. With
      // a single one inner is the top, and link 1 finds c.js there.
      const inner = await (await load(grant, room.project + way)).text()
      const link = [...inner.matchAll(/(?:href|src)="([^"]+)/g)][place]?.[1]
      expect(await (await fetch(`http://127.0.0.1:${room.port}${link}`)).text(), way).toBe(found)
    }
  })

  it('are granted only inside the workspace and the named folder', async () => {
    const path = `${room.project}/other.txt`
    room.put({ 'project/other.txt': '', 'project/site/a.js': '', 'outside/secret.txt': '' })
    // This folder holds the page but reaches beyond the workspace; the next one lies inside but
    // doesn't hold the page.
    expect((await page({ path }, { directory: '/' })).status).toBe(403)
    expect((await page({ path }, { directory: `${room.project}/site` })).status).toBe(403)
    expect((await page({ path: `${room.outside}/secret.txt` })).status).toBe(403)
  })
})

describe.runIf(process.platform === 'linux')('the file manager', () => {
  it('gets the path as one argument', async () => {
    const tools = join(room.disk, 'tools')
    const path = `${room.project}/a,b'$(touch x) ü.txt`
    room.put({ [path.slice(room.disk.length)]: '', 'tools/dbus-send': `#!/bin/sh\nprintf '%s\\n' "$@" > ${tools}/arguments\n` })
    chmodSync(join(tools, 'dbus-send'), 0o755)
    // In front, so that this dbus-send is found before an installed one.
    vi.stubEnv('PATH', `${tools}${delimiter}${process.env.PATH}`)
    // Without a screen the call would end in 501, as in the next test.
    vi.stubEnv('DISPLAY', ':99')
    expect((await room.post('/api/fs/reveal', { path })).status).toBe(200)
    const passed = readFileSync(join(tools, 'arguments'), 'utf8').trim().split('\n')
    // dbus-send parts the items of an array at commas, so a bare one would make two addresses of
    // "a,b". Hence %2C.
    expect(passed.at(-2)).toBe(`array:string:file://${room.project}/a%2Cb'%24(touch%20x)%20%C3%BC.txt`)
  })

  it('is missing on a machine without a screen', async () => {
    room.put({ 'project/other.txt': '' })
    // Either variable would do as a sign of a screen, so both have to be empty.
    vi.stubEnv('DISPLAY', '')
    vi.stubEnv('WAYLAND_DISPLAY', '')
    expect((await room.post('/api/fs/reveal', { path: `${room.project}/other.txt` })).status).toBe(501)
  })
})
