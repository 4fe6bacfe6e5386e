/*
 * Checks the plain functions behind the messages of a chat: links, errors, result cards, prompt
 * parts, mentions, times, shell commands, pictures, agent colours and the markdown export. Most
 * tests are tables whose rows pair an input with its expected result, often next to a near miss
 * that must come out differently. Expected words are the English ones, so the translations are
 * under test as well.
 */
import { afterEach, describe, expect, test, vi } from 'vitest'
import { translateNow } from '../../i18n/translate-now'
import type { AssistantMessage, ShellMessage } from '../../runtime/opencode/records'
import { getDefaultTheme } from '../../theme/built-in-themes/built-in-themes'
import { createAgentColorResolver } from '../../kit/pickers/agents/agent-colors'
import { parseGeneratedResult } from './assistant/generated-result'
import { listSentFiles } from './attachments/sent-files'
import { describeMessageError, findRetryReason } from './message-error'
import { buildMessageLink, parseMessageLink } from './message-link'
import { normalizeMessagePartsForDisplay } from './message-parts'
import { formatMessageTime } from '../../i18n/message-time'
import { buildSessionMarkdown, sessionExportFileName } from './session-markdown'
import { shellMessageToToolPart } from './special/run-tool-parts'
import { answer, call, file, prompt, text, thought } from './test-messages'
import { linkPromptMentions } from './user/prompt-mentions'

// Gives the real clock back after the test that freezes it, which would otherwise leave its date
// to the tests that follow.
afterEach(() => vi.useRealTimers())

test.each([
  [buildMessageLink('abc', 'm1'), { sessionId: 'abc', messageId: 'm1' }],
  [buildMessageLink('abc', 'm1', 'http://here'), { sessionId: 'abc', messageId: 'm1' }],
  ['MORVALEN://Session/abc', { sessionId: 'abc', messageId: null }],
  [' ses_12ab ', { sessionId: 'ses_12ab', messageId: null }],
  ['morvalen://session/abc/extra', null],
  ['other://session/abc', null],
  ['http://elsewhere/?session=abc', null],
  ['http://here/?message=m1', null],
])('the link %s', (link, target) => expect(parseMessageLink(link, ['http://here'])).toEqual(target))

// The order of the checks matters here: a retry stays a retry although its text, "unauthorized",
// also reads like a refused sign-in. The number 401 must stand alone and come with "auth" or
// "token", so "4010 token" and "401 items" remain ordinary failures. "Aborted" is recognised in
// the type or the message, whatever its case and outer spaces.
test.each([
  [{ type: 'SessionRetry', message: 'unauthorized' }, 'retry', /tries again. unauthorized$/],
  [{ type: 'x', message: ' Aborted ' }, 'stopped', /^Stopped/],
  [{ type: 'aborted', message: 'Interrupted' }, 'stopped', /^Stopped/],
  [{ type: 'x', message: 'error 401: invalid auth' }, 'failed', /sign-in/],
  [{ type: 'x', message: 'OAuth login failed' }, 'failed', /sign-in/],
  [{ type: 'x', message: 'error 4010 token' }, 'failed', /failed: error 4010 token$/],
  [{ name: 'APIError', data: { message: '401 items' } }, 'failed', /failed: 401 items$/],
])('the error %j', (error, kind, words) => {
  expect(describeMessageError(error, translateNow)).toMatchObject({ kind, text: expect.stringMatching(words) })
})

test('an answer says why it is tried again, until an attempt brings something', () => {
  const info = answer([], { retry: { attempt: 1, at: 0, error: { type: 'overloaded', message: 'Too busy' } } }).info as AssistantMessage
  const notice = describeMessageError(findRetryReason(info, []), translateNow)
  expect(notice).toMatchObject({ kind: 'retry', text: expect.stringMatching(/Too busy$/) })
  expect(findRetryReason(info, [text('At last')])).toBeUndefined()
})

