/*
 * Checks how failures of OpenCode calls are converted and classified. The first tests send a
 * session request through a client on a fake server and look at the error that comes out; the
 * later ones hand hand-made failures straight to the converter and the two classifiers.
 */
import { ClientError } from '@opencode/client'
import { afterEach, expect, test, vi } from 'vitest'
import { isTransientNetworkError, isUnconfirmed, markNetworkFailure, NotSentError, OpenCodeApiError, toOpenCodeApiError } from './errors'
import { createFakeServer } from './test-server'

afterEach(() => vi.unstubAllGlobals())

/**
 * Gives a function rather than a Response, since a response body can be read only once. Objects go
 * out as JSON, strings as they are.
 */
const refuse = (status: number, body: object | string) => () => {
  return typeof body === 'string' ? new Response(body, { status }) : Response.json(body, { status })
}

test.each([
  [
    'a tagged error',
    refuse(404, { _tag: 'SessionNotFoundError', message: 'Gone', sessionID: 'x' }),
    { status: 404, tag: 'SessionNotFoundError', detail: 'Gone' },
    false,
  ],
  [
    'OpenCode being down',
    refuse(503, { _tag: 'ServiceUnavailableError', message: 'Not ready' }),
    { status: 503, tag: 'ServiceUnavailableError', detail: 'Not ready' },
    true,
  ],
  [
    'an error with a reference',
    refuse(500, { _tag: 'UnknownError', message: 'Oops', ref: 'r1' }),
    { status: 500, tag: 'UnknownError', detail: 'Oops', ref: 'r1' },
    false,
  ],
  [
    'a refusal of the server itself',
    refuse(401, { error: 'Sign in first.', code: 'signed-out' }),
    { status: 401, tag: undefined, detail: 'Sign in first.', answer: { code: 'signed-out' } },
    false,
  ],
  ['a call that is unknown there', refuse(404, '<html>'), { status: 404, tag: undefined, detail: 'status 404' }, false],
  ['an answer that is no JSON', () => new Response('hello'), { status: undefined, detail: 'UnsupportedContentType' }, false],
  [
    'the page of a hotel that wants its guests to sign in',
    () => new Response('<html>', { headers: { 'content-type': 'text/html; charset=utf-8' } }),
    { status: undefined, detail: 'transport failure' },
    true,
  ],
  ['no network', () => Promise.reject(new TypeError('Failed to fetch')), { status: undefined, detail: 'transport failure' }, true],
])('%s becomes an error that names the operation', async (_, answer, expected, isTransient) => {
  const { client } = createFakeServer({ 'GET /api/session/x': answer })
  // Should the call succeed, `error` holds the session and the instance check below fails.
  const error = await client.getSession('x').catch((failure: unknown) => failure)
  expect(error).toBeInstanceOf(OpenCodeApiError)
  // A partial match: a `ref` or `answer` that a row leaves out goes unchecked, but a listed
  // `status: undefined` demands that there is none.
  expect(error).toMatchObject({ operation: 'session.get', ...expected })
  // With a status the number decides, so 503 is transient and 500 is not. Without one, only the
  // mark carried over from the original failure can make the converted error transient.
  expect(isTransientNetworkError(error)).toBe(isTransient)
})

test('a connection that breaks while the answer is read may have done its work', async () => {
  // Status and headers arrive intact; the failure shows only when the body is read.
  const broken = new ReadableStream({ pull: (stream) => stream.error(new TypeError('terminated')) })
  const { client } = createFakeServer({
    'GET /api/session/x': () => new Response(broken, { headers: { 'content-type': 'application/json' } }),
  })
  expect(isTransientNetworkError(await client.getSession('x').catch((failure: unknown) => failure))).toBe(true)
})

test('a converted error stays the same object; other values give their text', () => {
  const error = toOpenCodeApiError('first', new ClientError('UnexpectedStatus', { cause: { status: 418 } }))
  expect(error).toMatchObject({ operation: 'first', detail: 'unexpected status', status: 418 })
  // The very same object comes back, so the operation stays "first" and "second" is ignored.
  expect(toOpenCodeApiError('second', error)).toBe(error)
  expect(toOpenCodeApiError('op', 'plain')).toMatchObject({ detail: 'plain', status: undefined })
  // With no message the tag serves as the detail, and the status is looked up by tag.
  expect(toOpenCodeApiError('op', { _tag: 'ShellNotFoundError' })).toMatchObject({ detail: 'ShellNotFoundError', status: 404 })
})

// Both 500s differ only by tag: a failed command is ruled out before the status is looked at. The
// 409 counts through its tag, being below 500.
test.each([
  [{ status: 500, tag: 'UnknownError' }, true],
  [{ status: 500, tag: 'CommandExecutionError' }, false],
  [{ status: 409, tag: 'ConflictError' }, true],
  [{ status: 404, tag: 'SessionNotFoundError' }, false],
])('%s leaves open whether it had its effect: %s', (failure, expected) => {
  expect(isUnconfirmed(failure)).toBe(expected)
})

// Neither text with "timeout" counts, as wording is never consulted. The relay error is an
// ordinary Error and passes only because it was marked; the DOMException passes by its name.
test.each([
  [new NotSentError('timeout'), false],
  [markNetworkFailure(new Error('relay tunnel closed')), true],
  [{ status: 408 }, true],
  [{ status: 400, message: 'Bad' }, false],
  [new DOMException('Stopped', 'AbortError'), true],
  [new Error('The provider answered with a timeout'), false],
  [null, false],
])('%s is transient: %s', (failure, expected) => {
  expect(isTransientNetworkError(failure)).toBe(expected)
})
