/*
 * Runs a real server against a push service on this machine and checks what arrives there, from
 * the HTTP call that subscribes to the decrypted message. The tests share one server, one data
 * folder and one list of deliveries, and they run in order: subscriptions of an earlier test still
 * receive notices in later ones. Hence a test empties the list or looks only for its own devices.
 * Sending goes on in the background, so results are awaited with `eventually`.
 */
import { mkdtemp, readFile, rm, stat } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import type { ClientCreated } from '../../src/contract/devices'
import { wordNotice } from '../../src/contract/notifications'
import { createVisitor } from '../access/test-visitor'
import { readEnvironment } from '../environment'
import { eventually } from '../opencode/test-opencode'
import { type RunningServer, startServer } from '../start'
import { isPublicAddress, isPushEndpoint } from './push-address'
import { createReceiver, openPushService } from './test-push-service'

let folder: string
let server: RunningServer
let service: Awaited<ReturnType<typeof openPushService>>

async function start() {
  const variables = { PORT: '0', MORVALEN_DATA_DIR: folder, OPENCODE_URL: 'http://127.0.0.1:9', MORVALEN_PUSH_SERVICE: service.address }
  server = await startServer(readEnvironment(variables), { info() {}, warn() {} })
}

beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'morvalen-push-'))
  service = await openPushService()
  await start()
})
afterAll(async () => {
  // The server goes first, while the folder it writes to is still there.
  await server.close()
  service.close()
  await rm(folder, { recursive: true, force: true, maxRetries: 5 })
})

async function call(method: string, path: string, body?: object) {
  const init = { method, headers: { 'content-type': 'application/json' }, body: body && JSON.stringify(body) }
  const response = await fetch(`${server.address}/api/push/${path}`, init)
  return { status: response.status, body: response.status === 204 ? null : await response.json() }
}

const receiver = createReceiver()
/**
 * The device's id is also the path of its endpoint, so the path of a delivery tells which device
 * was reached.
 */
const subscriptionOf = (installId: string, endpoint = `${service.address}/${installId}`) => ({
  endpoint,
  keys: receiver.keys,
  origin: 'https://desk.example',
  platform: 'web',
  installId,
})
const notice = { kind: 'completion' as const, title: 'Done: Bread ✓', body: 'It rose.', tag: 'completion-ses_1', sessionId: 'ses_1' }
const tell = () => server.services.stream.publish({ type: 'morvalen:notification', properties: notice })
/**
 * Takes the deliveries out of the list, so the next call sees only what came since. They are
 * sorted because notices to several devices are sent at the same time and may arrive in any order.
 */
const reached = () =>
  service.deliveries
    .splice(0)
    .map(({ path }) => path)
    .sort()

test('what a window is told reaches closed browsers too, sealed, and over a restart with the same key', async () => {
  const { publicKey } = (await call('GET', 'key')).body
  expect(await call('POST', 'subscriptions', subscriptionOf('desk'))).toEqual({ status: 200, body: { ok: true } })
  await server.close()
  await start()
  expect((await call('GET', 'key')).body).toEqual({ publicKey })

  tell()
  await eventually(() => service.deliveries.length).toBe(1)
  const [delivery] = service.deliveries
  // The payload carries no `kind`, and the session's id moves into `data`.
  const { kind: _, sessionId, ...texts } = notice
  expect(receiver.read(delivery!.body)).toEqual({ ...texts, data: { sessionId } })
  expect(delivery!.headers).toMatchObject({ 'content-encoding': 'aes128gcm', authorization: expect.stringContaining(`k=${publicKey}`) })
  expect(reached()).toEqual(['/desk'])
  // Neither the group nor others may have any right to the private key: mode 0o600 gives 0 here,
  // while 0o644 would give 0o044.
  expect((await stat(join(folder, 'push-keys.json'))).mode & 0o077).toBe(0)
})

test('a device has one subscription; one that is gone, taken back or before its user gets nothing', async () => {
  for (const device of ['desk', 'phone', 'lost', 'couch']) await call('POST', 'subscriptions', subscriptionOf(device))
  // The same device with another endpoint replaces its earlier entry, so `/desk` must not be
  // reached below.
  await call('POST', 'subscriptions', subscriptionOf('desk', `${service.address}/desk-anew`))
  service.gone.add('/lost')
  await call('DELETE', 'subscriptions', { endpoint: `${service.address}/couch` })
  // While the phone is in use its notice is held back, so only two of the remaining three devices
  // are reached at first.
  await call('POST', 'activity', { installId: 'phone', active: true, at: 1 })
  tell()
  await eventually(() => service.deliveries.length).toBe(2)
  // `/lost` is still tried once: only the 410 it answers shows that it is gone, and then its
  // subscription is removed.
  expect(reached()).toEqual(['/desk-anew', '/lost'])
  await eventually(async () => (await readFile(join(folder, 'push-subscriptions.json'), 'utf8')).includes('/lost')).toBe(false)

  // The notice came just as the phone was put away.
  await call('POST', 'activity', { installId: 'phone', active: false, at: 2 })
  await eventually(() => service.deliveries.length).toBe(1)
  expect(reached()).toEqual(['/phone'])
})

