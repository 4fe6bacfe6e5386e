/*
 * Checks what the diagnostic record tells of errors and console calls, and above all what it
 * leaves out: names, free text and foreign addresses. The cases go from single messages through
 * places in the code to the buffer that the events end up in.
 */
import { beforeEach, expect, test } from 'vitest'
import { recordConsoleCall } from './capture-console'
import { describeError, describeUncaughtError, safeErrorMessage } from './describe-errors'
import { forgetDiagnosticEvents, mostEvents, readDiagnosticEvents, recordDiagnosticEvent } from './event-buffer'

// The buffer is shared by the whole module, so events of one test would otherwise show up in the
// next.
beforeEach(forgetDiagnosticEvents)

// Undefined means that nothing of the message is told. A property name of 81 characters or a
// message of 257 is dropped whole, not shortened.
test.each([
  ["Cannot read properties of null (reading 'foo')", 'Cannot read properties of null (reading [property])'],
  [`Cannot set properties of undefined (setting '${'a'.repeat(81)}')`, undefined],
  ['Failed to fetch', 'Failed to fetch'],
  ['order.total is not a function', '[name] is not a function'],
  ['Minified React error #185; visit https://react.dev/errors/185', 'React error #185'],
  ['The password of ada is wrong', undefined],
  ['a'.repeat(257), undefined],
])('%s is told as %s', (message, told) => {
  expect(safeErrorMessage(new Error(message))).toBe(told)
})

const page = 'https://home.test/'

// The hash in a file name goes, whether a dot or a hyphen precedes it. A line of 0 is left out
// while its column stays, and a file from another origin gives no place.
test.each([
  [{ filename: `${page}assets/main.abcd1234.js`, lineno: 10, colno: 5 }, 'type=TypeError asset=main line=10 column=5'],
  [{ filename: `${page}assets/session-chat-pane.abcd1234.js`, lineno: 0, colno: 5 }, 'type=TypeError asset=session-chat-pane column=5'],
  [{ filename: 'https://other.test/assets/main.abcd1234.js', lineno: 1, colno: 1 }, 'type=TypeError location=unverified'],
  [{ filename: `${page}assets/main-BYNVIvUF.js`, lineno: 1, colno: 2 }, 'type=TypeError asset=main line=1 column=2'],
  [{ filename: '', lineno: 0, colno: 0 }, 'type=TypeError location=unavailable'],
])('an uncaught error of %o', (place, told) => {
  expect(describeUncaughtError({ error: new TypeError('private'), message: 'private', ...place }, page)).toBe(told)
})

test('a caught error is told with the place in the application that threw it', () => {
  const error = new RangeError('Invalid array length')
  error.stack = `RangeError: x\n at fn (chrome-extension://x/y.js:1:1)\n at run (${page}assets/git-view.a1.js:7:80)`
  expect(describeError(error)).toBe('type=RangeError message="Invalid array length" asset=git-view line=7 column=80')
})

// The empty list demands that nothing was recorded. "[Queue]" shows that the prefix is matched
// without regard to case.
test.each([
  ['log', '[unknown] words', []],
  ['warn', '[unknown] words', [{ source: 'renderer', action: 'console.warn' }]],
  ['log', '[Queue] words', [{ source: 'renderer/queue', action: 'console.log' }]],
] as const)('console.%s of "%s"', (level, text, told) => {
  recordConsoleCall(level, text, undefined)
  expect(readDiagnosticEvents().events).toMatchObject(told)
})

test('a warning that repeats itself does not push out its cause', () => {
  const record = (action: string) => recordDiagnosticEvent({ at: Date.now(), source: 'renderer', action })
  record('cause')
  for (let count = 0; count < mostEvents * 2; count += 1) record('again')
  // All the repeats share one entry with a count, so two entries are held and none is dropped.
  expect(readDiagnosticEvents()).toMatchObject({ events: [{ action: 'cause' }, { action: 'again', count: mostEvents * 2 }], dropped: 0 })
  for (let count = 0; count < mostEvents; count += 1) record(String(count))
  // The numbered actions all differ and fill the buffer alone, which pushes out exactly the two
  // earlier entries.
  expect(readDiagnosticEvents()).toMatchObject({ dropped: 2 })
})
