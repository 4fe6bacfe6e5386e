/*
 * Runs the file tools on real files, with a new `call` and project folder for each test. The
 * writing tools are judged by what is on disk afterwards and by the metadata they return, the
 * reading ones mostly by their text. `call` also takes part: `asked` holds the questions a tool
 * put, and `allow` runs while such a question is open.
 */
import { execFileSync } from 'node:child_process'
import { mkdir, readFile, rm, symlink, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { beforeEach, describe, expect, test } from 'vitest'
import { newTestCall, type TestCall } from '../test-call'
import { edit } from './edit'
import { patch } from './patch'
import { read } from './read'
import { glob, grep } from './search'
import { write } from './write'

let call: TestCall
/**
 * Joining `..` gives the parent folder, `src` for `src/a.ts`, so missing folders are made first.
 * An existing file is overwritten.
 */
const put = async (path: string, content: string) => {
  await mkdir(join(call.directory, path, '..'), { recursive: true })
  await writeFile(join(call.directory, path), content)
}
const text = (path: string) => readFile(join(call.directory, path), 'utf8')

beforeEach(async () => {
  call = await newTestCall()
})

describe('writing stays in the project', () => {
  test.each([
    ['a path upwards', '../outside.txt'],
    ['an absolute path', '/outside.txt'],
    ['a linked folder', 'linked/outside.txt'],
    ['a link to a file that does not exist', 'dangling'],
    ['the folder itself', '.'],
  ])('%s', async (_, path) => {
    const elsewhere = await newTestCall()
    await symlink(elsewhere.directory, join(call.directory, 'linked'))
    // The target does not exist, so looking only at existing files would miss that a write through
    // this link lands outside.
    await symlink(join(elsewhere.directory, 'new.txt'), join(call.directory, 'dangling'))
    await expect(write({ path, content: 'x' }, call)).rejects.toThrow(/outside|file name/)
    await expect(patch({ patchText: `*** Begin Patch\n*** Add File: ${path}\n+x\n*** End Patch` }, call)).rejects.toThrow(
      /outside|file name/,
    )
    // Writing outside is refused outright, without a question that somebody could allow.
    expect(call.asked).toEqual([])
  })

  test('reading outside is asked for', async () => {
    const elsewhere = await newTestCall()
    await writeFile(join(elsewhere.directory, 'far.txt'), 'far away')
    await read({ path: join(elsewhere.directory, 'far.txt') }, call)
    // The question names the folder and not the single file.
    expect(call.asked[0]).toBe(`external_directory ${elsewhere.directory}`)
  })
})

test('edit changes one place, or all when told so, and keeps line breaks', async () => {
  await put('a.txt', 'one\r\ntwo\r\none\r\n')
  await expect(edit({ path: 'a.txt', oldString: 'three', newString: 'x' }, call)).rejects.toThrow('does not occur')
  await expect(edit({ path: 'a.txt', oldString: 'one', newString: 'x' }, call)).rejects.toThrow('2 times')
  // The plain break in `oldString` has to match the `\r\n` of the file, and the one in `newString`
  // has to become `\r\n`. `$&` would turn into the matched text if it were taken as a replacement
  // pattern.
  await edit({ path: 'a.txt', oldString: 'one\ntwo', newString: '$& 1\n2' }, call)
  expect(await text('a.txt')).toBe('$& 1\r\n2\r\none\r\n')
  // The file now has three lines, each with one break, so three lines are removed and three added.
  const result = await edit({ path: 'a.txt', oldString: '\n', newString: '!\n', replaceAll: true }, call)
  expect(result.metadata?.files).toMatchObject([{ file: 'a.txt', additions: 3, deletions: 3, status: 'modified' }])
})

test('a change that somebody else made while the question was open is not overwritten', async () => {
  await put('a.txt', 'old')
  // This write comes after `edit` has read `old` and before it stores `new`, so the file must be
  // compared again after the question.
  call.allow = () => put('a.txt', 'written by the user')
  await expect(edit({ path: 'a.txt', oldString: 'old', newString: 'new' }, call)).rejects.toThrow('changed by someone else')
  expect(await text('a.txt')).toBe('written by the user')
})

test('a patch adds, changes, moves and deletes', async () => {
  await put('keep.txt', 'a\nb\nc\nb\n')
  await put('old.txt', 'old\n')
  await put('gone.txt', 'gone\n')
  const result = await patch(
    {
      patchText: `*** Begin Patch
*** Update File: keep.txt
@@ c
-b
+B
*** Update File: old.txt
*** Move to: moved/new.txt
-old
+new
*** Add File: added.txt
+first
+
*** Delete File: gone.txt
*** End Patch`,
    },
    call,
  )
  expect(await Promise.all(['keep.txt', 'moved/new.txt', 'added.txt'].map(text))).toEqual(['a\nb\nc\nB\n', 'new\n', 'first\n\n'])
  await expect(text('old.txt')).rejects.toThrow()
  await expect(text('gone.txt')).rejects.toThrow()
  // A moved file is reported under its old name, with the new one in `movePath`.
  expect(result.metadata?.files).toMatchObject([
    { file: 'keep.txt', status: 'modified' },
    { file: 'old.txt', movePath: 'moved/new.txt' },
    { file: 'added.txt', status: 'added' },
    { file: 'gone.txt', status: 'deleted' },
  ])
})

test('a patch that does not fit changes nothing at all', async () => {
  await put('a.txt', 'a\n')
  // The first part fits and only the second fails, so this holds only if the whole patch is worked
  // out before the first write.
  const patchText = '*** Begin Patch\n*** Update File: a.txt\n-a\n+b\n*** Update File: missing.txt\n-x\n+y\n*** End Patch'
  await expect(patch({ patchText }, call)).rejects.toThrow('missing.txt')
  expect(await text('a.txt')).toBe('a\n')
})

test('mistakes in JSON files are reported where they are', async () => {
  // The write succeeds despite the mistake. Lines and characters count from 0, so the place is the
  // quote of `"b"` in the third line, where the comma is found missing.
  const result = await write({ path: 'a.json', content: '{\n  "a": 1\n  "b": 2\n}\n' }, call)
  expect(result.metadata?.diagnostics).toEqual({
    [join(call.directory, 'a.json')]: [{ message: 'A comma is missing here', severity: 1, range: { start: { line: 2, character: 2 } } }],
  })
})

test('read shows pages of numbered lines, folders and pictures', async () => {
  await put('long.txt', Array.from({ length: 5000 }, (_, index) => `line ${index + 1}`).join('\n'))
  // Without an offset a page ends after 2000 of the 5000 lines, and the hint names the next line,
  // 2001.
  const first = await read({ path: 'long.txt' }, call)
  expect(first.text).toMatch(/^<type>file<\/type>\n<content>\n1: line 1\n2: line 2\n/)
  expect(first.text).toMatch(/2000: line 2000\n<\/content>\n\n\(File has more lines\. Use 'offset' 2001 to read on\.\)$/)
  // Offsets count from 1, so 4999 leaves two lines, and no hint follows the last page.
  expect((await read({ path: 'long.txt', offset: 4999 }, call)).text).toBe(
    '<type>file</type>\n<content>\n4999: line 4999\n5000: line 5000\n</content>',
  )
  // Has to come before more files are put, because it expects `long.txt` alone.
  expect((await read({ path: '.' }, call)).text).toBe('<type>directory</type>\n<content>\nlong.txt\n</content>')
  // The content is plain text, so the picture type can only come from the ending of the name.
  await put('a.png', 'picture')
  expect((await read({ path: 'a.png' }, call)).files).toMatchObject([{ mime: 'image/png', name: 'a.png' }])
  await put('a.bin', 'a\0b')
  await expect(read({ path: 'a.bin' }, call)).rejects.toThrow('binary')
})

test('searches find texts and names, without what does not belong to the project', async () => {
  await put('src/a.ts', 'const Bread = 1\n')
  await put('src/b.js', 'bread(1)\n')
  await put('node_modules/x.js', 'bread\n')
  const find = async (input: Parameters<typeof grep>[0]) => (await grep(input, call)).text
  expect(await find({ pattern: 'bread', caseSensitive: false })).toBe('src/a.ts:1:const Bread = 1\nsrc/b.js:1:bread(1)')
  // With `literal` the open bracket is ordinary text; as an expression it is an error, as the
  // pattern `(` below shows.
  expect(await find({ pattern: 'bread(', literal: true, path: 'src' })).toBe('src/b.js:1:bread(1)')
  expect(await find({ pattern: '[Bb]read', include: '*.{ts,tsx}' })).toBe('src/a.ts:1:const Bread = 1')
  // A pattern that begins with dashes must be searched for and not be read as an option.
  expect(await find({ pattern: '--help' })).toBe('No matches found.')
  await expect(find({ pattern: '(' })).rejects.toThrow('The search failed')
  expect((await glob({ pattern: '*.{ts,js}' }, call)).text).toBe('src/a.ts\nsrc/b.js')
  // `[!b]` stands for one character other than `b`, so `a.ts` fits and `b.js` does not.
  expect((await glob({ pattern: 'src/[!b].*' }, call)).text).toBe('src/a.ts')
})

test('files of a submodule are found, and none that git ignores or somebody has deleted', async () => {
  const library = await newTestCall()
  const git = (directory: string, ...args: string[]) => {
    // Given with each command, so that the commit needs no name from the machine's own settings
    // and the submodule may come from a local folder.
    const settings = ['user.name=T', 'user.email=t@example.com', 'protocol.file.allow=always'].flatMap((setting) => ['-c', setting])
    execFileSync('git', [...settings, ...args], { cwd: directory, stdio: 'ignore' })
  }
  await writeFile(join(library.directory, 'guide.md'), '')
  for (const { directory } of [library, call]) git(directory, 'init')
  git(library.directory, 'add', '.')
  git(library.directory, 'commit', '-m', 'Begin')
  git(call.directory, 'submodule', 'add', library.directory, 'lib')
  for (const name of ['known', 'gone', 'new', 'ignored']) await put(`${name}.md`, '')
  await put('.gitignore', 'ignored.md')
  git(call.directory, 'add', 'known.md', 'gone.md')
  // Deleted on disk only: git's index still lists the file, so the search has to take it out
  // itself.
  await rm(join(call.directory, 'gone.md'))
  // `new.md` is found although it was never added, and `lib/guide.md` although it belongs to the
  // submodule.
  expect((await glob({ pattern: '*.md' }, call)).text).toBe('known.md\nlib/guide.md\nnew.md')
})
