import { createHash } from 'node:crypto'
import type { TextWriter } from '../../src/contract/project-context'
import { HttpFailure } from '../http/failure'

/** Stands for a text, so that nobody saves over words that they have not seen. */
export function versionOf(...texts: readonly string[]): string {
  return createHash('sha256').update(texts.join('\0')).digest('base64url').slice(0, 16)
}

const mostKept = 5_000
/** Which text was saved over which other one, by place, and its writer: whoever didn't hear of it sends it again, or writes on. */
const saved = new Map<string, TextWriter | undefined>()

/**
 * The first three are versions. `known`: of the text that the caller has begun with. `isRepeated`: the same call may have arrived before.
 * `writer`: as in the contract.
 */
export type Save = { held: string; next: string; known: string; isRepeated?: boolean; writer?: TextWriter }

/**
 * Null: it may be saved. Else the text is another one by now; `isTaken`: the caller's own was saved before, and others have gone on
 * from there. Saved again, it would bring back what they have deleted since.
 */
export function findHindrance(place: string, save: Save): { code: 'TEXT_CHANGED'; isTaken: boolean } | null {
  const { held, next, known, isRepeated, writer } = save
  const keyOf = (version: string) => [place, known, version].join(' ')
  const key = keyOf(next)
  const last = saved.get(keyOf(held))
  const isOwn = writer !== undefined && last?.id === writer.id && last.step < writer.step
  const isTaken = isRepeated === true && held !== next && saved.has(key)
  if (isTaken || (held !== known && held !== next && !isOwn)) return { code: 'TEXT_CHANGED', isTaken }
  saved.delete(key)
  saved.set(key, writer)
  if (saved.size > mostKept) saved.delete(saved.keys().next().value!)
  return null
}

type TextChange = { text: string; version: string; isRepeated?: boolean; writer?: TextWriter }

/** `version`: of the text that the caller has begun with. Who saves the same text again has lost the answer only. */
export function refuseStaleText(place: string, held: string, { text, version: known, ...call }: TextChange): void {
  const version = versionOf(held)
  const hindrance = findHindrance(place, { held: version, next: versionOf(text), known, ...call })
  if (hindrance) throw new HttpFailure(409, 'This text has changed meanwhile.', { ...hindrance, text: held, version })
}
