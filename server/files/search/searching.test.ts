/*
 * Runs content search, file search and path ranking against real files on a temporary disk. Most
 * cases call the HTTP routes of a room, while the deadline, the output reader, the listing order
 * and the ranking are tested by direct calls. The room is built anew before each test and the
 * inner setup then fills a folder in it, so tests may add files without disturbing one another.
 * Expected places are written as path and line, in the order of the answer.
 */
import { execFileSync } from 'node:child_process'
import { chmodSync, symlinkSync } from 'node:fs'
import { delimiter, join } from 'node:path'
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import type { ContentSearchAnswer } from '../../../src/contract/files'
import { serveTestRoom, type TestRoom } from '../test-room'
import { searchContents } from './content-search'
import { listFiles } from './file-index'
import { createGrepReader, type FoundLine } from './grep-output'
import { rankPaths } from './rank-paths'

let room: TestRoom
beforeEach(async () => void (room = await serveTestRoom()))
afterEach(async () => {
  // The PATH of one test points into the room's disk, so it is put back before that disk is
  // deleted.
  vi.unstubAllEnvs()
  await room.close()
})

describe('search in files', () => {
  let folder: string
  // The folder travels in a header and is read at call time, because it is set only when the setup
  // below has run.
  const ask = (query: Record<string, string>) => room.get('/api/fs/find-in-files', query, { headers: { 'x-opencode-directory': folder } })
  const search = async (query: string, more = {}): Promise<ContentSearchAnswer> => (await ask({ query, ...more })).json()
  const places = async (query: string, more = {}) =>
    (await search(query, more)).matches.map((match) => `${match.relativePath}:${match.line}`)

  beforeEach(() => {
    folder = join(room.project, 'search')
    // The names and contents are chosen to be awkward: a path with a colon and a line break,
    // Windows line ends, a NUL byte that marks a file as binary, and Latin-1 bytes that are no
    // valid UTF-8 but still count as text.
    room.put({
      'project/search/a.txt': 'one Needle\r\ntwo\nneedle needle\n',
      'project/search/sub/strange: 1\n ü.txt': 'needle',
      'project/search/.env': 'needle',
      'project/search/.gitignore': 'ignored',
      'project/search/ignored/x.txt': 'needle',
      'project/search/.git/description': 'needle',
      'project/search/binary': 'needle\0',
      'project/search/latin.txt': Buffer.from('gr\xfc\xdfe \xff needle', 'latin1'),
      'project/search/options.txt': '--open-files-in-pager=touch x\n-e\na.b\naxb\n',
      'project/search/quotes.txt': `Marta’s “(pier)”\nMarta's "(pier)"\n`,
      'project/search/umlaut.txt': 'GRÜSSE 🙂 Grüße\n',
      'project/search/log.txt': 'buoy\n'.repeat(25),
      'project/search/sub/one.txt': 'buoy',
      'outside/x.txt': 'needle',
    })
    // The linked folder holds a needle too. It appears in none of the expected lists, so links
    // must not be followed.
    symlinkSync(room.outside, join(folder, 'outer'))
  })

  it('names the line and the spans', async () => {
    const { matches } = await search('needle')
    // "one " takes four characters, so the span is 4 to 10 with the end excluded. The carriage
    // return is not part of the text.
    expect(matches.find((match) => match.line === 1 && match.relativePath === 'a.txt')).toEqual({
      path: `${folder}/a.txt`,
      relativePath: 'a.txt',
      line: 1,
      text: 'one Needle',
      ranges: [{ start: 4, end: 10 }],
    })
    expect(matches.find((match) => match.line === 3)?.ranges).toEqual([
      { start: 0, end: 6 },
      { start: 7, end: 13 },
    ])
    // Spans count UTF-16 units: "GRÜSSE " is 7, the emoji 2 and the space 1, so the word starts at
    // 10. "GRÜSSE" itself is no match, as ß is not taken for SS.
    expect((await search('grüße')).matches[0]?.ranges).toEqual([{ start: 10, end: 15 }])
  })

  it('leaves out hidden, ignored and binary files, and repositories, unless told otherwise', async () => {
    const usual = ['a.txt:1', 'a.txt:3', 'latin.txt:1', 'sub/strange: 1\n ü.txt:1']
    expect(await places('needle')).toEqual(usual)
    expect(await places('needle', { includeHidden: 'true' })).toEqual(['.env:1', ...usual])
    // Each option opens one door only: ignored files appear here, but .env stays out, and .git
    // stays out in all three searches.
    expect(await places('needle', { respectGitignore: 'false' })).toEqual(['a.txt:1', 'a.txt:3', 'ignored/x.txt:1', ...usual.slice(2)])
  })

  // A capital in the query makes case count, so "Needle" finds one line only. The \S must survive
  // as it is, since \s would not match "a.b". Queries that begin with dashes have to arrive as
  // text and not as options of git, and straight quotes also find curly ones, but not the other
  // way round.
  it.each([
    ['Needle', {}, ['a.txt:1']],
    ['a.b', {}, ['options.txt:3']],
    ['A.B', { regex: 'true' }, []],
    ['a.b$', { regex: 'true' }, ['options.txt:3', 'options.txt:4']],
    ['\\bA\\Sb', { regex: 'true' }, []],
    ['\\ba\\Sb', { regex: 'true' }, ['options.txt:3', 'options.txt:4']],
    ['-e', {}, ['options.txt:2']],
    ['--open-files-in-pager=touch x', {}, ['options.txt:1']],
    ['two\nneedle', {}, []],
    [`Marta's "(pier)"`, {}, ['quotes.txt:1', 'quotes.txt:2']],
    ['“', {}, ['quotes.txt:1']],
    ['', {}, []],
  ])('takes %j as it is meant', async (query, options, expected) => {
    expect((await places(query, options)).filter((place) => !place.startsWith('.'))).toEqual(expected)
  })

  it('takes only quotes for quotes, also where git knows no UTF-8', async () => {
    // The script stands in for git and forces the C locale. It restores the old PATH first, or it
    // would start itself again and again.
    room.put({ 'bin/git': `#!/bin/sh\nexport PATH='${process.env.PATH}' LC_ALL=C\nexec git "$@"\n` })
    chmodSync(join(room.disk, 'bin/git'), 0o755)
    vi.stubEnv('PATH', `${join(room.disk, 'bin')}${delimiter}${process.env.PATH}`)
    // Compared byte by byte, the Ü in umlaut.txt would match as well, because its last byte in
    // UTF-8 is also the last byte of “.
    expect(await places('"')).toEqual(['quotes.txt:1', 'quotes.txt:2'])
  })

  it('explains a pattern that makes no sense', async () => {
    const answer = await ask({ query: "it's (", regex: 'true' })
    expect(answer.status).toBe(400)
    expect(await answer.json()).toEqual({ error: 'Missing closing parenthesis', reason: 'invalid-pattern' })
    // Without the regex option the same bracket is plain text and therefore valid.
    expect((await ask({ query: '(' })).status).toBe(200)
  })

  it('leaves room for others beside a file that is full of it', async () => {
    const { matches, more } = await search('buoy', { limit: '21' })
    // log.txt has 25 hits. 20 of them are shown, the 21st place goes to the other file, and 25 -
    // 20 leaves the 5 reported.
    expect([matches.length, matches.at(-1)?.relativePath, more]).toEqual([21, 'sub/one.txt', { 'log.txt': 5 }])
  })

  it('stops at the limit, and says so only when there is more', async () => {
    // There are four hits in all, so a limit of 3 cuts one off, while a limit of 4 is reached
    // exactly and must not be reported as a stop.
    expect(await search('needle', { limit: '3' })).toMatchObject({ stopped: 'limit', matches: { length: 3 } })
    expect((await search('needle', { limit: '4' })).stopped).toBeUndefined()
  })

  it('ends with what it found at the deadline, or when nobody waits any more', async () => {
    const slow = join(room.disk, 'slow')
    room.put({ 'slow/big.txt': `${'a'.repeat(1_000)}\n`.repeat(16_000) })
    // No line contains a "c", so the pattern has to try its many ways through 16,000 lines of
    // 1,000 letters and cannot finish within 100 ms.
    const options = { folder: slow, query: '(a|b|ab)*c', regex: true, includeHidden: false, respectGitignore: true, limit: 10 }
    const started = performance.now()
    expect(await searchContents(options, new AbortController().signal, 100)).toEqual({ matches: [], stopped: 'deadline' })
    expect(await searchContents(options, AbortSignal.timeout(100))).toEqual({ matches: [] })
    expect(performance.now() - started).toBeLessThan(10_000)
    // The pattern is an argument of the search process, so it vanishes from the process list once
    // that process has ended. Ending may take a moment, hence the polling.
    await expect.poll(() => execFileSync('ps', ['-eo', 'args'], { encoding: 'utf8' })).not.toContain(options.query)
  })

  it('shows 400 characters around the first match of a long line, however long it is', async () => {
    const line = `${'🙂'.repeat(2_000_000)}x needle ${'y'.repeat(3_000_000)} needle`
    room.put({ 'project/search/long.txt': `${line}\nneedle` })
    const matches = (await search('needle')).matches.filter((match) => match.relativePath === 'long.txt')
    expect(matches).toHaveLength(2)
    const { text, ranges, cutStart } = matches[0] ?? { text: '', ranges: [] }
    expect(cutStart).toBe(true)
    expect(text.length).toBeLessThanOrEqual(400)
    // With the u flag a halved emoji would not match, so this also proves that the cut never
    // splits a surrogate pair.
    expect(text).toMatch(/^(🙂)+x needle y+$/u)
    // The second needle lies three million characters further on, outside the excerpt, and so gets
    // no span.
    expect(ranges.map(({ start, end }) => text.slice(start, end))).toEqual(['needle'])
    expect(matches[1]).toMatchObject({ line: 2, text: 'needle' })
  })

  it('reads the same lines however the output is cut into pieces', () => {
    const mark = (text: string) => `\x1b[38;2;1;2;3m${text}\x1b[m`
    const output = Buffer.from(
      `a\0${1}\0\x1b[31m${mark('x')}\x1b[m y\nb\nc\x001${2}\0${'ü'.repeat(50_000)}${mark('x')}${'z'.repeat(70_000)}\nd\x003\0${mark('x')}\n`,
    )
    const read = (size: number) => {
      const lines: FoundLine[] = []
      const push = createGrepReader((line) => lines.push(line))
      for (let start = 0; start < output.length; start += size) push(output.subarray(start, start + size))
      return lines
    }
    const whole = read(output.length)
    expect(whole.map(({ path, line, ranges }) => [path, line, ranges])).toEqual([
      ['a', 1, [{ start: 5, end: 6 }]],
      ['b\nc', 12, [{ start: 100, end: 101 }]],
      ['d', 3, [{ start: 0, end: 1 }]],
    ])
    // These sizes make pieces end inside long lines, and may split a two-byte ü or an escape
    // sequence.
    for (const size of [1000, 4097, 65_536]) expect(read(size)).toEqual(whole)
  })
})

