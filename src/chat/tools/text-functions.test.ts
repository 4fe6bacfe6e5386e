/*
 * Pins down how raw tool output and input become the text, names and languages that the chat
 * shows. Most cases are tables of an input and its expected result, run through pure functions.
 * The names of extension tools are the exception: they come from shared state, so that test enters
 * a tool and takes it out again before it ends.
 */
import { describe, expect, it } from 'vitest'
import { translateNow } from '../../i18n/translate-now'
import { getToolLspErrors } from './body/lsp-errors'
import {
  cleanSubagentOutput,
  detectJsonOutput,
  parseGlobOutput,
  parseGrepOutput,
  parseQuestionAnswers,
  parseReadOutput,
} from './outputs/output-parsers'
import { enterExtensionTools } from '../../shell/chat/extension-tools'
import { flattenTerminalOutput } from './terminal-output'
import { formatToolInputSummary, getToolOutputLanguage } from './tool-input'
import { getToolDisplayInfo } from './tool-registry'

describe('terminal output', () => {
  // The expected texts follow from the cursor. In `line1\nline2\x1b[1Aup` it moves from column 5
  // of the second row to column 5 of the first, which gives `line1up`. In `abcdef\x1b[3G\x1b[1K`
  // it stands at index 2, and indexes 0 to 2 turn blank. The bread emoji is two code units but
  // fills one cell, so a single `x` replaces it. An unfinished sequence at the end is swallowed.
  it.each([
    ['50%\r100%', '100%'],
    ['one\r\ntwo', 'one\ntwo'],
    ['abc\bd', 'abd'],
    ['a\x1b[31mred\x1b[0m', 'ared'],
    ['\x1b[32mok\x1b(B\x1b[m done', 'ok done'],
    ['line1\nline2\x1b[1Aup', 'line1up\nline2'],
    ['abc\x1b[2K', ''],
    ['abcdef\r\x1b[3C\x1b[K', 'abc'],
    ['abcdef\x1b[3G\x1b[1K', '   def'],
    ['a\x1b[2;3Hb', 'a\n  b'],
    ['text\x1b]0;title\x07more\x1b]8;;\x1b\\!', 'textmore!'],
    ['🍞 rising\rx', 'x rising'],
    ['cut\x1b[12', 'cut'],
  ])('%j shows as %j', (text, shown) => expect(flattenTerminalOutput(text)).toBe(shown))

  it('stays small however far the cursor is sent', () => {
    const shown = flattenTerminalOutput('\x1b[999999999;999999999Hend'.repeat(100))
    // The first jump uses up all 100,000 synthetic cells on rows, and later jumps stay on the last
    // row. That leaves 100,000 line breaks and 100 times `end`, which is 100,300 characters.
    expect(shown.length).toBeLessThan(200_000)
    expect(shown).toMatch(/end$/)
  })
})

describe('the output of a read', () => {
  const read = (body: string, type = 'file') => {
    // Notes carry the word `note` in place of a number, so one comparison checks both the kind of
    // a line and its text.
    const { lines } = parseReadOutput(`<type>${type}</type><content>${body}</content>`)
    return lines.map(({ lineNumber, text, isInfo }) => [isInfo ? 'note' : lineNumber, text])
  }

  it('keeps code in parentheses and the blank lines around it', () => {
    expect(read('1: (defun a ())\n2: \n3:   (b)\n4: c')).toEqual([
      [1, '(defun a ())'],
      [2, ''],
      [3, '  (b)'],
      [4, 'c'],
    ])
  })

  // The note arrives numbered like a line of the file, yet must lose its number.
  it('knows the note at the end, and drops the blank line before it', () => {
    expect(read("1: a\n2: \n3: (File has more lines. Use 'offset' 3)")).toEqual([
      [1, 'a'],
      ['note', "(File has more lines. Use 'offset' 3)"],
    ])
  })

  // The first closing tag is itself a line of the file, so the content must not end there.
  it('shows all of a file that holds the closing tag, and the note behind it', () => {
    const { lines } = parseReadOutput('<type>file</type>\n<content>\n1: </content>\n2: b\n</content>\n\n(File has more lines.)')
    expect(lines.map(({ text }) => text)).toEqual(['</content>', 'b', '(File has more lines.)'])
  })

  // In a folder, `12: notes` is the whole name of an entry, so its digits must stay in the text.
  it('does not number the entries of a folder', () => expect(read('12: notes', 'directory')).toEqual([[null, '12: notes']]))
})

