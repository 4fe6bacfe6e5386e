import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { opencodeClient } from '../../../runtime/opencode/client'
import { createFakeServer } from '../../../runtime/opencode/test-server'
import { connectWithKey } from './connect-with-key'
import type { SignInMethod } from './integrations'
import { cancelSignIn, extractDeviceCode, startSignIn, submitSignInCode, useSignInStore } from './sign-ins'

let server: ReturnType<typeof createFakeServer>
const method: SignInMethod = { id: 'web', type: 'oauth', label: 'Web' }
const mill = '/api/integration/mill'
const attempt = `${mill}/connect/oauth/a1`
const answer = (data: unknown) => ({ location: { directory: '/', project: { id: 'p', directory: '/', canonical: '/' } }, data })
const begun = (mode: 'auto' | 'code') => answer({ attemptID: 'a1', url: '', instructions: '', mode, time: { created: 0, expires: 0 } })
const refusal = (message: string) => Response.json({ _tag: 'InvalidRequestError', message }, { status: 400 })
const phase = () => useSignInStore.getState().mill?.phase

beforeEach(() => {
  vi.useFakeTimers()
  for (const level of ['warn', 'error'] as const) vi.spyOn(console, level).mockImplementation(() => {})
  server = createFakeServer({ [`POST ${mill}/connect/oauth`]: begun('auto'), [`DELETE ${attempt}`]: null })
  opencodeClient.reconnectToRuntimeBaseUrl()
})
afterEach(async () => {
  await cancelSignIn('mill')
  vi.useRealTimers()
})

const begin = (onConnected = vi.fn()) => {
  return startSignIn({ integrationID: 'mill', name: 'Mill', method, onConnected }).then(() => onConnected)
}

test('a status that can not be read ends no sign-in, its answer does', async () => {
  const statuses = [new Response(null, { status: 503 }), answer({ status: 'pending', time: {} }), answer({ status: 'complete', time: {} })]
  server.answers[`GET ${attempt}`] = () => statuses.shift()!
  const onConnected = await begin()
  await vi.advanceTimersByTimeAsync(4_500)
  expect(phase()).toMatchObject({ kind: 'waiting' })
  await vi.advanceTimersByTimeAsync(2_000)
  expect(phase()).toBeUndefined()
  expect(onConnected).toHaveBeenCalledOnce()
})

test('a sign-in ends after five minutes, or when it is cancelled, and OpenCode hears of both', async () => {
  server.answers[`GET ${attempt}`] = answer({ status: 'pending', time: {} })
  await begin()
  await vi.advanceTimersByTimeAsync(5 * 60_000 + 2_000)
  expect(phase()).toMatchObject({ kind: 'failed' })
  expect(server.calls().at(-1)).toBe(`DELETE ${attempt}`)

  await begin()
  await cancelSignIn('mill')
  const asked = server.calls().length
  expect(server.calls().at(-1)).toBe(`DELETE ${attempt}`)
  await vi.advanceTimersByTimeAsync(10_000)
  expect([phase(), server.calls().length]).toEqual([undefined, asked])
})

test('a wrong code can be corrected', async () => {
  server.answers[`POST ${mill}/connect/oauth`] = begun('code')
  server.answers[`POST ${attempt}/complete`] = ({ body }) => ((body as { code: string }).code === 'right' ? null : refusal('No.'))
  const onConnected = await begin()
  await submitSignInCode('mill', 'wrong')
  expect(phase()).toMatchObject({ kind: 'awaitingCode', problem: 'No.', isSubmitting: false })
  await submitSignInCode('mill', 'right')
  expect(onConnected).toHaveBeenCalledOnce()
})

test.each([
  ['Enter AB12-CD345 there.', 'AB12-CD345'],
  ['Enter ab12-cd34 there.', undefined],
  ['See XAB12-CD34.', undefined],
])('the device code of %j', (instructions, code) => expect(extractDeviceCode(instructions)).toBe(code))

test.each([
  ['taken', null, { kind: 'connected' }, false],
  ['refused with the first request', 'Incorrect API key provided: s3cret', { kind: 'refused', reason: 'Incorrect API key provided: …' }, true],
  ['good without credit', 'Your credit is used up', { kind: 'doubtful', reason: 'Your credit is used up' }, false],
] as const)('a key that is %s', async (_name, complaint, outcome, isTakenBack) => {
  const old = { type: 'credential', id: 'old', label: 'Old' }
  const connections = [old]
  server.answers[`GET ${mill}`] = () => answer({ id: 'mill', name: 'Mill', methods: [], connections: [...connections] })
  server.answers[`POST ${mill}/connect/key`] = () => {
    connections.push({ ...old, id: 'new' })
    return null
  }
  server.answers['POST /api/small-model/generate'] = () => (complaint ? Response.json({ error: complaint }, { status: 502 }) : { text: 'ready' })
  server.answers['DELETE /api/credential/new'] = null
  expect(await connectWithKey({ providerId: 'mill', integrationID: 'mill', key: 's3cret' })).toEqual(outcome)
  expect(server.calls().filter((call) => call.startsWith('DELETE'))).toEqual(isTakenBack ? ['DELETE /api/credential/new'] : [])
})
