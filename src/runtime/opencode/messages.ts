import type { SessionMessageInfo, SessionMessagesResponse } from '@opencode/client'
import { partShellsHeader } from '../../contract/opencode'
import { getRuntimeKey } from '../endpoint'
import type { ClientCore } from './client-core'
import { convertSessionMessage } from './conversion/convert-message'
import { isMissing, OpenCodeApiError, runOpenCodeOperation } from './errors'
import type { MessageWithParts } from './records'
import { type PageCursor, readCursor } from './sessions'

type Directory = string | null | undefined

export type MessagePageOptions = {
  limit?: number
  cursor?: string
  /** Leaves out long outputs of finished tool calls. */
  partShells?: boolean
}

/** The oldest of its messages first. `next` leads to older ones. */
export type MessagePage = { items: MessageWithParts[]; cursor: PageCursor }

type ListMessages = (headers?: HeadersInit) => Promise<SessionMessagesResponse>

export function createMessageOperations({ clientFor }: ClientCore) {
  /** Servers that stumbled over leaving out outputs. */
  const wholePagesOnly = new Set<string>()

  async function listWithPartShells(list: ListMessages): Promise<SessionMessagesResponse> {
    const runtimeKey = getRuntimeKey()
    try {
      return await list({ [partShellsHeader]: '1' })
    } catch (failure) {
      if (!(failure instanceof OpenCodeApiError && failure.status !== undefined && failure.status >= 500)) throw failure
      const page = await list().catch(() => {
        throw failure
      })
      wholePagesOnly.add(runtimeKey)
      return page
    }
  }

  return {
    /** The session's newest messages, or those before a cursor. */
    async getSessionMessages(
      sessionID: string,
      { limit, cursor, partShells }: MessagePageOptions = {},
      directory?: Directory,
    ): Promise<MessagePage> {
      const client = clientFor(directory)
      for (let from = cursor; ;) {
        // A cursor fixes the order.
        const input = { sessionID, limit, cursor: from, order: from ? undefined : ('desc' as const) }
        const list: ListMessages = (headers) => runOpenCodeOperation('message.list', () => client.message.list(input, { headers }))
        const page = partShells && !wholePagesOnly.has(getRuntimeKey()) ? await listWithPartShells(list) : await list()
        const { next, ...rest } = readCursor(page.cursor)
        const isComplete = limit !== undefined && page.data.length < limit
        const items = page.data.flatMap((message) => convert(message, sessionID) ?? []).reverse()
        if (!next || isComplete) return { items, cursor: rest }
        // A small page may hold only the ends of runs, which are no messages here.
        if (items.length > 0 || next === from) return { items, cursor: { ...rest, next } }
        from = next
      }
    },

    /** The whole message, long outputs included. */
    async getSessionMessage(sessionID: string, messageID: string, directory?: Directory): Promise<MessageWithParts> {
      const operation = 'session.message.get'
      const message = await runOpenCodeOperation(operation, () => clientFor(directory).session.message.get({ sessionID, messageID }))
      const converted = convert(message, sessionID)
      if (!converted) throw new OpenCodeApiError(operation, `unknown kind of message: ${message.type}`)
      return converted
    },

    /** Whether OpenCode took the message: it is in the transcript, or waits for its turn. Rejects when OpenCode doesn't say. */
    async hasSessionMessage(sessionID: string, messageID: string, directory?: Directory): Promise<boolean> {
      const { session } = clientFor(directory)
      try {
        // In this order: a message only ever moves from the inbox to the transcript.
        const inbox = await runOpenCodeOperation('session.inbox.list', () => session.inbox.list({ sessionID }))
        if (inbox.some(({ id }) => id === messageID)) return true
        await runOpenCodeOperation('session.message.get', () => session.message.get({ sessionID, messageID }))
        return true
      } catch (error) {
        if (isMissing(error)) return false
        throw error
      }
    },

    /** Whether the agent has yet to read one of these messages. */
    async isAnyWaiting(sessionID: string, messageIDs: readonly string[], directory?: Directory): Promise<boolean> {
      const inbox = await runOpenCodeOperation('session.inbox.list', () => clientFor(directory).session.inbox.list({ sessionID }))
      return inbox.some(({ id }) => messageIDs.includes(id))
    },

    /** Takes back a message that still waits for its turn. One that no longer does stays, and the answer is the same. */
    cancelWaitingMessage(sessionID: string, inboxID: string, directory?: Directory): Promise<void> {
      return runOpenCodeOperation('session.inbox.cancel', () => clientFor(directory).session.inbox.cancel({ sessionID, inboxID }))
    },
  }
}

function convert(message: SessionMessageInfo, sessionID: string): MessageWithParts | null {
  const converted = convertSessionMessage(message, sessionID)
  return converted && { info: converted.message, parts: converted.parts }
}
