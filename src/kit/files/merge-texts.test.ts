/*
 * Pins down a three-way merge: `mergeTexts` takes a common beginning, my text and theirs, and
 * gives a merged text, the base for the next merge and the clashes still open. Tables of small
 * texts cover clean joins, clashes, notes that both only add to, and texts that one side has
 * indented anew. A seeded random run then checks on thousands of texts that no written word is
 * lost. Throughout, the merged text keeps my lines where a clash is open, and settling all clashes
 * in the returned base gives their text.
 */
import { expect, it } from 'vitest'
import { keepAdditions, mergeTexts, settleClash } from './merge-texts'

/**
 * Serves both as a line that one side edits by putting "my " in front, and as an unchanged line
 * that keeps two changed places apart.
 */
const long = 'a line that is long enough'

it.each([
  ['lines apart', 'a\nb\nc\nd\n', 'MINE\na\nb\nc\nd\n', 'a\nb\nTHEIRS\n', 'MINE\na\nb\nTHEIRS\n'],
  ['neighbours', 'a\nb\n', 'A\nb\n', 'a\nB', 'A\nB'],
  [
    'beside new lines and lines that are gone',
    `a\n${long}\nc\n`,
    `a\nmy ${long}\nc\n`,
    `new\na\nnew\n${long}\n`,
    `new\na\nnew\nmy ${long}\n`,
  ],
  ['the same change', 'a\nb\n', 'a\nnew\nb\n', 'a\nnew\nb\n', 'a\nnew\nb\n'],
])('joins the changes of two people: %s', (_name, base, mine, theirs, text) => {
  // Once nothing clashes, the base is their whole text, so that what still differs from it is mine
  // alone.
  expect(mergeTexts(base, mine, theirs)).toEqual({ text, base: theirs, clashes: [] })
  // With the sides swapped the joined text is the same, and only the base differs.
  expect(mergeTexts(base, theirs, mine)).toEqual({ text, base: mine, clashes: [] })
})

// The last two columns are my lines and theirs in the one clash. A clash takes whole lines: "ONE"
// and "TWO" are different words, yet "a ONE two" stands against "a one TWO". Theirs is empty where
// they removed the line.
it.each([
  ['the same line', 'a one two\nb', 'a ONE two\nb', 'a one TWO\nb', 'a ONE two\n', 'a one TWO\n'],
  ['new lines at the same place', 'a\n', 'a\nmine\n', 'a\ntheirs\n', 'mine\n', 'theirs\n'],
  ['a line that is gone', '\na\n', '\nmine\n', '\n', 'mine\n', ''],
  ['an end that is gone', 'a\n', 'a', 'a\nb\n', 'a', 'a\nb\n'],
])('tells where both have changed %s', (_name, base, mine, theirs, my, their) => {
  const { text, clashes } = mergeTexts(base, mine, theirs)
  // `from` and `to` are places in the merged text, which is still exactly mine here: for
  // "\nmine\n" the clash goes from 1 to 6.
  expect([text, clashes.map((clash) => [text.slice(clash.from, clash.to), clash.theirs])]).toEqual([mine, [[my, their]]])
})

// Their lines come first and mine below, with a line break put between where the texts had none.
// In the last case my "b, mi" is only the beginning of their "b, mine", so theirs stands alone
// instead of both.
it.each([
  ['below the last line', 'a', 'a\nmine', 'a\ntheirs', 'a\ntheirs\nmine'],
  ['between others', 'a\nb\n', 'a\nmine\nb\n', 'a\ntheirs\nb\n', 'a\ntheirs\nmine\nb\n'],
  ['from nothing', '', 'mine', 'theirs', 'theirs\nmine'],
  ['and one goes on with the other', 'a\nb', 'a\nb, mi', 'a\nb, mine\nc', 'a\nb, mine\nc'],
])('keeps both where two people only add lines to a note: %s', (_name, base, mine, theirs, text) => {
  expect(keepAdditions(mergeTexts(base, mine, theirs))).toEqual({ text, base: theirs, clashes: [] })
})

