/*
 * Checks `mergeTexts` in both directions: first with small cases written by hand, then with
 * thousands of texts edited at random. The random part gives every written word a mark, M or T
 * with a number, so that a word lost, doubled or moved shows without knowing the right merge
 * beforehand. `settleClash` is checked there too, on the clashes which the merge gives back.
 */
import { expect, it } from 'vitest'
import { mergeTexts, settleClash } from './merge-texts'

const long = 'a line that is long enough'

it.each([
  ['lines apart', 'a\nb\nc\nd\n', 'MINE\na\nb\nc\nd\n', 'a\nb\nTHEIRS\n', 'MINE\na\nb\nTHEIRS\n'],
  ['neighbours', 'a\nb\n', 'A\nb\n', 'a\nB', 'A\nB'],
  ['beside new lines and lines that are gone', `a\n${long}\nc\n`, `a\nmy ${long}\nc\n`, `new\na\nnew\n${long}\n`, `new\na\nnew\nmy ${long}\n`],
  ['the same change', 'a\nb\n', 'a\nnew\nb\n', 'a\nnew\nb\n', 'a\nnew\nb\n'],
])('joins the changes of two people: %s', (_name, base, mine, theirs, text) => {
  expect(mergeTexts(base, mine, theirs)).toEqual({ text, base: theirs, clashes: [] })
  // Without a clash it makes no difference whose text is whose; only the new base does, as it is
  // the text of the other side.
  expect(mergeTexts(base, theirs, mine)).toEqual({ text, base: mine, clashes: [] })
})

it.each([
  ['the same line', 'a one two\nb', 'a ONE two\nb', 'a one TWO\nb', 'a ONE two\n', 'a one TWO\n'],
  ['new lines at the same place', 'a\n', 'a\nmine\n', 'a\ntheirs\n', 'mine\n', 'theirs\n'],
  ['a line that is gone', '\na\n', '\nmine\n', '\n', 'mine\n', ''],
  ['an end that is gone', 'a\n', 'a', 'a\nb\n', 'a', 'a\nb\n'],
])('tells where both have changed %s', (_name, base, mine, theirs, my, their) => {
  const { text, clashes } = mergeTexts(base, mine, theirs)
  // In these cases nothing changes outside the clash, so the merged text is all mine, and the
  // range must cut my lines out of it.
  expect([text, clashes.map((clash) => [text.slice(clash.from, clash.to), clash.theirs])]).toEqual([mine, [[my, their]]])
})

it('loses no line of either, whatever both do', () => {
  let seed = 7
  // A generator with a fixed start, so a failing round comes again in the next run. The product
  // stays below 2^53 and is therefore exact.
  const pick = (count: number) => (seed = (seed * 48_271) % 2_147_483_647) % count
  const edit = (text: string, name: string) => {
    const lines = text.split('\n')
    for (let count = pick(4); count > 0; count--) {
      const written = Array.from({ length: pick(3) }, () => (pick(4) === 0 ? '' : `${name}${seed}`))
      const line = pick(lines.length + 1)
      // An empty line, or the place behind the last one, cannot be changed in itself and gets a
      // splice instead.
      if (pick(2) === 0 && lines[line]) lines[line] = `${written[0] ?? ''} ${lines[line]}`
      else lines.splice(line, pick(3), ...written)
    }
    return lines.join('\n')
  }
  const wordsOf = (text: string, name: string) => text.match(new RegExp(`${name}\\d+`, 'g')) ?? []
  let countOfClashes = 0
  for (let round = 0; round < 4_000; round++) {
    const begun = Array.from({ length: pick(14) }, () => ['', '', 'a', '}', `line ${pick(6)}`][pick(5)]).join('\n')
    const [mine, theirs] = [edit(begun, 'M'), edit(begun, 'T')]
    const { text, base, clashes } = mergeTexts(begun, mine, theirs)
    const story = JSON.stringify({ begun, mine, theirs, text, clashes })
    countOfClashes += clashes.length
    expect(wordsOf(text, 'M'), story).toEqual(wordsOf(mine, 'M'))
    const shown = clashes.map((clash) => clash.theirs).join('\n')
    // Their words from clashes stand behind the text here, out of order, so both lists are sorted.
    expect(wordsOf(`${text}\n${shown}`, 'T').toSorted(), story).toEqual(wordsOf(theirs, 'T').toSorted())
    // From the last clash to the first: a replacement moves what follows it, and the places of
    // earlier clashes stay right.
    expect(clashes.reduceRight(settleClash, base), story).toBe(theirs)
    // The same file is looked at again and again until everything is decided.
    expect(wordsOf(mergeTexts(base, text, theirs).text, 'M'), story).toEqual(wordsOf(mine, 'M'))
  }
  // Without this, edits that hardly ever meet would let the checks on clashes pass unnoticed.
  expect(countOfClashes).toBeGreaterThan(500)
})
