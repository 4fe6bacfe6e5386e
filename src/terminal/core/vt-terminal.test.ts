/*
 * Drives whole terminals with raw escape sequences and checks what comes out: answers to the
 * program, rows and cells of the snapshot, selected text, and encoded pastes and mouse reports.
 * Each test makes its own terminal, mostly through `createTestTerminal`, whose `sent` collects the
 * answers and whose `lines` reads the rows in view. A write has taken effect when it returns, so
 * the checks follow at once without waiting.
 */
import { expect, test, vi } from 'vitest'
import { contrastRatio } from '../../theme/colors'
import { createTestTerminal, testTheme } from './test-terminal'
import { VtTerminal } from './vt-terminal'

test('answers what programs ask, but not when old output is shown again', async () => {
  const { terminal, sent } = await createTestTerminal()
  // Five questions, answered in this order: device attributes, cursor position, background colour,
  // kitty flags and the state of mode 2026. The background's 10 comes back as 0a0a, its byte
  // doubled.
  const questions = '\x1b[c\x1b[6n\x1b]11;?\x07\x1b[?u\x1b[?2026$p'
  terminal.write(questions)
  expect(sent).toEqual(['\x1b[?1;2c', '\x1b[1;1R', '\x1b]11;rgb:0a0a/0a0a/0a0a\x1b\\', '\x1b[?0u', '\x1b[?2026;2$y'])
  terminal.resetAndWrite(questions)
  expect(sent).toHaveLength(5)
  // Answers must flow again once the replay is over, or programs would wait for them in vain.
  terminal.write('\x1b[6n')
  expect(sent.at(-1)).toBe('\x1b[1;1R')
})

test('old output shown again looks the same, whatever came before', async () => {
  const { terminal, lines } = await createTestTerminal()
  terminal.write('\x1b[?1049h\x1b[?25l\x1b[31m\x1b[2;9r\x1b(0\x1b[4h\x1b]2;a title without an end')
  // The unfinished title would swallow 'one', and the line drawing character set would show 'q' as
  // a horizontal line.
  terminal.resetAndWrite('one\r\nq')
  expect(lines().slice(0, 2)).toEqual(['one', 'q'])
  const { cursorVisible, rowData } = terminal.snapshot()
  expect([cursorVisible, rowData[1]!.cells[0]!.foreground]).toEqual([true, testTheme.foreground])
})

// Sixty lines and the empty row after them make 61 rows, so a view of 24 begins at row 37, and 17
// rows further up it begins at '20'. Without the oldest ten lines the total is 51, and the place
// moves from row 20 to row 10, which again holds '20'. In the last case each line ends in '!', so
// no text matches and the view stays at '37!'.
test.each([
  ['and no more', (old: string) => old, '20'],
  ['and newer output', (old: string) => `${old}newer\r\n`.repeat(3), '20'],
  ['without the oldest', (old: string) => old.slice(old.indexOf('10')), '20'],
  ['after it was cleared away', (old: string) => `${old}\x1b[H\x1b[2J\x1b[3J${old.replaceAll('\r\n', '!\r\n')}`, '37!'],
])('who has read older output finds it again when it is written anew %s, else the newest', async (_, writeAnew, first) => {
  const { terminal, lines } = await createTestTerminal()
  const old = Array.from({ length: 60 }, (_row, index) => `${index}\r\n`).join('')
  terminal.write(old)
  terminal.scroll(-17)
  const place = terminal.readPlace()!
  terminal.resetAndWrite(writeAnew(old))
  terminal.returnTo(place)
  expect(lines()[0]).toBe(first)
})

