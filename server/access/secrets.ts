import { createHash, randomBytes } from 'node:crypto'

/** Long enough that nobody guesses one, so that a plain hash of it may lie on disk. */
export function makeSecret(): string {
  return randomBytes(32).toString('base64url')
}

export function hashSecret(secret: string): string {
  return createHash('sha256').update(secret).digest('base64url')
}