it('asks about the changed lines of a note that also has new ones', () => {
  // Two places differ on both sides: the lines added below "a", which can both stay, and the last
  // line, which each has changed differently.
  const merge = keepAdditions(mergeTexts(`a\n${long}\nd`, `a\nmine\n${long}\nD`, `a\ntheirs\n${long}\ndd`))
  expect(merge.clashes.map(({ from, to, theirs }) => [merge.text.slice(from, to), theirs])).toEqual([['D', 'dd']])
  // Keeping the additions must not leak my line into the base: settling the remaining clash there
  // gives their text without "mine".
  expect([merge.text, merge.clashes.reduceRight(settleClash, merge.base)]).toEqual([
    `a\ntheirs\nmine\n${long}\nD`,
    `a\ntheirs\n${long}\ndd`,
  ])
})

// My lines take on the white space that theirs have around them: "    new" beside "    c" becomes
// two tabs and "new" once "c" has two tabs.
it.each([
  [
    'indented by tabs',
    '  a\n  b\n    c\n  d\n',
    '  a\n  b mine\n    c\n    new\n  d\n',
    '\ta\n\tb\n\t\tc\n\td\n',
    '\ta\n\tb mine\n\t\tc\n\t\tnew\n\td\n',
  ],
  [
    'wrapped in a block',
    'x {\n  a\n  b\n  c\n}\n',
    'x {\n  a\n  mine\n  b\n  c\n}\n',
    'x {\n  if {\n    a\n    b\n    c\n  }\n}\n',
    'x {\n  if {\n    a\n    mine\n    b\n    c\n  }\n}\n',
  ],
  ['with the same line ends everywhere', 'a\r\nb\r\nc\n', 'a\r\nmine\r\nb\r\nc\n', 'a\nb\nc\n', 'a\nmine\nb\nc\n'],
  [
    'indented more, below its last line',
    'if a:\n  if b:\n    c\n',
    'if a:\n  if b:\n    c\n    mine\n',
    'if a:\n    if b:\n        c\n',
    'if a:\n    if b:\n        c\n        mine\n',
  ],
  ['set with spaces', 'a(b)\nc(d)\ne(f)\n', 'a(b)\nc(mine)\nmine\ne(f)\n', 'a( b )\nc(d)\ne( f )\n', 'a( b )\nc(mine)\nmine\ne( f )\n'],
])('takes a change into a text that somebody else has %s', (_name, base, mine, theirs, text) => {
  expect(mergeTexts(base, mine, theirs)).toEqual({ text, base: theirs, clashes: [] })
})

// My side of a clash may already have their indent: "  mine" is expected with four spaces. Where
// the right depth is unclear, as with lines that could stand in two blocks, it stays as typed.
it.each([
  ['the same words', '  a\n  b\n  c\n', '  a\n  mine\n  c\n', '    a\n    theirs\n    c\n', '    mine\n', '    theirs\n'],
  [
    'white space between the same words',
    '  a\n  f(b)\n  c\n',
    '  a\n  f(mine)\n  c\n',
    '    a\n    f( b )\n    c\n',
    '    f(mine)\n',
    '    f( b )\n',
  ],
  [
    'lines that could stand in two blocks',
    'a\n  b\n  c\n',
    'a\n  b\n  mine\n  c\n',
    'a\n      b\n    c\n',
    '  b\n  mine\n  c\n',
    '      b\n    c\n',
  ],
  [
    'lines deeper than all others',
    '  a\n  b\n  c\n',
    '  a\n  b\n  x {\n    y\n  }\n  c\n',
    '    a\n    b\n    c\n',
    '  b\n  x {\n    y\n  }\n  c\n',
    '    b\n    c\n',
  ],
  ['a line that I have put into a block', 'if a:\n  b\nc\nd\n', 'if a:\n  b\n  c\nd\n', 'if a:\n    b\nc\nd\n', '  b\n  c\n', '    b\nc\n'],
  [
    'a line that they have put into a block',
    'if a:\n  b\nc\nd\n',
    'if a:\n    b\nc\nd\n',
    'if a:\n  b\n  c\nd\n',
    '    b\nc\n',
    '  b\n  c\n',
  ],
  ['lines that both have indented', '  a\n  b\n', '    a\n    b mine\n', '\ta\n\tb\n', '    a\n    b mine\n', '\ta\n\tb\n'],
])('asks in a text that was indented anew only about %s', (_name, base, mine, theirs, my, their) => {
  const merge = mergeTexts(base, mine, theirs)
  expect(merge.clashes.map(({ from, to, theirs: others }) => [merge.text.slice(from, to), others])).toEqual([[my, their]])
  // The same file is looked at again and again until everything is decided.
  expect(mergeTexts(merge.base, merge.text, theirs)).toEqual(merge)
})