test('hostile output neither types nor copies nor hangs nor silences the terminal', async () => {
  const { terminal, sent, lines } = await createTestTerminal()
  // The title, the clipboard and settings would come back as typing.
  terminal.write('\x1b]2;rm -rf ~\x07\x1b[21t\x1b]52;c;cm0gLXJmIH4=\x07\x1b]52;c;?\x07\x1bP$qrm -rf ~\r\x1b\\\x1bP+q726d\x1b\\\x05')
  expect(sent.join('')).not.toContain('rm')
  const start = performance.now()
  // Each final letter gets the largest signed 32-bit number as its count. Carried out literally,
  // such repetitions would block the terminal, so all of them together must take less than a
  // second.
  for (const final of 'LMSTIZ@PXbABCDEFGHJKdr') terminal.write(`x\x1b[2147483647${final}`)
  expect(performance.now() - start).toBeLessThan(1000)
  terminal.write('\x1bc\x1b[Hstill there')
  expect(lines()[0]).toBe('still there')
  // Each time a letter is drawn with thousands of accents, the window stands still.
  terminal.write(`\re${'\u0301'.repeat(30_000)}!`)
  expect(lines()[0]!.length).toBeLessThan(50)
})

test('streams of random sequences leave a terminal that works', async () => {
  let seed = 7
  // A fixed seed makes each run the same, so a failure can be repeated. The products stay below
  // 2^53 and are therefore exact. The first draw is 7 * 48271 = 337897, which with 28 pieces picks
  // index 21, the lone accent.
  const random = (limit: number) => (seed = (seed * 48271) % 2147483647) % limit
  const pieces = [
    '\x1b[',
    '\x1b]',
    '\x1bP',
    '\x1b\\',
    '\x07',
    '?',
    '>',
    ';',
    ':',
    '1049',
    '38;5',
    '4',
    'h',
    'l',
    'm',
    'J',
    'K',
    'r',
    'L',
    '漢',
    '👩‍💻',
    '\u0301',
    '\r\n',
    'abc',
    '\x1bM',
    '\t',
    '\b',
    'H',
  ]
  const { terminal, lines } = await createTestTerminal(20, 6)
  for (let round = 0; round < 300; round += 1) {
    terminal.write(Array.from({ length: 60 }, () => pieces[random(pieces.length)] ?? '').join(''))
    // Sizes go from 2 to 41 columns and from 1 to 12 rows, so the smallest grids are tried too.
    if (round % 7 === 0) terminal.resize(2 + random(40), 1 + random(12))
    const { rowData, cols, rows } = terminal.snapshot()
    // The set folds equal widths into one, so this holds only if every row has exactly `cols`
    // cells.
    expect([rowData.length, ...new Set(rowData.map(({ cells }) => cells.length))]).toEqual([rows, cols])
  }
  terminal.resize(20, 6)
  // The stream may have stopped inside a string; the terminator ends it, so that the reset and
  // 'back' are not swallowed.
  terminal.write('\x1b\\\x1bcback')
  expect(lines()[0]).toBe('back')
})

test('an error on the way does not silence the terminal', async () => {
  const complain = vi.spyOn(console, 'error').mockImplementation(() => undefined)
  const terminal = await VtTerminal.create(80, 24, testTheme, () => {
    throw new Error('The shell is gone')
  })
  // The question makes the terminal answer in the middle of this write, and there the writer
  // throws. The error has to end in the console: if it left `write`, the test would stop here.
  terminal.write('\x1b[?u lost')
  expect(complain).toHaveBeenCalledOnce()
  terminal.write('\x1bc')
  terminal.write('still there')
  expect(terminal.snapshot().rowData[0]!.text).toBe('still there')
  complain.mockRestore()
})

test('the cursor has the shape that the program chose, and blinks like a new one after a reset', async () => {
  const { terminal } = await createTestTerminal()
  const cursor = (text: string) => {
    terminal.write(text)
    const { cursorStyle, cursorBlinking, cursorVisible } = terminal.snapshot()
    return [cursorStyle, cursorBlinking, cursorVisible]
  }
  // The sequences build on each other in one terminal. Hiding the cursor leaves its shape and its
  // steadiness as they were, and only the reset brings back the blinking block of the first entry.
  expect(['', '\x1b[5 q', '\x1b[4 q', '\x1b[0 q\x1b[?12l', '\x1b[?25l', '\x1bc'].map(cursor)).toEqual([
    [1, true, true],
    [0, true, true],
    [2, false, true],
    [1, false, true],
    [1, false, false],
    [1, true, true],
  ])
})