// An answer becomes a card when the whole of it is one JSON object, bare or in a single fence.
// Words around the fence, a second fence or an unfamiliar field such as "year" leave it as text.
// Blank highlights are dropped before the list is cut to three, hence a, b, c.
test.each([
  ['{"subject":" Fix ","highlights":["a"," ","b","c","d"]}', { kind: 'commit', subject: 'Fix', highlights: ['a', 'b', 'c'] }],
  ['```json\n{"title":"Add"}\n```\n', { kind: 'pr', title: 'Add', body: '' }],
  ['{"subject":"Maths","body":"Sums"}', null],
  ['{"title":"The Hobbit","year":1937}', null],
  ['{"subject":"Fix","highlights":[2]}', null],
  ['Send this:\n```json\n{"title":"Add"}\n```', null],
  ['```json\n{"title":"a"}\n```\nand\n```json\n{"title":"b"}\n```', null],
  ['{"name":"a"}', null],
])('the answer %j as a card', (words, result) => expect(parseGeneratedResult(words)).toEqual(result))

test('a prompt shows linked requests as attachments, and no lines that a comment stands for', () => {
  // The label has a backslash and a plain space, while the address has slashes and %20: both are
  // brought to src/a b.txt before they are compared.
  const comment = {
    kind: 'code-comment',
    source: 'file',
    fileLabel: 'src\\a b.txt',
    startLine: 3,
    endLine: 9,
    language: '',
    code: '',
    text: '',
  }
  const request = { kind: 'change-request', provider: 'gitlab', number: 7, title: 'Retry', url: 'https://x/7' }
  const kept = [file('file:///repo/src/a%20b.txt?start=3&end=8'), file('file:///repo/xsrc/a%20b.txt?start=3&end=9')]
  const parts = [text('', { morvalenContext: comment }), text(' '), file('file:///repo/src/a%20b.txt?start=3&end=9'), ...kept]
  // Of six parts four remain. The blank text and the commented file go, but the empty text with
  // the comment stays because its payload counts as content. A GitLab request gets the "MR !"
  // prefix, yet shares its mime type with GitHub's.
  expect(normalizeMessagePartsForDisplay([...parts, text('', { morvalenContext: request })], 'user')).toEqual([
    parts[0],
    ...kept,
    expect.objectContaining({ type: 'file', mime: 'application/vnd.github.pull-request-link', filename: 'MR !7: Retry' }),
  ])
})

// Unknown names stay as they are, and the agent is linked at its first mention only. Code and
// existing links are left untouched, even in a fence that is never closed. In the last row the
// backticks followed by words do not close the fence, but the four on their own line do.
test.each([
  ['$tidy, not $other', '[tidy](#morvalen-skill:tidy), not $other'],
  ['@plan and @plan', '[@plan](#morvalen-agent:plan) and @plan'],
  ['See [a (1).png].', 'See [a (1).png](#morvalen-attachment:icon:a%20%281%29.png).'],
  ['@src/b.ts, not ab.ts or b.tsx', '[b.ts](#morvalen-attachment:icon:b.ts), not ab.ts or b.tsx'],
  ['@/shop/src/b.ts, not @src/b.ts', '[src/b.ts](#morvalen-attachment:icon:src%2Fb.ts), not [b.ts](#morvalen-attachment:icon:b.ts)'],
  ['`b.ts` [b.ts](http://x)\n```sh\necho $tidy b.ts', '`b.ts` [b.ts](http://x)\n```sh\necho $tidy b.ts'],
  ['```\n$tidy\n``` [b.ts]\n````\n$tidy', '```\n$tidy\n``` [b.ts]\n````\n[tidy](#morvalen-skill:tidy)'],
])('the mentions in %j', (words, linked) => {
  const known = { skills: new Set(['tidy']), agent: { name: 'plan', token: '@plan' }, attachments: ['a (1).png', 'b.ts'] }
  expect(linkPromptMentions(words, known, () => 'icon')).toBe(linked)
})

// Dates are built in local time, as is the frozen noon below, so the labels hold in any time zone.
// "Yesterday" has to work across the turn of the year.
test.each([
  [new Date(2025, 0, 1, 0, 5), '00:05'],
  [new Date(2024, 11, 31, 23, 59), 'Yesterday, 23:59'],
  [new Date(2024, 11, 30, 9, 0), 'Dec 30, 2024, 09:00'],
  [new Date(NaN), ''],
])('on New Year’s Day %s reads %j', (date, label) => {
  vi.useFakeTimers({ now: new Date(2025, 0, 1, 12) })
  expect(formatMessageTime(date.getTime(), '24h')).toBe(label)
})

