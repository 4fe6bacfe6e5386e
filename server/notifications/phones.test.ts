import { createDecipheriv, randomBytes } from 'node:crypto'
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import type { PhonePush } from '../../src/contract/push'
import { readEnvironment } from '../environment'
import { eventually } from '../opencode/test-opencode'
import { startServer } from '../start'
import { openPushService } from './test-push-service'

/**
 * Undoes the sealing in phones.ts: 12 bytes up front, the tag in the last 16, the text between.
 * With a wrong key or altered bytes, final() throws.
 */
function read(sealed: string, key: Buffer): unknown {
  const bytes = Buffer.from(sealed, 'base64')
  const decipher = createDecipheriv('aes-256-gcm', key, bytes.subarray(0, 12)).setAuthTag(bytes.subarray(-16))
  return JSON.parse(Buffer.concat([decipher.update(bytes.subarray(12, -16)), decipher.final()]).toString())
}

test('a closed phone hears what the agent asks, its sender does not, and one that is gone is forgotten', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'morvalen-phones-'))
  const sender = await openPushService()
  const variables = {
    PORT: '0',
    MORVALEN_DATA_DIR: folder,
    OPENCODE_URL: 'http://127.0.0.1:9',
    MORVALEN_PHONE_PUSH_URL: `${sender.address}/send`,
  }
  const server = await startServer(readEnvironment(variables), { info() {}, warn() {} })
  try {
    const call = async (method: string, path: string, body: object) =>
      (
        await fetch(`${server.address}/api/push/${path}`, {
          method,
          headers: { 'content-type': 'application/json' },
          body: JSON.stringify(body),
        })
      ).status
    const tell = () =>
      server.services.stream.publish({
        type: 'morvalen:notification',
        properties: { kind: 'question', title: 'May I?', body: 'rm -r build', tag: 'question-ses_1', sessionId: 'ses_1' },
      })
    expect(await (await fetch(`${server.address}/api/push/phones`)).json()).toEqual({ reachable: true })
    const key = randomBytes(32)
    const phone = { token: 'device', platform: 'ios', pushKey: key.toString('base64'), installId: 'phone' }
    expect(await call('POST', 'phones', { ...phone, pushKey: 'short' })).toBe(400)
    expect(await call('POST', 'phones', phone)).toBe(200)
    expect(await call('POST', 'activity', { installId: 'phone', active: false, at: 1 })).toBe(204)
    // The delivery is compared with the server id as it stands after this reset, so the sender
    // must not be given an id remembered from the start.
    await server.services.relay.resetIdentity()
    tell()
    await eventually(() => sender.deliveries.length).toBe(1)
    // Takes the delivery out of the list, leaving it empty.
    const text = sender.deliveries.splice(0)[0]!.body.toString()
    expect(text).not.toContain('build')
    const sent = JSON.parse(text) as PhonePush
    expect(sent).toMatchObject({ token: 'device', platform: 'ios', data: { sessionId: 'ses_1', serverId: server.services.serverId } })
    expect(read(sent.sealed!, key)).toEqual({ title: 'May I?', body: 'rm -r build' })

    sender.gone.add('/send')
    tell()
    // The phone is removed only after the sender's answer has come back, so the call is repeated
    // until the server no longer knows the installation.
    await eventually(() => call('POST', 'activity', { installId: 'phone', active: false, at: 2 })).toBe(404)
  } finally {
    await server.close()
    sender.close()
    await rm(folder, { recursive: true, force: true, maxRetries: 5 })
  }
})
