/*
 * Checks the relay's encryption from the keys up to the handshake. Fixed key pairs and a frame
 * made elsewhere pin down the derivation and the frame layout, so a change that both sides share
 * still shows. Then one decryptor is fed frames out of order, altered, cut and repeated. The last
 * tests run the handshake between two sides in memory and send a frame over the channel that
 * results.
 */
import { expect, test } from 'vitest'
import { fromBase64Url } from '../base64url'
import type { Bytes } from './bytes'
import { deriveRelayChannelKeys, importPrivateKey, importPublicKey } from './channel-keys'
import { createFrameDecryptor, createFrameEncryptor, longestPlaintext } from './encrypted-frames'
import { acceptHello, createRelayHandshake, parseHandshakeMessage } from './handshake'

// The key pairs of RFC 5903, 8.1. What follows from them was computed with another implementation (OpenSSL).
const initiator = {
  kty: 'EC',
  crv: 'P-256',
  x: '2tC2U5QiHPmwUeH-yleH0Jjf5jf8kLnvlF0MN3JYEYA',
  y: 'UnGgRhzbglLWHxxFb6PlmrH0WzOsz19YOJ4Fd7iZC7M',
  d: 'yI8B9RDZrD9wopLaojFt5UTpqriv6EBJxiqcV4YtFDM',
}
const responder = {
  kty: 'EC',
  crv: 'P-256',
  x: '0S37UonI1PgSCLcCcDmMNCKWlwoLzLdMc2_HVUSUv2M',
  y: 'VvvzyjZswj6BV4VME8WNaqwj8Eatow-DU-dPMwOYcqs',
  d: 'xu-cXXiuASoBEWSss5fOIIhoXY8Gv5vgsoOrRkdr7lM',
}
/**
 * Fixed, unlike in a real handshake, because the known frame below can be read only with the keys
 * that this nonce gives.
 */
const nonce = Uint8Array.from({ length: 32 }, (_, index) => index)
/** "morvalen" from the initiator, with the prefix 0a0b0c0d and the counter 1. */
const knownFrame = '010a0b0c0d00000000000000010c27cffb039b124536fcbeca345ab32bae30db35df1ace0c'

/**
 * Two hex digits make one byte, so "010a" becomes 1 and 10.
 */
const bytesOf = (hex: string) => Uint8Array.from(hex.match(/../g) ?? [], (byte) => parseInt(byte, 16))
const text = (bytes: Bytes) => new TextDecoder().decode(bytes)
const bytes = (content: string) => new TextEncoder().encode(content)

/**
 * Called with the pairs swapped, this gives the other side's view of the same channel.
 */
async function keysOf(own: JsonWebKey, other: JsonWebKey) {
  return deriveRelayChannelKeys(await importPrivateKey(own), await importPublicKey(other), nonce)
}

test('both sides derive the keys and read the frames that another implementation made', async () => {
  const [client, host] = await Promise.all([keysOf(initiator, responder), keysOf(responder, initiator)])
  // Both sides hold both keys, so each of them must be able to read what the client wrote.
  for (const { clientToHost } of [client, host]) {
    expect(text(await createFrameDecryptor(clientToHost).decrypt(bytesOf(knownFrame)))).toBe('morvalen')
  }
  // The answer has counter 1, which a new decryptor expects. When it is refused below, the key is
  // the reason and not the order.
  const answer = await createFrameEncryptor(host.hostToClient).encrypt(bytes('answer'))
  expect(text(await createFrameDecryptor(client.hostToClient).decrypt(answer))).toBe('answer')
  // What a side has sent can't be sent back to it.
  await expect(createFrameDecryptor(host.clientToHost).decrypt(answer)).rejects.toThrow('frame decryption failed')
  await expect(
    deriveRelayChannelKeys(await importPrivateKey(initiator), await importPublicKey(responder), nonce.subarray(1)),
  ).rejects.toThrow('invalid handshake nonce length')
})

