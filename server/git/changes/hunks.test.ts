/*
 * Drives the HTTP routes for reading a diff and applying one hunk against real repositories, each
 * test in a room of its own. Hunks come from the diff route or from git's own patch, go back as
 * text with an action, and the index and the disk are then looked at through git and the file
 * system. The first test applies one random hunk in each of many files and compares the outcome
 * with `git add`, `reset` and `checkout --patch` run on a copy. The others cover what that
 * comparison leaves out: renames, new files, links, other encodings, filters, and hunks that have
 * moved or have a twin.
 */
import { execFileSync } from 'node:child_process'
import { chmodSync, cpSync, existsSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { GitDiff } from '../../../src/contract/git-changes'
import type { HunkAction } from '../../../src/contract/git-hunks'
import type { TestRoom } from '../../files/test-room'
import { serveGitRoom } from '../test-repositories'

let room: TestRoom

/** What people set for their terminal. Nothing of it may change what is staged here, least of all their lines. */
const userSettings = `
[apply]
  whitespace = fix
  ignoreWhitespace = change
[color]
  ui = always
  diff = always
[diff]
  noprefix = true
  context = 1
  suppressBlankEmpty = true
  external = /bin/false
  wsErrorHighlight = all
`

// The settings lie beside the project folder, not in it, so that they never show up there as an
// untracked file.
beforeEach(async () => {
  room = await serveGitRoom()
  room.put({ 'user-settings': userSettings })
  vi.stubEnv('GIT_CONFIG_GLOBAL', join(room.disk, 'user-settings'))
  git('init', '--initial-branch=main')
})
afterEach(() => {
  vi.unstubAllEnvs()
  return room.close()
})

/**
 * Without `core.quotePath=false` git would write "ü" in a path as octal escapes, and the names
 * compared below would not match.
 */
const git = (...args: string[]) => room.git(room.project, '-c', 'core.quotePath=false', ...args)
const place = (path: string) => join(room.project, path)

/**
 * Splits before each line that starts with "@@ " and drops the first part, the head of the patch.
 * Each hunk keeps its header and line ends, as `apply` sends it back unchanged. A diff without
 * hunks gives an empty list.
 */
async function readHunks(path: string, query: Record<string, string> = {}): Promise<string[]> {
  const { body } = await room.call<GitDiff>('GET', '/api/git/diff', { directory: room.project, path, ...query })
  return body.diff.split(/(?<=\n)(?=@@ )/).slice(1)
}

/**
 * `hasTwin` tells the server that the list showed another hunk with the same lines, so a match by
 * lines alone is not enough.
 */
async function apply(path: string, hunk: string, action: HunkAction, from?: string, hasTwin = false) {
  return room.call<{ success?: boolean }>('POST', '/api/git/apply-hunk', { directory: room.project }, { path, from, hunk, hasTwin, action })
}

// ---- beside git's own questions, one for each hunk

/** The same numbers in every run. */
function createDice(seed: number) {
  // `Math.imul` keeps the product to 32 bits and `>>> 0` makes the sum unsigned, so the quotient
  // stays below 1 and the result below `sides`. Seed 5 gives state 1222621274, about 0.285 of the
  // range, so a first `dice(4)` is 1.
  let state = seed
  return (sides: number) => {
    state = (Math.imul(state, 1_103_515_245) + 12_345) >>> 0
    return Math.floor((state / 2 ** 32) * sides)
  }
}

/**
 * Several of these look like parts of a patch: "-- a" taken out reads "--- a", and "++ b" put in
 * reads "+++ b". U+2028 and a lone carriage return end a line for a JavaScript regular expression,
 * but not for git.
 */
const words = ['}', '', '  return x', 'a\tb', 'ünï ✓ 漢字', '@@ -1 +1 @@', '-- a', '++ b', '\u2028', 'x\ry', ' ']
const names = ['plain.txt', 'with space.txt', 'ü "q".txt', '-f.txt', 'b/a/b.txt', 'tab\there.txt']

function writeRandomFile(dice: ReturnType<typeof createDice>): { before: string; after: string } {
  const end = dice(4) === 0 ? '\r\n' : '\n'
  const line = () => words[dice(words.length)]!
  // Few different lines, so that every hunk would fit in many places.
  const lines = Array.from({ length: 5 + dice(60) }, line)
  const changed = [...lines]
  // One to five edits, each taking out up to two lines and putting in up to two random ones and
  // "new". As "new" is not among the words, the file is sure to differ from before.
  for (let count = 1 + dice(5); count > 0; count--)
    changed.splice(dice(changed.length), dice(3), ...Array.from({ length: dice(3) }, line), 'new')
  const write = (all: string[]) => all.join(end) + (dice(4) === 0 ? '' : end)
  // About one file in twelve ends up empty, which is a change of its content and not a deletion.
  return { before: write(lines), after: dice(12) === 0 ? '' : write(changed) }
}

/**
 * The command of git that asks about each hunk and does the same as the action.
 */
const oracles: Record<HunkAction, string[]> = { stage: ['add', '--patch'], unstage: ['reset', '--patch'], revert: ['checkout', '--patch'] }

test.each(Object.keys(oracles) as HunkAction[])(
  'one hunk of each of many files: "%s" leaves what git itself leaves',
  async (action) => {
    // The lengths 5, 7 and 6 give each action a sequence of its own that stays the same from run
    // to run.
    const dice = createDice(action.length)
    // Three digits in front make the folders sort as they are counted, and the first four
    // characters of a path, as "103/", name one file.
    const files = Array.from({ length: 70 }, (_, index) => ({
      path: `${100 + index}/${names[index % names.length]}`,
      ...writeRandomFile(dice),
    }))
    room.put(Object.fromEntries(files.map(({ path, before }) => [`project/${path}`, before])))
    git('add', '.')
    git('commit', '--message=First')
    for (const [index, { path, after }] of files.entries()) {
      // Files 0, 17, 34, 51 and 68 are deleted. None of them leaves 1 when divided by 13, so
      // `chmodSync` below never meets a missing file.
      if (index % 17 === 0) rmSync(place(path))
      else writeFileSync(place(path), after)
      if (index % 13 === 1) chmodSync(place(path), 0o755)
    }
    const isStaged = action === 'unstage'
    if (isStaged) git('add', '.')
    // Copied with its `.git` before any hunk is applied, so that both start from the same index
    // and files.
    const twin = join(room.disk, 'twin')
    cpSync(room.project, twin, { recursive: true })

    const answers: string[] = []
    // Git puts quotes around names with a tab or a quote in them. Without these the folder number
    // directly follows the mode, where it is looked for below.
    const modes = git('diff', '--summary', ...(isStaged ? ['--cached'] : [])).replaceAll('"', '')
    const paths = git('diff', '--name-only', '-z', ...(isStaged ? ['--cached'] : []))
      .split('\0')
      .filter(Boolean)
    // All at once: a question for each of them would take longer than the rest of this test.
    const plain = ['--no-ext-diff', '--no-color', '--unified=3', '--src-prefix=a/', '--dst-prefix=b/']
    const patches = git('-c', 'diff.suppressBlankEmpty=false', 'diff', ...plain, ...(isStaged ? ['--cached'] : [])).split(
      /^(?=diff --git )/m,
    )
    // Patches and paths are matched by position, so a wrong split has to fail here and not as a
    // puzzling difference later.
    expect(patches).toHaveLength(paths.length)
    for (const [index, path] of paths.entries()) {
      const hunks = patches[index]!.split(/(?<=\n)(?=@@ )/).slice(1)
      const chosen = dice(hunks.length)
      // Git asks about a changed mode before the hunks of that file. Without this "n" the answers
      // after it would all move by one question.
      if (modes.includes(`mode change 100644 => 100755 ${path.slice(0, 4)}`)) answers.push('n')
      answers.push(...hunks.map((_, index) => (index === chosen ? 'y' : 'n')))
      if (hunks.length > 0) expect(await apply(path, hunks[chosen]!, action), path).toMatchObject({ status: 200 })
    }
    // One run takes the answers for all files in the order of the diff. It gets no user settings,
    // so that they can't bend what is compared with.
    execFileSync('git', oracles[action], {
      cwd: twin,
      input: `${answers.join('\n')}\n`,
      stdio: 'pipe',
      env: { ...process.env, GIT_CONFIG_GLOBAL: '/dev/null' },
    })

    // Covers modes, content hashes and paths of the index at once. The files on the disk are
    // compared after it, with null for a missing one, so that a deleted file differs from an empty
    // one.
    expect(git('ls-files', '--stage')).toBe(room.git(twin, '-c', 'core.quotePath=false', 'ls-files', '--stage'))
    for (const { path } of files) {
      const read = (folder: string) => (existsSync(join(folder, path)) ? readFileSync(join(folder, path), 'latin1') : null)
      expect(read(room.project), path).toBe(read(twin))
    }
  },
  180_000,
)

// ---- what those questions don't reach

const numbers = (...changes: [number, string][]) => {
  // Forty lines, each its own number, so a hunk fits in one place only. Changes count from 1: `[5,
  // 'five']` replaces the line "5".
  const lines = Array.from({ length: 40 }, (_, index) => `${index + 1}`)
  for (const [line, text] of changes) lines[line - 1] = text
  return `${lines.join('\n')}\n`
}

test('a hunk of a renamed file goes out of the index without the new name', async () => {
  room.put({ 'project/old.txt': numbers() })
  git('add', '.')
  git('commit', '--message=First')
  git('mv', 'old.txt', 'new.txt')
  writeFileSync(place('new.txt'), numbers([5, 'five'], [30, 'thirty']))
  git('add', '.')
  const [first] = await readHunks('new.txt', { from: 'old.txt', staged: 'true' })
  expect(await apply('new.txt', first!, 'unstage', 'old.txt')).toMatchObject({ status: 200 })
  expect([git('ls-files'), git('show', ':new.txt')]).toEqual(['new.txt\n', numbers([30, 'thirty'])])
})

test('the only hunk of a new file is the file: it is staged with its mode, or deleted', async () => {
  git('commit', '--allow-empty', '--message=First')
  room.put({ 'project/run.sh': 'echo\n', 'project/deep/er/gone.txt': 'x' })
  chmodSync(place('run.sh'), 0o755)
  expect(await apply('run.sh', (await readHunks('run.sh'))[0]!, 'stage')).toMatchObject({ status: 200 })
  expect(git('ls-files', '--stage')).toMatch(/^100755 .*run\.sh\n$/)
  expect(await apply('deep/er/gone.txt', (await readHunks('deep/er/gone.txt'))[0]!, 'revert')).toMatchObject({ status: 200 })
  // With its last file gone, the empty folders above it have to go too.
  expect(existsSync(place('deep'))).toBe(false)

  // Of a link git keeps where it leads, also to a folder.
  room.put({ 'project/folder/a.txt': 'a' })
  symlinkSync('folder', place('way to it'))
  expect(await apply('way to it', (await readHunks('way to it'))[0]!, 'stage')).toMatchObject({ status: 200 })
  expect([git('diff', '--name-only'), git('show', ':way to it')]).toEqual(['', 'folder'])
})

test('bytes that are no text stay as they are', async () => {
  const latin = (text: string) => Buffer.from(text, 'latin1')
  room.put({ 'project/a.txt': latin('é\n1\n2\n3\n4\n') })
  git('add', '.')
  git('commit', '--message=First')
  // The "é" is context of the changed line, so its single byte 0xe9, which is not valid UTF-8, has
  // to find its way back as well for the hunk to fit.
  writeFileSync(place('a.txt'), latin('é\n1\n2\nü\n4\n'))
  expect(await apply('a.txt', (await readHunks('a.txt'))[0]!, 'stage')).toMatchObject({ status: 200 })
  expect(git('diff')).toBe('')
})

test('a table as Excel saves it in Germany is shown with its letters, and its changes are staged and taken back one by one', async () => {
  // In these bytes "ü" is 0xfc, and "€" 0x80.
  const table = (first: string, last: string) =>
    Buffer.from(`Name;Preis\r\n${first}\r\n${'Stra\xdfe;1 \x80\r\n'.repeat(20)}${last}\r\n`, 'latin1')
  const [path, written] = ['Übersicht.csv', table('M\xfcller;3 \x80', 'K\xf6ln;4 \x80')]
  room.put({ [`project/${path}`]: table('Maier;2 \x80', 'Bonn;1 \x80') })
  git('add', '.')
  git('commit', '--message=First')
  writeFileSync(place(path), written)
  const [first, last] = await readHunks(path)
  // The dot stops before a carriage return, so the line ends don't show up in these matches.
  expect([first, last].map((hunk) => hunk?.match(/^[-+].*/gm))).toEqual([
    ['-Maier;2 €', '+Müller;3 €'],
    ['-Bonn;1 €', '+Köln;4 €'],
  ])
  expect(await apply(path, first!, 'stage')).toMatchObject({ status: 200 })
  expect(await readHunks(path, { staged: 'true' })).toEqual([first])
  expect(await apply(path, last!, 'revert')).toMatchObject({ status: 200 })
  expect(readFileSync(place(path))).toEqual(table('M\xfcller;3 \x80', 'Bonn;1 \x80'))
  expect(git('diff', '--name-only')).toBe('')
})

test('what a filter keeps out of git does not get there with a hunk', async () => {
  room.put({ 'project/.gitattributes': '*.txt filter=strip\n', 'project/a.txt': numbers(), 'project/b.txt': numbers() })
  git('config', 'filter.strip.clean', 'sed s/hunter2/PASSWORD/')
  git('add', '.')
  git('commit', '--message=First')
  writeFileSync(place('a.txt'), numbers([5, 'hunter2'], [30, 'thirty']))
  writeFileSync(place('b.txt'), numbers([5, 'five']))
  room.put({ 'project/new.txt': 'hunter2\n' })
  // In both files the filter would write something other than what is on the disk, so both actions
  // are refused. It applies to `b.txt` too but alters nothing there, so that hunk goes through.
  for (const path of ['a.txt', 'new.txt']) {
    for (const action of ['stage', 'revert'] as const)
      expect(await apply(path, (await readHunks(path))[0]!, action), path).toMatchObject({ status: 409 })
  }
  expect(await apply('b.txt', (await readHunks('b.txt'))[0]!, 'stage')).toMatchObject({ status: 200 })
  expect(git('diff', '--cached', '--name-only')).toBe('b.txt\n')
  expect(readFileSync(place('a.txt'), 'utf8')).toContain('hunter2')
})

test('a hunk that has moved is still meant; one that has changed, or could be another, is refused and changes nothing', async () => {
  const block = 'same\n'.repeat(9)
  room.put({ 'project/a.txt': numbers(), 'project/twice.txt': block + block })
  git('add', '.')
  git('commit', '--message=First')
  writeFileSync(place('a.txt'), numbers([20, 'twenty']))
  const [hunk] = await readHunks('a.txt')
  writeFileSync(place('a.txt'), `0\n${numbers([20, 'twenty'])}`)
  expect(await apply('a.txt', hunk!, 'revert')).toMatchObject({ status: 200 })
  expect(readFileSync(place('a.txt'), 'utf8')).toBe(`0\n${numbers()}`)
  writeFileSync(place('a.txt'), numbers([20, '21']))
  expect(await apply('a.txt', hunk!, 'stage')).toMatchObject({ status: 409, body: { code: 'changed' } })
  // Git takes this file as a sign that another process is writing the index.
  room.put({ 'project/.git/index.lock': '' })
  expect(await apply('a.txt', (await readHunks('a.txt'))[0]!, 'stage')).toMatchObject({ status: 409, body: { code: 'locked' } })
  rmSync(place('.git/index.lock'))

  const withNew = (...places: number[]) =>
    (block + block)
      .split('\n')
      .flatMap((line, index) => (places.includes(index) ? ['new', line] : line))
      .join('\n')
  writeFileSync(place('twice.txt'), withNew(5))
  const [one] = await readHunks('twice.txt')
  writeFileSync(place('twice.txt'), withNew(4, 13))
  expect(await apply('twice.txt', one!, 'stage')).toMatchObject({ status: 409 })
  expect(git('diff', '--cached')).toBe('')
})

test('of two hunks with the same lines, the one that is left is not taken for the one that is gone', async () => {
  const block = '1\n2\n3\n4\n5\n6\n7\n8\n'
  room.put({ 'project/a.txt': block + block })
  git('add', '.')
  git('commit', '--message=First')
  const changed = block.replace('4\n', '4\nnew\n')
  writeFileSync(place('a.txt'), changed + changed)
  // Both add "new" between 4 and 5 with the same context and differ only in the line numbers of
  // their headers.
  const [first, second] = await readHunks('a.txt')
  const take = async (hunk: string | undefined, action: HunkAction) => (await apply('a.txt', hunk!, action, undefined, true)).status
  expect(await take(first, 'stage')).toBe(200)
  expect([await take(first, 'revert'), await take(first, 'stage')]).toEqual([409, 409])
  expect(readFileSync(place('a.txt'), 'utf8')).toBe(changed + changed)

  // Whoever is quick presses the next before the list shows where it stands by now.
  expect(await take(second, 'stage')).toBe(200)
  // Staging the first has moved the old side of the second by one line, from 10 to 11, so its
  // header was out of date when it was sent.
  expect(git('show', ':a.txt')).toBe(changed + changed)
  const staged = await readHunks('a.txt', { staged: 'true' })
  expect([await take(staged[0], 'unstage'), await take(staged[1], 'unstage')]).toEqual([200, 200])
  // The index is back at the start, so the hunks read at the beginning are valid once more.
  // Reverting the first moves the second up by a line on the disk.
  expect([await take(first, 'revert'), await take(second, 'revert')]).toEqual([200, 200])
  expect([git('status', '--short'), readFileSync(place('a.txt'), 'utf8')]).toEqual(['', block + block])
})
