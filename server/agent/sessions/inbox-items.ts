import type { SessionInboxInfo, SessionInboxItem } from '@opencode/client'
import { ApiError } from '../http/errors'
import type { Metadata, RunInput } from '../kernel'
import { findMessage } from './session-state'
import type { StoredSession } from './stored-session'

/** What a slash command leaves in the metadata of its message: the run is told by it which command was called. */
export function commandMetadata(name: string, args: string): Metadata {
  return { command: { name, arguments: args } }
}

export function commandOf(metadata: Metadata | undefined): RunInput['command'] {
  const command = metadata?.command
  if (typeof command !== 'object' || command === null || Array.isArray(command)) return undefined
  const { name, arguments: args } = command
  return typeof name === 'string' && typeof args === 'string' ? { name, arguments: args } : undefined
}

export function isCommand(item: SessionInboxInfo): boolean {
  return item.type === 'user' && commandOf(item.payload.metadata) !== undefined
}

/** An item of the same id and content, delivered or not. Another content under a used id is a mistake of the caller. */
export function knownItem(session: StoredSession, id: string, item: SessionInboxItem): SessionInboxInfo | null {
  const conflict = () => new ApiError('ConflictError', `The id ${id} is in use for something else`, { resource: id })
  const waiting = session.state.inbox.find((entry) => entry.id === id)
  if (waiting) {
    if (contentOf(waiting) !== contentOf(item)) throw conflict()
    return waiting
  }
  const message = findMessage(session.state, id)
  if (!message) return null
  const text = 'text' in message ? message.text : null
  if (message.type !== item.type || ('text' in item.payload && item.payload.text !== text)) throw conflict()
  return { id, sessionID: session.id, time: { created: message.time.created }, ...item } as SessionInboxInfo
}

function contentOf(item: SessionInboxItem | SessionInboxInfo): string {
  return JSON.stringify([item.type, 'text' in item.payload ? item.payload.text : null])
}
