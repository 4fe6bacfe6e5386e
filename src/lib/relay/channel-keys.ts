import { type Bytes, encodeText } from './bytes'

export const nonceLength = 32
const keyLength = 32
const info = encodeText('morvalen relay channel v1')
const curve = { name: 'ECDH', namedCurve: 'P-256' }

/** A key for each direction, so that nothing can be sent back to whoever wrote it. */
export type ChannelKeys = { clientToHost: CryptoKey; hostToClient: CryptoKey }

/** Pages without a secure address have no cryptography. */
export function requireCryptography(): SubtleCrypto {
  if (!globalThis.crypto?.subtle) throw new Error('This page has no encryption: open it over https or on the server itself.')
  return crypto.subtle
}

export async function importPublicKey({ kty, crv, x, y }: JsonWebKey): Promise<CryptoKey> {
  return requireCryptography().importKey('jwk', { kty, crv, x, y }, curve, false, [])
}

export async function importPrivateKey({ kty, crv, x, y, d }: JsonWebKey): Promise<CryptoKey> {
  return requireCryptography().importKey('jwk', { kty, crv, x, y, d }, curve, false, ['deriveBits'])
}

export async function makeKeyPair(): Promise<CryptoKeyPair> {
  return (await requireCryptography().generateKey(curve, true, ['deriveBits'])) as CryptoKeyPair
}

/** Both sides come to the same keys: each from its own private key and the public one of the other. */
export async function deriveRelayChannelKeys(privateKey: CryptoKey, publicKey: CryptoKey, nonce: Bytes): Promise<ChannelKeys> {
  if (nonce.length !== nonceLength) throw new Error('invalid handshake nonce length')
  const subtle = requireCryptography()
  const secret = await subtle.deriveBits({ name: 'ECDH', public: publicKey }, privateKey, 256)
  const source = await subtle.importKey('raw', secret, 'HKDF', false, ['deriveBits'])
  const bits = await subtle.deriveBits({ name: 'HKDF', hash: 'SHA-256', salt: nonce, info }, source, 2 * 8 * keyLength)
  const keyFrom = (start: number) => {
    return subtle.importKey('raw', bits.slice(start, start + keyLength), 'AES-GCM', false, ['encrypt', 'decrypt'])
  }
  const [clientToHost, hostToClient] = await Promise.all([keyFrom(0), keyFrom(keyLength)])
  return { clientToHost, hostToClient }
}
