import { type Bytes, concatBytes, viewOf } from './bytes'

// A frame: a byte for the version, 12 bytes that are never the same twice for a key, and what AES-GCM makes of the content.
// These 12 bytes are four by chance and a counter of eight.

const frameVersion = 1
const prefixLength = 4
const ivLength = 12
const headerLength = 1 + ivLength
const shortestCiphertext = 16
export const longestPlaintext = 1024 * 1024

export type FrameEncryptor = { encrypt(plaintext: Bytes): Promise<Bytes> }
export type FrameDecryptor = { decrypt(frame: Bytes): Promise<Bytes> }

export function createFrameEncryptor(key: CryptoKey): FrameEncryptor {
  const prefix = crypto.getRandomValues(new Uint8Array(prefixLength))
  let counter = 0n
  return {
    async encrypt(plaintext) {
      if (plaintext.length > longestPlaintext) throw new Error('plaintext frame exceeds maximum size')
      counter += 1n
      const header = new Uint8Array(headerLength)
      header[0] = frameVersion
      header.set(prefix, 1)
      viewOf(header).setBigUint64(1 + prefixLength, counter)
      const sealed = await crypto.subtle.encrypt({ name: 'AES-GCM', iv: header.subarray(1) }, key, plaintext)
      return concatBytes([header, new Uint8Array(sealed)])
    },
  }
}

/** Takes frames only as they were sent: each once, in order, and none left out, since a text without its middle says something else. */
export function createFrameDecryptor(key: CryptoKey): FrameDecryptor {
  let accepted = 0n
  return {
    async decrypt(frame) {
      if (frame.length < headerLength + shortestCiphertext) throw new Error('encrypted frame too short')
      if (frame[0] !== frameVersion) throw new Error('unsupported encrypted frame version')
      const counter = viewOf(frame).getBigUint64(1 + prefixLength)
      if (counter <= accepted) throw new Error('frame counter regression')
      if (counter > accepted + 1n) throw new Error('encrypted frame missing')
      const plaintext = await crypto.subtle
        .decrypt({ name: 'AES-GCM', iv: frame.subarray(1, headerLength) }, key, frame.subarray(headerLength))
        .catch(() => {
          throw new Error('frame decryption failed')
        })
      accepted = counter
      return new Uint8Array(plaintext)
    },
  }
}