test('tells which rows changed, and what their cells look like', async () => {
  const { terminal } = await createTestTerminal(6, 3)
  // Takes the first drawing out of the way, so that the next snapshot reports only rows touched by
  // the write.
  terminal.snapshot()
  terminal.write('a\r\n\x1b[7;2;31m漢\x1b[0me\u0301\x1b[4;38;2;201;202;203mu')
  const { dirtyRows, rowData, cursorX, cursorY } = terminal.snapshot()
  expect([...dirtyRows]).toEqual([0, 1])
  // The wide character fills cells 0 and 1, the accented letter 2 and the underlined one 3, which
  // leaves the cursor at 4.
  expect([cursorX, cursorY]).toEqual([4, 1])
  const [wide, second, accent, underlined] = rowData[1]!.cells
  expect(wide).toMatchObject({ text: '漢', background: { r: 205, g: 0, b: 0 }, foreground: { r: 217, g: 115, b: 115 } })
  expect(second).toMatchObject({ text: '', wide: 2 })
  expect(accent).toMatchObject({ text: 'e\u0301', foreground: testTheme.foreground })
  expect(underlined).toMatchObject({ underline: true, foreground: { r: 201, g: 202, b: 203 } })
  expect(rowData[1]!.text).toBe('漢e\u0301u')
  expect(terminal.snapshot().dirtyRows.size).toBe(0)
  // Redefines colour 1 after the text was written: cells keep the colour's number, so old text
  // must change as well. The reset below restores the theme's red.
  terminal.write('\x1b]4;1;#00ff00\x07')
  expect(terminal.snapshot().rowData[1]!.cells[0]!.background).toEqual({ r: 0, g: 255, b: 0 })
  terminal.write('\x1bc')
  terminal.write('\x1b[7;31mx')
  expect(terminal.snapshot().rowData[0]!.cells[0]!.background).toEqual({ r: 205, g: 0, b: 0 })
})

test('a character that comes in two writes stays one', async () => {
  const { terminal, lines } = await createTestTerminal()
  terminal.write('e')
  // The accent belongs to the letter of the write before, and the joiner at the end waits for the
  // character of the next one.
  terminal.write('\u0301 👩\u200d')
  terminal.write('💻!')
  expect(lines()[0]).toBe('e\u0301 👩‍💻!')
})

test('a selection keeps its text while output moves it, and joins wrapped rows', async () => {
  const { terminal } = await createTestTerminal(10, 4)
  // At 10 columns this wraps into 'one (two t', 'hree-four)' and a row of two spaces, so 'next'
  // stands in row 3. Selecting the line from its second row must still give all of it, without the
  // trailing spaces.
  terminal.write('one (two three-four)  \r\nnext')
  const word = terminal.selectWord(6, 0)
  expect([word, terminal.selectionText()]).toEqual([{ start: { x: 5, y: 0 }, end: { x: 7, y: 0 } }, 'two'])
  terminal.selectLine(2, 1)
  expect(terminal.selectionText()).toBe('one (two three-four)')
  terminal.write('\r\n'.repeat(30))
  expect(terminal.selectionText()).toBe('one (two three-four)')
  terminal.resize(30, 4)
  expect(terminal.selectionText()).toBe('one (two three-four)')
  terminal.write('\x1b[?1049h')
  expect(terminal.selectionText()).toBe('')
  terminal.write('\x1b[?1049l')
  // The ends are given backwards, and at 30 columns the whole line is row 0. As a block, the next
  // selection takes columns 1 and 2 of both rows: 'ne' and 'ex'.
  terminal.setSelection({ x: 3, y: 1 }, { x: 0, y: 0 })
  expect(terminal.selectionText()).toBe('one (two three-four)\nnext')
  terminal.setSelection({ x: 2, y: 0 }, { x: 1, y: 1 }, true)
  expect(terminal.selectionText()).toBe('ne\nex')
  // Pushes the selected rows out of the scrollback, after which nothing may count as selected.
  terminal.write('\r\n'.repeat(10_100))
  expect(terminal.selectionText()).toBe('')
})

