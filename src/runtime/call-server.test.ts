/*
 * Checks how `callServer` fails: an answer it can't use becomes an error with the server's words
 * and status, while a connection lost in mid-answer keeps its own error.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { z } from 'zod'
import { callServer } from './call-server'
import { isTransientNetworkError } from './opencode/errors'

afterEach(() => void vi.unstubAllGlobals())

test.each([
  ['a refusal', Response.json({ error: 'There is no such branch.' }, { status: 404 }), 'There is no such branch.', 404],
  ['a failure without words', new Response('<h1>Bad gateway</h1>', { status: 502 }), '', 502],
  ['the sign-in page of what stands before the server', new Response('<h1>Sign in</h1>'), '', 200],
])('%s is told', async (_name, response, message, status) => {
  vi.stubGlobal('fetch', async () => response)
  // The sign-in page comes with status 200, so it fails at the schema, not at the status, and that
  // path logs a warning.
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  await expect(callServer('/api/git/branches', z.object({}))).rejects.toMatchObject({ message, status })
})

test('an answer that breaks off is a lost connection', async () => {
  // The body breaks with a TypeError, not a SyntaxError, and so it is thrown on unchanged.
  const body = new ReadableStream({ start: (stream) => stream.error(new TypeError('The body ended early')) })
  vi.stubGlobal('fetch', async () => new Response(body))
  await expect(callServer('/api/git/branches', z.object({}))).rejects.toSatisfy(isTransientNetworkError)
})
