import { createHash } from 'node:crypto'
import { HttpFailure } from '../http/failure'

/** Stands for a text, so that nobody saves over words that they have not seen. */
export function versionOf(...texts: readonly string[]): string {
  return createHash('sha256').update(texts.join('\0')).digest('base64url').slice(0, 16)
}

/** `version`: of the text that the caller has begun with. Who saves the same text again has lost the answer only. */
export function refuseStaleText(held: string, { text, version }: { text: string; version: string }): void {
  const current = versionOf(held)
  if (current === version || held === text) return
  throw new HttpFailure(409, 'This text has changed meanwhile.', { code: 'TEXT_CHANGED', text: held, version: current })
}