test('knows the links that programs make', async () => {
  const { terminal } = await createTestTerminal()
  terminal.write('a \x1b]8;;https://example.com/x\x1b\\link\x1b]8;;\x1b\\ b')
  expect([0, 2, 5, 6].map((x) => terminal.hyperlinkAt(x, 0))).toEqual([null, 'https://example.com/x', 'https://example.com/x', null])
  expect(terminal.snapshot().rowData[0]!.cells[2]!.underline).toBe(false)
})

test('a paste can’t press keys or end itself', async () => {
  const { terminal } = await createTestTerminal()
  // Line ends become a carriage return and control characters go, except the tab. Without its
  // escape, the end marker inside the paste is plain text.
  expect(terminal.encodePaste('a\r\nb\x1b[201~\x03\x9bc\td')).toBe('a\rb[201~c\td')
  terminal.write('\x1b[?2004h')
  expect(terminal.encodePaste('a\nb\x1b[201~')).toBe('\x1b[200~a\rb[201~\x1b[201~')
  expect(terminal.encodePaste('')).toBe('')
})

/**
 * Without the padding of 8, the point 28 is 20 pixels into the grid: column 3 at a width of 10,
 * row 2 at a height of 20. The grid itself is 800 by 480 pixels, or 80 by 24 cells.
 */
const mouse = {
  action: 'press',
  button: 1,
  mods: 0,
  x: 28,
  y: 28,
  anyButtonPressed: true,
  screenWidth: 816,
  screenHeight: 496,
  cellWidth: 10,
  cellHeight: 20,
  paddingTop: 8,
  paddingBottom: 8,
  paddingLeft: 8,
  paddingRight: 8,
} as const

// The older form adds 32 to each number: column 3 is '#', row 2 is '"' and column 80 is 'p'. In
// the other form `mods: 2` adds 16, motion adds 32, no button counts as 3 and button 4 as 64. A
// point beyond the grid is reported in the last column, 80.
test.each([
  ['\x1b[?1000h', mouse, '\x1b[M #"'],
  ['\x1b[?1000;1006h', mouse, '\x1b[<0;3;2M'],
  ['\x1b[?1000;1006h', { ...mouse, action: 'release', mods: 2 }, '\x1b[<16;3;2m'],
  ['\x1b[?1000;1006h', { ...mouse, action: 'motion' }, ''],
  ['\x1b[?1002;1006h', { ...mouse, action: 'motion', x: 9000 }, '\x1b[<32;80;2M'],
  ['\x1b[?1002;1006h', { ...mouse, action: 'motion', button: null, anyButtonPressed: false }, ''],
  ['\x1b[?1003;1006h', { ...mouse, action: 'motion', button: null, anyButtonPressed: false }, '\x1b[<35;3;2M'],
  ['\x1b[?1000;1006h', { ...mouse, button: 4 }, '\x1b[<64;3;2M'],
  ['\x1b[?1000h', { ...mouse, x: 9000, screenWidth: 9100 }, '\x1b[M p"'],
  ['', mouse, ''],
] as const)('reports the mouse as programs ask for it: %j', async (modes, input, report) => {
  const { terminal } = await createTestTerminal()
  terminal.write(modes)
  expect(terminal.encodeMouse(input)).toBe(report)
})

test('text is found from the newest place to the oldest, also across rows and beside wide characters', async () => {
  const { terminal } = await createTestTerminal(10, 4)
  // 'Needle' begins at column 5, behind two wide characters and a space, so its last letter wraps.
  // The last line wraps as well and puts the newest 'needle' at the start of the bottom row.
  terminal.write(`漢字 Needle\r\n${'line\r\n'.repeat(20)}..needle..needle`)
  const find = (step: -1 | 0 | 1) => {
    const { index, count } = terminal.find('needle', step)
    return [index, count, terminal.selectionText()]
  }
  // A step of 0 stays at the selected place, and going back from the oldest, index 0, leads round
  // to the newest, index 2.
  expect([find(0), find(0), find(-1), find(-1), find(-1)]).toEqual([
    [2, 3, 'needle'],
    [2, 3, 'needle'],
    [1, 3, 'needle'],
    [0, 3, 'Needle'],
    [2, 3, 'needle'],
  ])
  expect([terminal.isViewportActive(), terminal.find('nowhere', 0).count, terminal.selectionText()]).toEqual([true, 0, ''])
  // In the four rows of the view.
  expect(terminal.findInView('needle..n')).toEqual([{ start: { x: 2, y: 2 }, end: { x: 0, y: 3 } }])
})

