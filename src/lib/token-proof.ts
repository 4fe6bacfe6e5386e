import { hmac } from '@noble/hashes/hmac.js'
import { sha256 } from '@noble/hashes/sha2.js'
import { utf8ToBytes } from '@noble/hashes/utils.js'
import { toBase64Url } from './base64url'

/** As a server keeps the token of a device. */
export function hashToken(token: string): string {
  return toBase64Url(sha256(utf8ToBytes(token)))
}

/** Shows whoever has set the challenge that the server knows their token. Nobody else learns anything by it. */
export function proveToken(tokenHash: string, challenge: string): string {
  return toBase64Url(hmac(sha256, utf8ToBytes(tokenHash), utf8ToBytes(challenge)))
}
