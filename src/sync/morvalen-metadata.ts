import type { MorvalenMetadata } from '../contract/sessions'
import { isRecord } from '../lib/is-record'

type Metadata = Record<string, unknown>

const namespace = 'morvalen'
const nothing: MorvalenMetadata = Object.freeze({})

/** The application's own part of a session's metadata; empty when there is none. */
export function readMorvalenMetadata(session: { metadata?: Metadata } | null | undefined): MorvalenMetadata {
  const own = session?.metadata?.[namespace]
  return isRecord(own) ? own : nothing
}

/** Metadata with these keys of the application changed. Undefined removes a key; an empty part goes, too. */
export function withMorvalenMetadata(metadata: Metadata | undefined, changes: Partial<MorvalenMetadata>): Metadata {
  const own = { ...readMorvalenMetadata({ metadata }), ...changes }
  const kept = Object.entries(own).filter(([, value]) => value !== undefined)
  const { [namespace]: _former, ...others } = metadata ?? {}
  return kept.length > 0 ? { ...others, [namespace]: Object.fromEntries(kept) } : others
}