describe('search for files', () => {
  it('finds what git does not ignore, in nested repositories too', async () => {
    room.put({
      'project/repo/.gitignore': 'dist\n',
      'project/repo/src/use-store.ts': '',
      'project/repo/dist/use-store.js': '',
      'project/repo/.hidden/use-store.ts': '',
      'project/repo/.github/checks.yml': '',
      'project/repo/deleted/use-store.ts': '',
      'project/repo/inner/src/use-store.ts': '',
      'project/plain/use-store.ts': '',
      'project/plain/node_modules/use-store.ts': '',
    })
    for (const folder of ['repo', 'repo/inner']) room.git(join(room.project, folder), 'init', '-q')
    // Tracked files are listed even in hidden folders, which is why checks.yml is found below. The
    // deleted one is still in the index but gone from the disk, and must not be found.
    room.git(join(room.project, 'repo'), 'add', 'deleted', '.github')
    execFileSync('rm', ['-r', join(room.project, 'repo/deleted')])
    const find = async (folder: string, query: string, more = {}) =>
      (await room.get('/api/find/file', { directory: `${room.project}/${folder}`, query, ...more })).json()
    expect((await find('repo', 'usest')).sort()).toEqual(['inner/src/use-store.ts', 'src/use-store.ts'])
    expect(await find('plain', 'store')).toEqual(['use-store.ts'])
    expect(await find('repo', 'checks')).toEqual(['.github/checks.yml'])
    const hidden = { includeHidden: 'true' }
    const ignored = { respectGitignore: 'false' }
    expect((await find('repo', 'store', hidden)).sort()).toEqual(['.hidden/use-store.ts', 'inner/src/use-store.ts', 'src/use-store.ts'])
    expect((await find('repo', 'store', ignored)).sort()).toEqual(['dist/use-store.js', 'inner/src/use-store.ts', 'src/use-store.ts'])
    expect(await find('plain', 'store', ignored)).toContain('node_modules/use-store.ts')
    // Both paths have the same file name, so the shorter path wins the only place.
    expect(await find('repo', 'use-store', { limit: '1' })).toEqual(['src/use-store.ts'])
    expect(await find('repo', ' ')).toEqual([])

    const named = async (name: string) =>
      (await (await room.get('/api/fs/find-by-name', { name }, { headers: { 'x-opencode-directory': `${room.project}/repo/src` } })).json())
        .paths
    // This call wants the whole file name: neither its ending nor a path that leads to the file
    // will do.
    expect(await named('use-store.ts')).toEqual([`${room.project}/repo/src/use-store.ts`])
    expect(await named('store.ts')).toEqual([])
    expect(await named('../src/use-store.ts')).toEqual([])
  })

  it('looks into hidden folders after all others', async () => {
    const files = ['.a/1', '.a/deep/2', '.z/3', 'a/.b/4', 'm/5', 'm/deep/6', 'z/7']
    room.put(Object.fromEntries(files.map((file) => [`project/home/${file}`, ''])))
    const listed = (await listFiles(join(room.project, 'home'), { includeHidden: true })).files
    expect(listed.toSorted()).toEqual(files)
    // A hidden folder anywhere in the path counts, so a/.b/4 comes late too. The order among the
    // first three is left open.
    expect(listed.slice(0, 3).toSorted()).toEqual(['m/5', 'm/deep/6', 'z/7'])
  })

  // For "store" the scores are 95 for store.ts, 80 after the dash in use-store.ts, 70 inside
  // restored.ts and 60 for the folder name. "usst" skips letters but lands on a word start, which
  // is not counted as a gap.
  it.each([
    ['store', ['store.ts', 'src/use-store.ts', 'restored.ts', 'store/index.ts']],
    ['usst', ['src/use-store.ts']],
    ['src store', ['src/use-store.ts']],
    ['index', ['store/index.ts']],
    ['STORE.TS use', ['src/use-store.ts']],
    ['xyz', []],
    // As a keyboard writes it, while a Mac has put the accent after its letter.
    ['caf\u00e9', ['cafe\u0301.txt']],
  ])('ranks the paths for %j', (query, expected) => {
    expect(rankPaths(['restored.ts', 'src/use-store.ts', 'store/index.ts', 'store.ts', 'cafe\u0301.txt'], query)).toEqual(expected)
  })
})
