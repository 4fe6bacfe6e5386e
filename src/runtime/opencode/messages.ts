import type { SessionMessageInfo, SessionMessagesResponse } from '@opencode-ai/client'
import { serverVersion } from '../../contract/access'
import { partShellsCapability, partShellsHeader } from '../../contract/opencode'
import { getRuntimeKey, needsStreamedFetch } from '../endpoint'
import { runtimeFetch } from '../request'
import type { ClientCore } from './client-core'
import { convertSessionMessage } from './convert-message'
import { OpenCodeApiError, runOpenCodeOperation } from './errors'
import type { MessageWithParts } from './records'
import { type PageCursor, readCursor } from './sessions'
import { SharedRequests } from './shared-requests'

type Directory = string | null | undefined

export type MessagePageOptions = {
  limit?: number
  cursor?: string
  /** Counts only for a first page: a cursor fixes the order. */
  order?: 'asc' | 'desc'
  /** Leaves out long outputs of finished tool calls, where the server can. */
  partShells?: boolean
}

export type MessagePage = { items: MessageWithParts[]; cursor: PageCursor }

type ListMessages = (headers?: HeadersInit) => Promise<SessionMessagesResponse>

export function createMessageOperations({ clientFor }: ClientCore) {
  const partShellsSupport = new Map<string, boolean>()
  const partShellsChecks = new SharedRequests<void>()

  async function checkPartShellsSupport(runtimeKey: string): Promise<void> {
    const response = await runtimeFetch('/api/version', { headers: { Accept: 'application/json' }, cache: 'no-store' })
    const version = response.ok ? serverVersion.safeParse(await response.json().catch(() => null)) : null
    const capabilities = version?.data?.compatibility.capabilities ?? []
    partShellsSupport.set(runtimeKey, capabilities.includes(partShellsCapability))
  }

  /** False until the server's answer is there, which the first call asks for. */
  function serverShellsMessagePages(): boolean {
    const runtimeKey = getRuntimeKey()
    const known = partShellsSupport.get(runtimeKey)
    if (known !== undefined) return known
    // A request that fails teaches nothing: the next call asks again.
    partShellsChecks.share(runtimeKey, () => checkPartShellsSupport(runtimeKey)).catch(() => {})
    return false
  }

  /** A page with left out outputs; a server that stumbles over that is asked for whole pages from then on. */
  async function listWithPartShells(list: ListMessages): Promise<SessionMessagesResponse> {
    const runtimeKey = getRuntimeKey()
    try {
      return await list({ [partShellsHeader]: '1' })
    } catch (failure) {
      if (needsStreamedFetch()) throw failure
      const page = await list().catch(() => {
        throw failure
      })
      partShellsSupport.set(runtimeKey, false)
      return page
    }
  }

  return {
    serverShellsMessagePages,

    learnMessagePageShellsSupport(): void {
      serverShellsMessagePages()
    },

    /** A page of the session's history, the newest message first unless `order` says otherwise. */
    async getSessionMessages(
      sessionID: string,
      { limit, cursor, order, partShells }: MessagePageOptions = {},
      directory?: Directory,
    ): Promise<MessagePage> {
      const input = { sessionID, limit, cursor, order: cursor ? undefined : order }
      const client = clientFor(directory)
      const list: ListMessages = (headers) => runOpenCodeOperation('message.list', () => client.message.list(input, { headers }))
      const page = partShells && serverShellsMessagePages() ? await listWithPartShells(list) : await list()
      const { next, ...rest } = readCursor(page.cursor)
      const isComplete = limit !== undefined && page.data.length < limit
      return {
        items: page.data.flatMap((message) => convert(message, sessionID) ?? []),
        cursor: next && !isComplete ? { ...rest, next } : rest,
      }
    },

    /** The whole message, long outputs included. */
    async getSessionMessage(sessionID: string, messageID: string, directory?: Directory): Promise<MessageWithParts> {
      const operation = 'session.message.get'
      const message = await runOpenCodeOperation(operation, () => clientFor(directory).session.message({ sessionID, messageID }))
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
        await runOpenCodeOperation('session.message.get', () => session.message({ sessionID, messageID }))
        return true
      } catch (error) {
        if (error instanceof OpenCodeApiError && error.status === 404) return false
        throw error
      }
    },

    /** Takes back a message that still waits for its turn. */
    cancelWaitingMessage(sessionID: string, inboxID: string, directory?: Directory): Promise<void> {
      return runOpenCodeOperation('session.inbox.cancel', () => clientFor(directory).session.inbox.cancel({ sessionID, inboxID }))
    },
  }
}

function convert(message: SessionMessageInfo, sessionID: string): MessageWithParts | null {
  const converted = convertSessionMessage(message, sessionID)
  return converted && { info: converted.message, parts: converted.parts }
}
