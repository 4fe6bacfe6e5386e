/*
 * Plays both ends that a notice meets after leaving the server. The service records each request
 * and answers with a status; the receiver makes the keys a browser would subscribe with and opens
 * a recorded body with them. The two share nothing, so a test passes the body from one to the
 * other.
 */
import { createDecipheriv, createECDH, hkdfSync, randomBytes } from 'node:crypto'
import { once } from 'node:events'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'

// For tests: a push service, and the browser's end of it, which reads what the service itself can not (RFC 8188, RFC 8291).

type Delivery = { path: string; headers: Record<string, string | string[] | undefined>; body: Buffer }

/** Takes every message. A path in `gone` belongs to nobody any more. */
export async function openPushService() {
  const deliveries: Delivery[] = []
  const gone = new Set<string>()
  const server = createServer(async (request, response) => {
    const chunks: Buffer[] = []
    for await (const chunk of request) chunks.push(chunk as Buffer)
    const path = request.url ?? ''
    // Recorded before the answer goes out, and for gone paths too, so a test may see a delivery
    // before the sender has acted on its status.
    deliveries.push({ path, headers: request.headers, body: Buffer.concat(chunks) })
    response.writeHead(gone.has(path) ? 410 : 201).end()
  }).listen(0, '127.0.0.1')
  await once(server, 'listening')
  const address = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
  return { address, deliveries, gone, close: () => void server.close() }
}

export function createReceiver() {
  const pair = createECDH('prime256v1')
  const publicKey = pair.generateKeys()
  const secret = randomBytes(16)
  return {
    keys: { p256dh: publicKey.toString('base64url'), auth: secret.toString('base64url') },
    read(body: Buffer): unknown {
      const salt = body.subarray(0, 16)
      // The header is 16 bytes of salt, 4 of record size, one of key length, then the sender's
      // key. With a key of 65 bytes the sealed text begins at 86.
      const senderLength = body.readUInt8(20)
      const sender = body.subarray(21, 21 + senderLength)
      const shared = pair.computeSecret(sender)
      // The receiver's key comes before the sender's; swapped, the derived key differs and `final`
      // throws.
      const input = hkdfSync('sha256', shared, secret, Buffer.concat([Buffer.from('WebPush: info\0'), publicKey, sender]), 32)
      const derive = (purpose: string, length: number) =>
        Buffer.from(hkdfSync('sha256', Buffer.from(input), salt, Buffer.from(`Content-Encoding: ${purpose}\0`), length))
      const sealed = body.subarray(21 + senderLength)
      const decipher = createDecipheriv('aes-128-gcm', derive('aes128gcm', 16), derive('nonce', 12))
      decipher.setAuthTag(sealed.subarray(-16))
      const padded = Buffer.concat([decipher.update(sealed.subarray(0, -16)), decipher.final()])
      // Behind the text stands a 2, and nothing but zeros.
      return JSON.parse(padded.subarray(0, padded.lastIndexOf(2)).toString())
    },
  }
}
