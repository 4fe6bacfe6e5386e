/*
 * Turns the messages of a session into texts to search, each with a role, and gives SessionDigests
 * the functions and the schema for it. `listTexts` first cuts off what was reverted, then
 * `textsOf` makes none, one or two entries of each message, and `readRemarks` looks back from a
 * prompt for the remarks that belong to it.
 */
import type { SessionInfo, SessionMessageInfo } from '@opencode/client'
import { z } from 'zod'
import { messageRoleSchema } from '../../src/contract/message-search'
import { SessionDigests } from '../opencode/sessions/session-digests'
import type { Services } from '../services'

/** What one message says in one role. */
const textSchema = z.object({ id: z.string(), role: messageRoleSchema, createdAt: z.number(), text: z.string() })
export type StoredText = z.output<typeof textSchema>

const remarkSchema = z.object({ metadata: z.object({ morvalenContext: z.object({ text: z.string() }) }) })

export type IndexedSession = { id: string; directory: string; title: string | null; texts: StoredText[] }

/** The texts of all sessions. */
export class MessageIndex extends SessionDigests<StoredText[], IndexedSession> {
  constructor(services: Pick<Services, 'openCode' | 'environment' | 'log'>) {
    super(services, {
      folder: 'message-search',
      version: 3,
      stored: z.array(textSchema),
      digest: listTexts,
      open: ({ id, location, title }, texts) => ({ id, directory: location.directory, title: title ?? null, texts }),
    })
  }
}

function listTexts({ revert }: SessionInfo, messages: SessionMessageInfo[]): StoredText[] {
  // Without a revert the id sought is undefined and the index is -1. That has to be caught, for
  // `slice(0, -1)` would drop the last message.
  const reverted = messages.findIndex((message) => message.id === revert?.messageID)
  // `flatMap` also hands over the index and the cut list, which `textsOf` needs to look back.
  return (reverted < 0 ? messages : messages.slice(0, reverted)).flatMap(textsOf)
}

/** Comments on lines, quotes and the like reach OpenCode as messages of their own, just before the prompt that shows them. */
function readRemarks(messages: SessionMessageInfo[], prompt: number): string[] {
  const remarks: string[] = []
  // Ends at the first message of another type, or before the beginning, where `messages[-1]` is
  // undefined. A synthetic message without a remark is skipped, but does not end the walk.
  for (let index = prompt - 1; messages[index]?.type === 'synthetic'; index -= 1) {
    const { data } = remarkSchema.safeParse(messages[index])
    if (data) remarks.unshift(data.metadata.morvalenContext.text)
  }
  return remarks
}

function textsOf(message: SessionMessageInfo, index: number, messages: SessionMessageInfo[]): StoredText[] {
  // Empty text makes no entry. Thoughts and answer of one message share its id and differ only in
  // role.
  const entry = (role: StoredText['role'], text: string) => (text ? [{ id: message.id, role, createdAt: message.time.created, text }] : [])
  // Remarks are found under the id of their prompt, even when it is empty itself: '' with 'Rename
  // total' and 'Say why' becomes these two lines.
  if (message.type === 'user') return entry('user', [message.text, ...readRemarks(messages, index)].join('\n').trim())
  if (message.type === 'shell') return entry('user', message.command.trim())
  if (message.type !== 'assistant') return []
  const said = (type: 'text' | 'reasoning') => message.content.flatMap((part) => (part.type === type ? part.text : [])).join('\n')
  return [...entry('reasoning', said('reasoning')), ...entry('assistant', said('text'))]
}
