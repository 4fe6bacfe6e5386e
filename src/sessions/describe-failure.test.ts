/*
 * Checks which words describeFailure chooses for an error: a translated sentence, or what the
 * other side said itself. A table pairs errors with sentences in English, and a last test looks at
 * the order of writing in Hebrew.
 */
import { afterEach, expect, test } from 'vitest'
import { useI18nStore } from '../i18n/i18n-store'
import { withCode } from '../lib/error-code'
import { ServerCallError } from '../runtime/call-server'
import { OpenCodeApiError } from '../runtime/opencode/errors'
import { describeFailure } from './describe-failure'

// Order matters in two rows: a timeout in Git's words is not taken for a silent server, and the
// code 'toString', a name that every object inherits, must not pass for a translation.
test.each([
  [new TypeError('Failed to fetch'), 'The server does not answer.'],
  [new Error('archive failed: Failed to fetch', { cause: new TypeError('Failed to fetch') }), 'The server does not answer.'],
  [withCode(new Error('session directory is unknown'), 'folder-unknown'), expect.stringMatching(/folder .* is not known\./)],
  [new OpenCodeApiError('session.fork', 'There is no such message', { status: 404 }), 'There is no such message'],
  [new ServerCallError('fatal: example.org: Connection timed out', 500), 'fatal: example.org: Connection timed out'],
  [
    new OpenCodeApiError('session.prompt', 'Said in English.', { status: 409, answer: { code: 'queue-full', count: 3 } }),
    '3 messages wait for this session already.',
  ],
  [
    new ServerCallError('The branch "a" is checked out in /b.', 409, 'branch_in_use', { branch: 'a', folder: '/b' }),
    'The branch “a” is checked out in /b.',
  ],
  [new Error('Moved', { cause: new ServerCallError('Whatever', 409, 'changed') }), expect.stringMatching(/changed meanwhile/)],
  [new ServerCallError('This has no text.', 409, 'toString'), 'This has no text.'],
  [undefined, undefined],
])('%s is told in words', (error, words) => {
  // Some rows hold a matcher instead of a text, which toEqual understands and toBe does not.
  expect(describeFailure(error)).toEqual(words)
})

// The tests share the locale store.
afterEach(() => useI18nStore.setState({ locale: 'en' }))

test('words of others keep their full stops at the end of each line in Hebrew', () => {
  useI18nStore.setState({ locale: 'he' })
  // Each line is isolated by itself.
  expect(describeFailure(new Error('fatal: no such branch.\nTry another.'))).toBe(
    '\u2068fatal: no such branch.\u2069\n\u2068Try another.\u2069',
  )
})