// The colon after a drive letter must not end the file name, and later colons belong to the
// content. Matches of one file are grouped even when other lines stand between them. The count is
// 4, one for each line, though `nothing` appears in no group.
it('groups what searches found', () => {
  expect(parseGrepOutput('C:\\a.ts:3:x: 1\nb:text\nnothing\nC:\\a.ts:9:')).toEqual({
    count: 4,
    notes: [],
    files: [
      [
        'C:\\a.ts',
        [
          { lineNum: '3', content: 'x: 1' },
          { lineNum: '9', content: '' },
        ],
      ],
      ['b', [{ lineNum: '', content: 'text' }]],
    ],
  })
  // Files without a folder go under `/`. Both folders and names come out sorted, whatever the
  // order of the input.
  expect(parseGlobOutput('src/b\ntop\nsrc/a').folders).toEqual([
    ['/', ['top']],
    ['src', ['a', 'b']],
  ])
})

// A path may begin with a parenthesis, as `(shop)/page.tsx` does, and still counts as a finding,
// unlike the note below it.
it.each([
  ['No files found.', 0],
  ['(shop)/page.tsx\n\n(12 more files. Use a more specific pattern or path.)', 1],
])('takes no note of a search for a finding: %j', (output, count) => {
  for (const parse of [parseGlobOutput, parseGrepOutput]) expect(parse(output)).toMatchObject({ count, notes: [output.split('\n').at(-1)] })
})

// Only objects and arrays count. `null` and `"a"` are valid JSON too, but are expected to be
// treated as plain text.
it.each([
  [' [1] ', true],
  ['{}', true],
  ['[', false],
  ['null', false],
  ['"a"', false],
  ['{a}', false],
])('%j is JSON: %s', (text, isJson) => {
  expect(detectJsonOutput(text).isJson).toBe(isJson)
})

// Answers may hold quotes, line breaks and commas, or be empty, so none of these alone can mark
// where a pair ends.
it.each([
  [
    '"Which?"="The "old" one"\n"Why?"="a\nb"',
    [
      ['Which?', 'The "old" one'],
      ['Why?', 'a\nb'],
    ],
  ],
  [
    'User has answered your questions: "A"="1, 2", "B"="". You can now continue.',
    [
      ['A', '1, 2'],
      ['B', ''],
    ],
  ],
])('reads the answers in %j', (output, pairs) => expect(parseQuestionAnswers(output).map(Object.values)).toEqual(pairs))

// Only the outer wrapping goes; tags within the report itself stay.
it('takes the wrapping off the report of a subagent', () => {
  expect(cleanSubagentOutput('task_id: ses_1 (to resume)\n\n<task_result>\nDone <b>well</b>\n</task_result>')).toBe('Done <b>well</b>')
})

// Null and empty fields are left out. A shell call with an empty command falls back to the list of
// its fields, while an edit shows its path and leaves out the text it replaces.
it.each([
  [
    'other',
    { filePath: 'a.md', replace_all: true, none: null, empty: '', list: [1] },
    'File path: a.md\nReplace all: Yes\nList: [\n  1\n]',
  ],
  ['bash', { command: 'ls', timeout: 5 }, 'ls'],
  ['shell', { command: '', timeout: 5 }, 'Timeout: 5'],
  ['edit', { file_path: 'a', oldString: 'x' }, 'File path: a'],
])('words the input of %s', (tool, input, text) => expect(formatToolInputSummary(input, tool, translateNow)).toBe(text))

it.each([
  ['read', '', { path: 'a/b.py' }, 'python'],
  ['read', '{}', {}, 'text'],
  ['webfetch', ' [1]', {}, 'json'],
  ['webfetch', '{ ```', {}, 'markdown'],
  ['webfetch', '<p>', {}, 'html'],
])('colours what %s answers with %j', (tool, output, input, language) => expect(getToolOutputLanguage(tool, output, input)).toBe(language))

// `constructor` is a name that plain objects inherit, so it shows that the lookup finds registered
// tools only.
it.each([
  ['Bash', 'Shell Command'],
  ['mcp__github__create_issue', 'Mcp github create issue'],
  ['constructor', 'Constructor'],
])('calls the tool %s "%s"', (tool, name) => expect(getToolDisplayInfo(tool).displayName).toBe(name))

it('lists errors of the changed file from 1, and no warnings', () => {
  const found = [{ message: 'warning', severity: 2 }, { message: ' first ', range: { start: { line: 2, character: 0 } } }, null]
  const diagnostics = { '/p/a.ts': [...found, ...Array(6).fill({ message: 'more', severity: 1 })] }
  const errors = getToolLspErrors('edit', { path: 'a.ts' }, { diagnostics }, '/p')
  expect(errors).toMatchObject({ displayPath: 'a.ts', remaining: 2 })
  expect(errors?.diagnostics[0]).toEqual({ message: 'first', line: 3, character: 1 })
})

it('calls a tool of an extension as that does, for as long as it is there', () => {
  // A function, because the name has to be read anew after each change.
  const name = () => getToolDisplayInfo('extension-tides_next_tide').displayName
  const leave = enterExtensionTools({ 'extension-tides_next_tide': { title: 'Next tide' } })
  expect(name()).toBe('Next tide')
  leave()
  expect(name()).toBe('Extension tides next tide')
})
