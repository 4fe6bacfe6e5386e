import type { SessionRecord } from '../../runtime/opencode/records'
import { getGlobalSessionIndex } from '../../sync/global-session-index'
import { useGlobalSessions } from './global-sessions'

/** Every session that this window knows, in the order of the global list; the folders' own records are newer. */
export function listKnownSessions(): SessionRecord[] {
  const { entityById } = useGlobalSessions.getState()
  const live = getGlobalSessionIndex().sessions
  const unlisted = [...live.values()].filter(({ id }) => !entityById.has(id))
  return [...[...entityById.values()].map((session) => live.get(session.id) ?? session), ...unlisted]
}
