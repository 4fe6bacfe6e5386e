import { normalizePath } from '../../lib/paths'
import type { SessionRecord } from '../../runtime/opencode/records'
import { getChildStoreRegistry } from '../../sync/directories/child-store-registry'
import { getGlobalSessionIndex } from '../../sync/global-session-index'
import { findSessionRecord } from './child-store-sessions'
import { useGlobalSessions } from './global-sessions'
import { getDirectoryForSession } from '../directories/session-directory'
import { resolveSessionDirectory } from './session-records'

/** Every session that this window knows, in the order of the global list; the folders' own records are newer. */
export function listKnownSessions(): SessionRecord[] {
  const { entityById } = useGlobalSessions.getState()
  const live = getGlobalSessionIndex().sessions
  const unlisted = [...live.values()].filter(({ id }) => !entityById.has(id))
  return [...[...entityById.values()].map((session) => live.get(session.id) ?? session), ...unlisted]
}

export function getSessionsByDirectory(directory: string | null | undefined): SessionRecord[] {
  const folder = normalizePath(directory)
  return folder ? listKnownSessions().filter((session) => resolveSessionDirectory(session) === folder) : []
}

export type UserChoice = { agent?: string; providerID?: string; modelID?: string; variant?: string }

/** The agent and the model that the user's last message went to. */
export function getLastUserChoice(sessionId: string): UserChoice | null {
  const directory = getDirectoryForSession(sessionId)
  const state = directory ? getChildStoreRegistry()?.getState(directory) : undefined
  const messages = state?.message[sessionId] ?? []
  const asked = messages.findLastIndex(({ role }) => role === 'user')
  if (!state || asked < 0) return null
  const answer = messages.slice(asked).find((message) => message.role === 'assistant')
  if (answer) {
    const { agent, providerID, modelID, variant } = answer
    return { agent, providerID, modelID, variant }
  }
  // Nobody has answered yet: the session says who will.
  const { agent, model } = findSessionRecord(state, sessionId) ?? {}
  return { agent, providerID: model?.providerID, modelID: model?.id, variant: model?.variant }
}
