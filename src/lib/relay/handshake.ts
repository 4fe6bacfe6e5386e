/*
 * Agrees on keys and options for an encrypted relay channel through two plaintext JSON messages,
 * hello and ready. The application makes a key pair and a nonce, and sends both in its hello along
 * with its offers. The server derives the channel keys from that and its own private key, and
 * answers with the offers it takes. Once the ready arrives, the application derives the same keys
 * from its side. Each end encrypts with the key that the other decrypts with, so the two
 * directions are crossed between them.
 */
import { type RelayHandshakeMessage, relayHandshakeMessage, relayProtocolVersion as v } from '../../contract/relay'
import { parseJson } from '../parse-json'
import { fromBase64Url, toBase64Url } from '../base64url'
import { deriveRelayChannelKeys, importPublicKey, makeKeyPair, nonceLength, requireCryptography } from './channel-keys'
import { createFrameDecryptor, createFrameEncryptor, type FrameDecryptor, type FrameEncryptor } from './encrypted-frames'

type SecureChannel = { encryptor: FrameEncryptor; decryptor: FrameDecryptor }
type ChannelOptions = { batch: boolean; flowControl: boolean }
export type EstablishedChannel = ChannelOptions & { channel: SecureChannel }

/**
 * `ignore` leaves the handshake as it was, and `fail` carries the reason for the caller to act on.
 */
type HandshakeResult = { type: 'ignore' } | ({ type: 'established' } & EstablishedChannel) | { type: 'fail'; reason: string }

/** Null for everything else. */
export function parseHandshakeMessage(text: string): RelayHandshakeMessage | null {
  return relayHandshakeMessage.safeParse(parseJson(text)).data ?? null
}

// ---- the application's side

export type RelayHandshake = {
  helloText: string
  readonly established: boolean
  handleText(text: string): Promise<HandshakeResult>
}

/** Each connection has keys of its own. Only the server with this key can come to the same ones, and so prove who it is. */
export async function createRelayHandshake({
  hostEncPubJwk,
  batch = true,
  flowControl = true,
}: { hostEncPubJwk: JsonWebKey } & Partial<ChannelOptions>): Promise<RelayHandshake> {
  const [hostKey, pair] = await Promise.all([importPublicKey(hostEncPubJwk), makeKeyPair()])
  const nonce = crypto.getRandomValues(new Uint8Array(nonceLength))
  // An exported JWK also has fields such as `ext` and `key_ops`. Only the four that describe the
  // public point go into the hello.
  const { kty, crv, x, y } = await requireCryptography().exportKey('jwk', pair.publicKey)
  // An option that is switched off is left out of the hello altogether, not sent as false.
  const offers = { ...(batch && { batch }), ...(flowControl && { flowControl }) }
  const helloText = JSON.stringify({ t: 'hello', v, clientPubJwk: { kty, crv, x, y }, nonce: toBase64Url(nonce), ...offers })
  let established = false
  return {
    helloText,
    // A getter, because a plain property would keep the false it had when the object was made.
    get established() {
      return established
    },
    async handleText(text) {
      const message = parseHandshakeMessage(text)
      const isReady = message?.t === 'ready'
      // Once the channel stands, a repeated ready does no harm, but other plaintext fails. That
      // includes text that is no handshake message, for which `message` is null.
      if (established) return isReady ? { type: 'ignore' } : { type: 'fail', reason: 'plaintext frame on established channel' }
      if (!isReady) return { type: 'ignore' }
      const keys = await deriveRelayChannelKeys(pair.privateKey, hostKey, nonce)
      // Set only after the keys are derived: if that throws, the handshake stays open and a later
      // ready can still complete it.
      established = true
      return {
        type: 'established',
        batch: batch && message.batch === true,
        flowControl: flowControl && message.flowControl === true,
        channel: { encryptor: createFrameEncryptor(keys.clientToHost), decryptor: createFrameDecryptor(keys.hostToClient) },
      }
    },
  }
}

// ---- the server's side

type Hello = Extract<RelayHandshakeMessage, { t: 'hello' }>

/** Takes every offer. The answer goes out again whenever the same hello comes again, the channel is made once. */
export async function acceptHello(hello: Hello, privateKey: CryptoKey): Promise<EstablishedChannel & { readyText: string }> {
  const clientKey = await importPublicKey(hello.clientPubJwk)
  const keys = await deriveRelayChannelKeys(privateKey, clientKey, fromBase64Url(hello.nonce))
  const { batch = false, flowControl = false } = hello
  return {
    readyText: JSON.stringify({ t: 'ready', v, ...(batch && { batch }), ...(flowControl && { flowControl }) }),
    batch,
    flowControl,
    channel: { encryptor: createFrameEncryptor(keys.hostToClient), decryptor: createFrameDecryptor(keys.clientToHost) },
  }
}
