/*
 * Pins down how a Markdown answer turns into spoken text and how that text is divided for browsers
 * and for services. The cleaning is checked by exact pairs of input and output, since its
 * replacements run one after another and each sees what the former ones left. The splitting is
 * checked mostly by its rules: pieces keep within a limit, and joined again they give the text
 * back.
 */
import { expect, it } from 'vitest'
import { cleanTextForSpeech, splitForBrowser, splitForService, splitForSpeech } from './speech-text'

// The order of the replacements shows in these rows. "./src/chat/main.test.ts:12" first loses its
// folders, then its line number, and only afterwards does "and/or" become "and slash or". If
// slashes were spoken earlier, the folders would be read out too.
it.each([
  ['**Note:** run make build in /tmp/out and/or (maybe) check a/b/c.', 'Note: run make build in and slash or maybe check a slash b/c.'],
  ['see docs/api and ./rel/path', 'see docs slash api and . slash rel slash path'],
  ['> quoted line\n$ echo hi && ls\n\n\nDone_now', 'quoted line\necho hi ls\nDonenow'],
  ['x\n$\nfoo', 'x\nfoo'],
  ['1/2 cup, path /usr/local/bin/node here, x=/a/b', '1 slash 2 cup, path here, x=/a slash b'],
  ['Before.\n```ts\nconst secret = 1\n```\nAfter `run()`.', 'Before.\nAfter run.'],
  ['Set `max_old_size`:\n~~~sh\nrm x\n~~~\n![The page](page.png)', 'Set max old size:\nThe page'],
  ['Stopped within\n```ts\nconst', 'Stopped within'],
  ['See [the guide](https://example.org/a?b=1). It helps.', 'See the guide. It helps.'],
  ['| Name | Size |\n|:---|---:|\n| one | 2 |\n\n---\nEnd', 'Name, Size\none, 2\nEnd'],
  ['Done:\n- 2 files\n  - [x] tests\n\nAll in all 5 - 3.', 'Done:\n2 files\ntests\nAll in all 5 - 3.'],
  ['```\nonly code\n```', ''],
  ['Wrap the block in ``` fences, then save. All tests pass now.', 'Wrap the block in fences, then save. All tests pass now.'],
  ['One\n````md\n```ts\nsecret\n```\nmore\n````\ntwo\n- ```sh\n  rm x\n  ```\nthree', 'One\ntwo\nthree'],
  ['Changed ./src/chat/main.test.ts:12, node.js and and/or.', 'Changed main.test.ts, node.js and and slash or.'],
  ['Done. <!-- Say: run the script. -->\n<details><summary>More</summary>\n\nA `<div>` in `<!--`.</details>', 'Done.\nMore\nA div in !--.'],
  ['🎉 All of it works 👩🏽‍💻️!\n- ✅ lint\n- ❌ tests', 'All of it works!\n✅ lint\n❌ tests'],
  [
    '> [!WARNING]\n> See https://example.org/a. Then open C:\\Users\\me\\main.ts[^1].\n\n[a]: https://example.org',
    'WARNING\nSee. Then open main.ts.',
  ],
  ['服务在 http://localhost:3000，请打开。\n✖️ lint', '服务在，请打开。\n✖️ lint'],
  [
    'In `app/models/user_profile.rb:12`, `~/notes/a_b.md:3-9` and `C:\\me\\x.ts`; see `src/voice/`.',
    'In user profile.rb, a b.md and x.ts, see voice.',
  ],
  ['Committed as `3e5a91c`. Pushed 1a2b3c4..5d6e7f8: 1234567 lines, `index-3f9a8b7c.js`.', 'Committed. Pushed: 1234567 lines, index.js.'],
  ['Id 550e8400-e29b-41d4-a716-446655440000 is in `origin/main`.', 'Id is in origin main.'],
  ['It says:\n\n    at run (a.ts:1)\n\n    at b\n\nFixed.\n\n- one\n\n    more of it', 'It says:\nFixed.\none\nmore of it'],
  ['`^\\d{4}-\\d{2}$` finds dates (not all of them). GET → 200; save & close.', 'finds dates, not all of them. GET, 200, save & close.'],
  ['# Done\nThe C# project is #1.', 'Done\nThe C# project is 1.'],
  [undefined, ''],
])('reads %j as %j', (text, spoken) => {
  expect(cleanTextForSpeech(text)).toBe(spoken)
})