test.each([
  ['a finished command', ['$ ls', 'a.txt', '$ npm test', 'one failed', '', '$ '], '$ npm test\none failed'],
  ['one that still prints', ['$ npm test', 'one failed', 'two'], '$ npm test\none failed\ntwo'],
  ['the same command once more', ['$ npm test', 'one failed', '$ npm test', 'two failed', '$ '], '$ npm test\ntwo failed'],
  ['an empty line entered since', ['$ npm test', 'one failed', '$ ', '$ '], '$ npm test\none failed'],
])('the last output: %s', async (_, lines, expected) => {
  const { terminal } = await createTestTerminal(40, 4)
  for (const [index, line] of lines.entries()) {
    terminal.write(index === 0 ? line : `\r\n${line}`)
    // The keys are noted one by one, after their line is shown and before the output that follows.
    // A bare prompt notes only the Enter key.
    const typed = line.startsWith('$') ? [...line.slice(2), '\r'] : []
    for (const key of typed) terminal.noteInput(key)
  }
  terminal.selectLastOutput()
  expect(terminal.selectionText()).toBe(expected)
  // As after a look at another terminal, while this one went on.
  terminal.resetAndWrite(['$ ls', ...lines].join('\r\n'))
  terminal.selectLastOutput()
  expect(terminal.selectionText()).toBe(expected)
})

test.each([
  ['the screen', '\x1b[2J\x1b[3J\x1b[H'],
  ['everything', '\x1bc'],
  ['what is below its first row', '\x1b[H\x1b[J'],
])('the last output of a program that has cleared %s is all that it wrote since', async (_, clearing) => {
  const { terminal } = await createTestTerminal(40, 4)
  terminal.write('$ ls\r\nold\r\n$ npm test')
  terminal.noteInput('npm test\r')
  const results = Array.from({ length: 9 }, (_each, index) => `result ${index}`).join('\r\n')
  // The first 'result' is written before the clearing and must not appear. Nine results don't fit
  // into four rows, so the selection has to reach into the scrollback, and it must leave out the
  // new prompt.
  terminal.write(`\r\nresult\r\n${clearing}${results}\r\n$ `)
  const read = () => {
    terminal.selectLastOutput()
    return terminal.selectionText().split('\n')
  }
  expect([read()[0], read().length]).toEqual(['result 0', 9])
})

const shade = (value: number) => ({ r: value, g: value, b: value })

// `given` is the red part of the colour that was asked for; the colours are greys, so one part is
// enough to tell a change. Text changes only where a colour of the theme is involved and the
// contrast is too low: 90 on the nearly equal grey 240 stays, since the program chose both.
test.each([
  ['usual text on a colour of the theme', '\x1b[41mx', 60, true],
  ['a colour of the theme on itself', '\x1b[31;41mx', 110, true],
  ['a colour of the program on the usual background', '\x1b[38;2;250;250;250mx', 250, true],
  ['text that is read easily', '\x1b[30mx', 0, false],
  ['two colours of the program', '\x1b[38;2;90;90;90;48;5;240mx', 90, false],
  ['the arrow behind a coloured area', '\x1b[31;41m\ue0b0', 110, false],
])('%s: changed so that it can be read?', async (_name, output, given, isChanged) => {
  const theme = { foreground: shade(60), background: shade(255), cursor: shade(0), palette: [shade(0), shade(110)] }
  const { terminal } = await createTestTerminal(20, 4, theme)
  terminal.write(output)
  const { foreground, background } = terminal.snapshot().rowData[0]!.cells[0]!
  expect(foreground.r !== given).toBe(isChanged)
  if (isChanged) expect(contrastRatio(foreground, background)).toBeGreaterThanOrEqual(4.5)
})