test.each<[Partial<ShellMessage>, object]>([
  [{ status: 'running' }, { status: 'running', metadata: { output: 'so far' } }],
  [{ exit: 0 }, { status: 'completed', output: 'so far' }],
  [{ exit: 2 }, { status: 'error', error: 'exited (2)' }],
  [
    { status: 'killed', signal: 'SIGTERM', exit: 143 },
    { status: 'error', error: 'killed (SIGTERM)' },
  ],
  [{ status: 'timeout' }, { status: 'error', error: 'timeout' }],
])('the user’s command %j', (fields, state) => {
  // The row's fields are spread last and so replace these defaults; the rows with just an exit
  // code keep the status "exited".
  const message = {
    id: 'm',
    command: 'ls',
    status: 'exited',
    output: { output: 'so far' },
    time: { created: 1 },
    ...fields,
  } as ShellMessage
  expect(shellMessageToToolPart(message).state).toMatchObject(state)
})

test.each([
  ['data:image/png;base64,aGk=', true],
  ['file:///home/a.png', true],
  ['https://secret.stranger.test/a.png', false],
  ['//secret.stranger.test/a.png', false],
])('a picture at %s is shown by itself: %s', (url, isImage) => {
  // The mime type is that of a picture in each row, so the address alone decides.
  const picture = Object.assign(file(url), { mime: 'image/png' })
  expect(listSentFiles([picture], '')).toMatchObject([{ isImage }])
})

test('agents differ in colour, whatever their order, unless they have one of their own', () => {
  // "plan" is listed twice to show that a duplicate does not disturb the colours.
  const agents = ['plan', 'build', 'review', 'plan'].map((name) => ({ name, mode: 'primary' as const }))
  const colorsOf = (listed: typeof agents) =>
    ['build', 'plan', 'review'].map((name) => createAgentColorResolver(getDefaultTheme('dark'), listed)(name).color)
  expect(new Set(colorsOf(agents)).size).toBe(3)
  expect(colorsOf(agents.toReversed())).toEqual(colorsOf(agents))
  const withOwnColor = createAgentColorResolver(getDefaultTheme('dark'), [{ name: 'build', mode: 'primary', color: '#123456' }])
  expect(withOwnColor('build').color).toBe('#123456')
})

describe('a session as a document', () => {
  test('has one heading a speaker, one line a call, and no code that runs on', () => {
    // The two answers in a row must share one heading, and the thought must not appear. The
    // command holds a backtick and a line break, which calls for a double-backtick span on one
    // line. The last text opens a fence of four backticks that its inner three cannot close, so
    // the export has to add four.
    const records = [
      prompt(text('Hello')),
      answer([thought('secret'), call('shell', { status: 'error', input: { command: 'echo `a`\nb' } })]),
      answer([text('````ts\n```\nhalf')], { error: { type: 'aborted', message: 'Interrupted' } }),
    ]
    const child = { title: 'Look', agent: 'explore', records: [prompt(text('Go'))], children: [] }
    const time = '*Mar 5, 2024, 09:07*'
    // Splitting at blank lines makes each block one entry. The sub-session's headings sit one
    // level deeper than the root's.
    expect(buildSessionMarkdown(records, 'A\ntitle', [child]).split('\n\n')).toEqual([
      '# A title',
      '## User',
      time,
      'Hello',
      '## Assistant (Build)',
      time,
      expect.stringMatching(/^- \*\*.+\*\* `` echo `a` b `` \(failed\)$/),
      '````ts\n```\nhalf\n````',
      '> Error: Interrupted',
      '---',
      '## Subagent: Look (explore)',
      '### User',
      time,
      'Go\n',
    ])
  })

  // Letters of any script are kept in lower case, and a title that leaves nothing usable falls
  // back to "session".
  test.each([
    ['../Größe: 上传?', 'größe-上传.md'],
    ['?', 'session.md'],
    [null, 'session.md'],
  ])('named %j is saved as %s', (title, name) => {
    expect(sessionExportFileName(title)).toBe(name)
  })
})