it('loses no line of either, whatever both do', () => {
  let seed = 7
  // A fixed seed makes each run the same, so a failing round comes back. The first call gives 7 *
  // 48271 = 337897, and 337897 % 14 = 7 lines for the first text.
  const pick = (count: number) => (seed = (seed * 48_271) % 2_147_483_647) % count
  const edit = (text: string, name: string) => {
    const lines = text.split('\n')
    for (let count = pick(4); count > 0; count--) {
      // The number in a word is the generator's current state, which tells the words of a run
      // apart and lets them be counted later.
      const written = Array.from({ length: pick(3) }, () => (pick(4) === 0 ? '' : `${name}${seed}`))
      const line = pick(lines.length + 1)
      // Either puts something before a line that isn't empty, just a space if nothing was written,
      // or replaces up to two lines by up to two. A place behind the last line holds nothing and
      // so always goes to `splice`, which appends.
      if (pick(2) === 0 && lines[line]) lines[line] = `${written[0] ?? ''} ${lines[line]}`
      else lines.splice(line, pick(3), ...written)
    }
    return lines.join('\n')
  }
  const withoutIndents = (text: string) => text.replaceAll(/^ +/gm, '')
  const wordsOf = (text: string, name: string) => text.match(new RegExp(`${name}\\d+`, 'g')) ?? []
  let countOfClashes = 0
  for (let round = 0; round < 4_000; round++) {
    // So few different lines give many repeated and empty ones, where it is ambiguous which line
    // matches which.
    const begun = Array.from({ length: pick(14) }, () => ['', '', 'a', '  }', `line ${pick(6)}`][pick(5)]).join('\n')
    const mine = edit(begun, 'M')
    // In about a third of the rounds they also indent each line that isn't blank by two more
    // spaces.
    const theirs = edit(pick(3) === 0 ? begun.replaceAll(/^ *(?=\S)/gm, '  $&') : begun, 'T')
    const { text, base, clashes } = mergeTexts(begun, mine, theirs)
    const story = JSON.stringify({ begun, mine, theirs, text, clashes })
    countOfClashes += clashes.length
    // Compared unsorted: my words must also keep their order.
    expect(wordsOf(text, 'M'), story).toEqual(wordsOf(mine, 'M'))
    // Who has only indented has changed no word and no order of mine.
    if (withoutIndents(theirs) === withoutIndents(begun)) expect(withoutIndents(text), story).toBe(withoutIndents(mine))
    const shown = clashes.map((clash) => clash.theirs).join('\n')
    // Each of their words is either in the text or shown in a clash, exactly once. Sorted, since
    // those in clashes come behind the others here.
    expect(wordsOf(`${text}\n${shown}`, 'T').toSorted(), story).toEqual(wordsOf(theirs, 'T').toSorted())
    expect(clashes.reduceRight(settleClash, base), story).toBe(theirs)
    // The same file is looked at again and again until everything is decided.
    expect(wordsOf(mergeTexts(base, text, theirs).text, 'M'), story).toEqual(wordsOf(mine, 'M'))
  }
  // Without enough clashes the checks above would pass while hardly testing them.
  expect(countOfClashes).toBeGreaterThan(500)
})