it('is quick with lines that nobody would write', () => {
  // Each is repeated 20,000 times, so an expression that scans on to the end from every start
  // would need time that grows with the square of the length.
  const beginnings = [
    '-',
    '|',
    '[',
    ']',
    '[a](',
    '\n',
    '\n ',
    '\u2028',
    'a-',
    'a/',
    '../',
    '<!--',
    '<a ',
    '> ',
    '=-',
    'a\n\n    ',
    '```\n',
    '~~~\n> ',
  ]
  const start = performance.now()
  // An even run of backticks pairs up to nothing, which leaves the one behind the x without a
  // partner before a long line.
  cleanTextForSpeech(`${'`'.repeat(100_000)}x\`${'y'.repeat(100_000)}`)
  for (const beginning of beginnings) cleanTextForSpeech(`${beginning.repeat(20_000)}x`)
  expect(performance.now() - start).toBeLessThan(4_000)
})

// The dots in "main.ts" and "3.5" must not count as ends of sentences.
it('speaks all of a text in pieces that no browser cuts, at the ends of sentences where there are some', () => {
  const sentences = Array.from({ length: 40 }, (_, index) => `Sentence ${index} is about main.ts and 3.5 seconds.`)
  const pieces = splitForSpeech(sentences.join(' '))
  expect(pieces.join(' ')).toBe(sentences.join(' '))
  // The first sentence goes alone, so that the voice starts soon. Later pieces grow to at least 80
  // characters where they can, here two sentences of about 45.
  expect(pieces[0]).toBe(sentences[0])
  expect(pieces.every((piece) => piece.length <= 200 && piece.endsWith('seconds.'))).toBe(true)
})

it('makes no pause after an abbreviation', () => {
  // With 116 characters it stays below the 120 above which a first piece is divided at a comma, so
  // only the abbreviations could cut it.
  const text = 'Alle 128 Tests laufen durch, und auch der zweite Teil der Aufgabe ist jetzt fertig, z. B. Umgebung bzw. Anpassungen.'
  expect(splitForSpeech(text)).toEqual([text])
})

it.each([
  ['without an end', 'word '.repeat(200).trim()],
  ['without a blank', '字'.repeat(900)],
])('cuts a sentence %s, and never a word that has an end', (_, text) => {
  const pieces = splitForSpeech(text)
  expect(pieces.every((piece) => piece.length <= 200)).toBe(true)
  // The full stop is the one that is added to a line ending in a letter.
  expect(pieces.join(text.includes(' ') ? ' ' : '')).toBe(`${text}.`)
})

// Both texts have 187 characters, less than the usual 200, so only the lowered limits cut them:
// 200 × 0.5 = 100 and 200 × 0.3 = 60.
it.each([
  ['a slow voice', 'Sentence one is about main.ts and 3.5 seconds. '.repeat(4).trim(), 0.5, 100],
  ['Chinese', '所有测试都通过了，我修复了解析器。'.repeat(11), 1, 60],
])('gives browsers shorter pieces for %s', (_, piece, rate, longest) => {
  const parts = splitForBrowser(piece, rate)
  expect(parts.every((part) => part.length <= longest)).toBe(true)
  expect(parts.join('').replaceAll(' ', '')).toBe(piece.replaceAll(' ', ''))
})

it('cuts what services get as it was written at the ends of lines, and only where they take no more', () => {
  const text = `# Title\n\n${'A line of the answer, with a comma.\n'.repeat(200)}`
  const parts = splitForService(text)
  expect(parts.join('')).toBe(text)
  // This depends on the limit in the contract: the 7,209 characters must exceed it, yet fit into
  // two parts.
  expect(parts).toHaveLength(2)
  expect(parts[0]).toMatch(/comma\.\n$/)
})

it('pauses after headings and the entries of a list', () => {
  // Each line gets its own full stop before the sentences are told apart.
  expect(splitForSpeech('Changes\nFixed the parser\nAdded a test').join(' ')).toBe('Changes. Fixed the parser. Added a test.')
})
