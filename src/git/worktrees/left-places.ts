import { isRecord } from '../../lib/is-record'
import { readJson, writeText } from '../../runtime/browser-storage'
import { getRuntimeKey } from '../../runtime/endpoint'
import type { NewSessionDraft } from '../../sessions/session-ui-store'

type Place = Partial<NewSessionDraft>

const storageKey = () => `mv.sessions.leftPlaces:${getRuntimeKey()}`

/**
 * What has become of the worktree for which a draft was half-written when it was left, by the folder in which the words stand. There
 * the agent would change the user's own files.
 */
function readLeftPlaces(): Record<string, Place> {
  const places = readJson(storageKey(), 'sessionStorage')
  return isRecord(places) ? (places as Record<string, Place>) : {}
}

export const readLeftPlace = (folder: string): Place | undefined => readLeftPlaces()[folder]

/** Null: whoever comes back to the folder stays there. */
export function keepLeftPlace(folder: string, place: Place | null): void {
  const { [folder]: _former, ...others } = readLeftPlaces()
  writeText(storageKey(), JSON.stringify(place ? { ...others, [folder]: place } : others), 'sessionStorage')
}
