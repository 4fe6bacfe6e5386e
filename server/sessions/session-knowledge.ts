import type { InstructionEntryInfo, SessionMessageInfo } from '@opencode-ai/client'
import { z } from 'zod'
import { responseStyleText } from '../../src/contract/response-style'
import type { MorvalenMetadata } from '../../src/contract/sessions'
import { readBody } from '../http/body'
import { sessionPath } from '../opencode/ask-opencode'
import type { OpenCodeLink, Room, Services } from '../services'

const syncRequest = z.object({ directory: z.string(), sessionId: z.string().min(1) })

/** A prompt waits for this. */
const longestWait = 3_000

/** OpenCode refuses longer entries. */
const largestEntry = 8 * 1024
const shortestCut = 200

export const sessionKnowledgeRoom: Room = ({ http }, services) => {
  http.post('/api/session-knowledge/sync', async (context) => {
    const { sessionId } = await readBody(context.req.raw, syncRequest)
    await syncSessionKnowledge(services, sessionId)
    return new Response(null, { status: 204 })
  })
}

/** What the agent is to know in a session beside its conversation, as instruction entries of OpenCode. */
export async function syncSessionKnowledge({ openCode, sessions, settings }: Services, sessionId: string): Promise<void> {
  const { morvalen } = sessions.metadata(sessionId) as { morvalen?: MorvalenMetadata }
  const pinned = (morvalen?.context_obligatory_messages ?? []).map(({ id }) => id)
  await writeEntries(openCode, sessionId, {
    'morvalen.pinned-messages': fitTexts(await readMessageTexts(openCode, sessionId, pinned)),
    'morvalen.response-style': responseStyleText(settings.read()),
  })
}

// ---- entries

/** Writes what differs from what OpenCode has. Null: there must be no such entry. */
async function writeEntries(openCode: OpenCodeLink, sessionId: string, wanted: Record<string, string | null>): Promise<void> {
  const path = `${sessionPath(sessionId)}/instructions/entries`
  const signal = AbortSignal.timeout(longestWait)
  const response = await openCode.request(path, { signal })
  if (!response.ok) return
  const { data } = (await response.json()) as { data: InstructionEntryInfo[] }
  const held = new Map(data.map(({ key, value }) => [key, value]))
  await Promise.all(Object.entries(wanted).map(async ([key, value]) => {
    if (value === (held.get(key) ?? null)) return
    const change = value === null
      ? { method: 'DELETE' }
      : { method: 'PUT', body: JSON.stringify({ value }), headers: { 'content-type': 'application/json' } }
    await openCode.request(`${path}/${key}`, { ...change, signal })
  }))
}

/** One text that OpenCode takes. Texts that are too long together are cut, and of very many the last ones stay. */
function fitTexts(texts: readonly string[]): string | null {
  let kept = texts
  let length = largestEntry
  while (kept.length > 0) {
    const text = kept.map((part) => (part.length > length ? `${part.slice(0, length)}…` : part)).join('\n\n---\n\n')
    if (Buffer.byteLength(JSON.stringify(text)) <= largestEntry) return text
    if (length > shortestCut) length = Math.floor(length * 0.8)
    else kept = kept.slice(1)
  }
  return null
}

// ---- pinned messages

async function readMessageTexts(openCode: OpenCodeLink, sessionId: string, messageIds: readonly string[]): Promise<string[]> {
  const texts = await Promise.all(messageIds.map((id) => readMessageText(openCode, sessionId, id)))
  return texts.filter((text) => text !== '')
}

/** Empty for a message that is gone. */
async function readMessageText(openCode: OpenCodeLink, sessionId: string, messageId: string): Promise<string> {
  const path = `${sessionPath(sessionId)}/message/${encodeURIComponent(messageId)}`
  const response = await openCode.request(path, { signal: AbortSignal.timeout(longestWait) })
  if (!response.ok) return ''
  const { data: message } = (await response.json()) as { data: SessionMessageInfo }
  if (message.type === 'user') return `User: ${message.text.trim()}`
  if (message.type !== 'assistant') return ''
  const text = message.content.flatMap((part) => (part.type === 'text' ? part.text : [])).join('\n').trim()
  return text && `Assistant: ${text}`
}