test('each device is told in its own language, with the times as they are written there', async () => {
  // The third is no language but a path, and the fourth is dropped by `JSON.stringify`, as if the
  // device had never named one. Both are expected to get English.
  const devices = { german: 'de-AT', british: 'en-GB', klingon: '../../tlh', old: undefined }
  for (const [installId, locale] of Object.entries(devices)) await call('POST', 'subscriptions', { ...subscriptionOf(installId), locale })
  // `Date.UTC` counts months from 0, so 11 is December: 24 December 2031, 17:05.
  const time = { time: Date.UTC(2031, 11, 24, 17, 5), timezone: 'UTC' }
  // The task's name itself contains `{time}`. It has to come out unchanged and not be filled in
  // like a placeholder of the text.
  const words = wordNotice(
    { key: 'server.notice.scheduledTask', values: { name: 'Bread {time}' } },
    { key: 'server.task.missed', values: { time } },
  )
  service.deliveries.length = 0
  server.services.notifier.notify({ ...notice, ...words })
  // Counts only the four devices of this test, because `desk` and `phone` from the test before are
  // told as well.
  await eventually(() => service.deliveries.filter(({ path }) => path.slice(1) in devices).length).toBe(4)
  const told = new Map(service.deliveries.splice(0).map(({ path, body }) => [path, receiver.read(body)]))
  expect(told.get('/german')).toMatchObject({ title: 'Geplante Aufgabe: Bread {time}', body: expect.stringContaining('24.12.2031, 17:05') })
  for (const path of ['/british', '/klingon', '/old']) {
    expect(told.get(path)).toMatchObject({ title: 'Scheduled task: Bread {time}', body: expect.stringMatching(/off.*Dec 24, 2031/) })
  }
})

test('a device that was revoked hears nothing more of the agent’s questions', async () => {
  const owner = createVisitor(server.services)
  const { client, token } = (await owner.ask<ClientCreated>('POST', '/api/client-auth/clients', { label: 'Lost phone' })).body
  const phone = createVisitor(server.services, {}, token)
  // Subscribed with the client's token, so the subscription is bound to that client. `kept` is
  // made by another caller and outlasts the revocation.
  await phone.ask('POST', '/api/push/subscriptions', subscriptionOf('revoked'))
  const report = { installId: 'revoked', active: false, at: 1 }
  expect((await phone.ask('POST', '/api/push/activity', report)).status).toBe(204)
  await call('POST', 'subscriptions', subscriptionOf('kept'))
  await owner.ask('DELETE', `/api/client-auth/clients/${client.id}`)
  // Whoever comes back with a new right hears that they have to subscribe anew.
  expect((await owner.ask('POST', '/api/push/activity', report)).status).toBe(404)
  service.deliveries.length = 0
  tell()
  // The arrival at `/kept` shows that the notice went out. The revoked entry is dropped when its
  // turn to be sent comes, so its absence from the file shows that it was handled too.
  await eventually(() => service.deliveries.map(({ path }) => path)).toContain('/kept')
  await eventually(async () => (await readFile(join(folder, 'push-subscriptions.json'), 'utf8')).includes('/revoked')).toBe(false)
  expect(reached()).not.toContain('/revoked')
})

test('nothing is sent into the network of the server', async () => {
  const refused = [
    'http://push.example.org/a',
    'https://127.0.0.1/a',
    'https://[::1]/a',
    'https://localhost/a',
    'https://2130706433/a',
    'https://me:pw@push.example.org/',
  ]
  for (const endpoint of refused) expect(await call('POST', 'subscriptions', subscriptionOf('x', endpoint))).toMatchObject({ status: 400 })
  expect(isPushEndpoint('https://push.example.org/a', null)).toBe(true)
  expect(isPushEndpoint(`${service.address}/a`, null)).toBe(false)
  // The last one lies within the public range 2000::/3 but carries an IPv4 address: `0a00:0001` is
  // 10.0.0.1. It is refused by the separate list for such prefixes.
  const addresses = [
    '10.1.2.3',
    '172.20.0.1',
    '192.168.1.1',
    '169.254.169.254',
    '100.64.0.1',
    '::1',
    'fd00::1',
    'fe80::1',
    '::ffff:10.0.0.1',
    '2002:a00:1::',
  ]
  expect(addresses.filter(isPublicAddress)).toEqual([])
  expect(['93.184.215.14', '2606:2800:21f::1'].filter(isPublicAddress)).toHaveLength(2)
})
