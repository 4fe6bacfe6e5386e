import { expect, test } from 'vitest'
import { ServerCallError } from '../runtime/call-server'
import { OpenCodeApiError } from '../runtime/opencode/errors'
import { describeFailure } from './describe-failure'

test.each([
  [new TypeError('Failed to fetch'), 'The server does not answer.'],
  [new Error('archive failed: Failed to fetch', { cause: new TypeError('Failed to fetch') }), 'The server does not answer.'],
  [new Error('archive failed: session directory is unknown'), expect.stringMatching(/folder .* is not known\./)],
  [new OpenCodeApiError('session.fork', 'There is no such message', { status: 404 }), 'There is no such message'],
  [new ServerCallError('fatal: example.org: Connection timed out', 500), 'fatal: example.org: Connection timed out'],
  [undefined, undefined],
])('%s is told in words', (error, words) => {
  expect(describeFailure(error)).toEqual(words)
})