test('frames are taken only as they were sent', async () => {
  const { clientToHost } = await keysOf(initiator, responder)
  const { encrypt } = createFrameEncryptor(clientToHost)
  // The calls may overlap: each takes its counter before its first await, so the frames have the
  // counters 1, 2 and 3.
  const [first, second, third] = await Promise.all([encrypt(bytes('first')), encrypt(bytes('')), encrypt(bytes('third'))])
  // One decryptor for the whole test, since it remembers the last accepted counter. The order of
  // the steps below matters.
  const { decrypt } = createFrameDecryptor(clientToHost)
  // Flips the lowest bit of one byte in a copy; the frame itself stays usable for the later steps.
  const changed = (frame: Bytes, index: number) => frame.map((byte, place) => (place === index ? byte ^ 1 : byte))
  const expectFailure = (frame: Bytes, message: string) => expect(decrypt(frame)).rejects.toThrow(message)

  // Counter 2 while none was accepted: only 1 may come next.
  await expectFailure(second, 'encrypted frame missing')
  await expectFailure(changed(first, 0), 'unsupported encrypted frame version')
  // Byte 1 belongs to the random prefix, 13 is the first of the ciphertext and the last one is
  // part of the tag. None of them touches the counter in bytes 5 to 12, so each frame gets as far
  // as the decryption.
  for (const index of [1, 13, first.length - 1]) await expectFailure(changed(first, index), 'frame decryption failed')
  // One byte less than the minimum of 29: a header of 13 and a tag of 16.
  await expectFailure(first.subarray(0, 28), 'encrypted frame too short')
  // The failures before this must not have moved the counter, or the genuine first frame would now
  // be refused.
  expect(text(await decrypt(first))).toBe('first')
  await expectFailure(first, 'frame counter regression')
  // Empty content is valid: its frame has exactly the 29 bytes of the minimum.
  expect(text(await decrypt(second))).toBe('')
  expect(text(await decrypt(third))).toBe('third')
  await expect(encrypt(new Uint8Array(longestPlaintext + 1))).rejects.toThrow('plaintext frame exceeds maximum size')
})

// ---- the handshake

const hostEncPubJwk = { kty: 'EC', crv: 'P-256', x: responder.x, y: responder.y }

/**
 * Plays the server, always with the responder's private key, whichever key the client expects.
 */
async function answerHello(helloText: string) {
  const hello = parseHandshakeMessage(helloText)
  if (hello?.t !== 'hello') throw new Error('That is no hello')
  return acceptHello(hello, await importPrivateKey(responder))
}

// The last row shows that the text "true" is no agreement, and neither is a missing field: JSON
// leaves out what is undefined.
test.each([
  [{}, {}, { batch: true, flowControl: true }],
  [{ batch: false }, {}, { batch: false, flowControl: true }],
  [{}, { batch: 'true', flowControl: undefined }, { batch: false, flowControl: false }],
])('offers %j, answered with %j, agree on %j', async (offers, answer, agreed) => {
  const handshake = await createRelayHandshake({ hostEncPubJwk, ...offers })
  const host = await answerHello(handshake.helloText)
  const ready = JSON.stringify({ ...(JSON.parse(host.readyText) as object), ...answer })
  // The client's own hello, broken JSON, null and another version are passed over, and the
  // handshake still waits for the real answer.
  for (const other of [handshake.helloText, '{', 'null', ready.replace('"v":1', '"v":2')]) {
    expect(await handshake.handleText(other)).toEqual({ type: 'ignore' })
  }
  const result = await handshake.handleText(ready)
  expect(result).toMatchObject({ type: 'established', ...agreed })
  if (result.type !== 'established') return
  expect(text(await host.channel.decryptor.decrypt(await result.channel.encryptor.encrypt(bytes('hello'))))).toBe('hello')

  // Once established, a repeated answer does no harm, but other plaintext ends the connection.
  expect(await handshake.handleText(ready)).toEqual({ type: 'ignore' })
  expect(await handshake.handleText('{"t":"run"}')).toEqual({ type: 'fail', reason: 'plaintext frame on established channel' })
})

test('a server with another key comes to other keys, and no two connections to the same', async () => {
  // The second client expects the initiator's public key, while the server answers with the
  // responder's private one.
  const [one, other] = await Promise.all([createRelayHandshake({ hostEncPubJwk }), createRelayHandshake({ hostEncPubJwk: initiator })])
  expect(fromBase64Url(JSON.parse(one.helloText).nonce)).not.toEqual(fromBase64Url(JSON.parse(other.helloText).nonce))
  const { readyText, channel } = await answerHello(other.helloText)
  // The handshake still counts as established here. The wrong key shows only when the first frame
  // is decrypted.
  const result = await other.handleText(readyText)
  if (result.type !== 'established') throw new Error('Not established')
  await expect(channel.decryptor.decrypt(await result.channel.encryptor.encrypt(bytes('secret')))).rejects.toThrow(
    'frame decryption failed',
  )
})
