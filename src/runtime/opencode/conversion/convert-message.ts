/*
 * Turns a message from OpenCode's message list into the application's message record and its
 * parts. The record takes the facts of the message as a whole, while the content of user and
 * assistant messages becomes separate parts; other kinds keep their text in the record. Part ids
 * are built from the message id and a position, or from the call id for tools, so converting the
 * same message again gives the same ids. Content of an unknown kind is skipped, and a message of
 * an unknown kind gives null.
 */
import type {
  PromptFileAttachment,
  SessionInboxUserPayload,
  SessionMessageAssistant,
  SessionMessageInfo,
  SessionMessageShell,
} from '@opencode/client'
import type { LeftOutFile } from '../../../contract/opencode'
import { definedOnly } from '../../../lib/defined-only'
import type { MessageRecord, PartRecord } from '../records'
import { convertToolCall } from './convert-tool-call'
import { reasoningPartId, textPartId, userAgentPartId, userFilePartId, userTextPartId } from './part-ids'

type MessageScope = { sessionID: string; messageID: string }

/** Null for a kind of message that this application does not know. */
export function convertSessionMessage(
  message: SessionMessageInfo,
  sessionID: string,
): { message: MessageRecord; parts: PartRecord[] } | null {
  const record = convertInfo(message, sessionID)
  return record && { message: definedOnly(record), parts: convertParts(message, { sessionID, messageID: message.id }) }
}

/**
 * Both kinds hand on their times, since texts have none of their own. An assistant message without
 * `completed` is still being written.
 */
function convertParts(message: SessionMessageInfo, scope: MessageScope): PartRecord[] {
  if (message.type === 'user') return convertUserContent(message, { ...scope, created: message.time.created })
  if (message.type === 'assistant') return convertAssistantContent(message.content, { ...scope, ...message.time })
  return []
}

function convertInfo(message: SessionMessageInfo, sessionID: string): MessageRecord | null {
  // `time` is copied, so the record does not share that object with OpenCode's message.
  const base = { id: message.id, sessionID, time: { ...message.time }, metadata: message.metadata }
  switch (message.type) {
    case 'user':
      return { ...base, role: 'user' }
    case 'assistant':
      return { ...base, role: 'assistant', ...assistantFields(message) }
    case 'synthetic':
    case 'system':
      return { ...base, role: message.type, ...definedOnly({ text: message.text, description: message.description }) }
    case 'skill':
      return { ...base, role: 'skill', skill: message.skill, name: message.name, text: message.text }
    case 'shell':
      return { ...base, role: 'shell', ...shellFields(message) }
    // A failed compaction has an error in place of a summary, and a running one has no cost or
    // tokens yet.
    case 'compaction':
      return {
        ...base,
        role: 'compaction',
        status: message.status,
        reason: message.reason,
        ...(message.status === 'failed' ? { summary: '', error: message.error } : { summary: message.summary }),
        ...(message.status !== 'running' && { cost: message.cost, tokens: message.tokens }),
      }
    case 'agent-switched':
      return { ...base, role: 'agent-switched', agent: message.agent, previous: message.previous }
    case 'model-switched':
      return { ...base, role: 'model-switched', model: message.model, previous: message.previous }
    // Only the directories are kept, and the old one is undefined when OpenCode names no previous
    // location.
    case 'location-switched': {
      const { location, previous } = message
      return { ...base, role: 'location-switched', directory: location.directory, previous: previous?.location.directory }
    }
    default:
      return null
  }
}

/**
 * The model is flattened: `{ providerID: 'lab', id: 'large' }` becomes `providerID: 'lab'` and
 * `modelID: 'large'`.
 */
function assistantFields({ agent, model, finish, error, cost, tokens, snapshot, retry }: SessionMessageAssistant) {
  const { providerID, id: modelID, variant } = model
  return { agent, providerID, modelID, variant, finish, error, cost, tokens, snapshot, retry }
}

/** Not every OpenCode names the signal that ended the command. */
function shellFields({ shellID, command, status, exit, output, signal }: SessionMessageShell & { signal?: string }) {
  return { shellID, command, status, exit: readExitCode(exit), signal, output }
}

/** OpenCode writes what is no number as a text ("NaN", "Infinity"): then there is no exit code. */
export function readExitCode(exit: unknown): number | undefined {
  // Tests the type and not the truth of the value, so 0, the code of success, is kept.
  return typeof exit === 'number' && Number.isFinite(exit) ? exit : undefined
}

/**
 * Takes just the fields that a listed user message and a payload still in the inbox have in
 * common, so both can be converted alike. The order is text, files, agents; empty text gives no
 * part.
 */
export function convertUserContent(
  { text, files = [], agents = [] }: Pick<SessionInboxUserPayload, 'text' | 'files' | 'agents'>,
  { sessionID, messageID, created }: MessageScope & { created: number },
): PartRecord[] {
  // Built anew so that `created` is not spread into the parts.
  const scope = { sessionID, messageID }
  const parts: PartRecord[] = []
  if (text) {
    parts.push({ id: userTextPartId(messageID), ...scope, type: 'text', text, time: { start: created, end: created } })
  }
  // The index becomes part of the id, so the files must keep their order for a part to keep its
  // id.
  files.forEach((file, index) => {
    const origin = file.source?.type === 'uri' ? file.source.uri : undefined
    const facts = { mime: file.mime, filename: file.name, url: attachmentUrl(file), origin }
    parts.push(definedOnly({ id: userFilePartId(messageID, index), ...scope, type: 'file' as const, ...facts }))
  })
  agents.forEach(({ name, mention }, index) => {
    const source = mention && { start: mention.start, end: mention.end, value: mention.text }
    parts.push(definedOnly({ id: userAgentPartId(messageID, index), ...scope, type: 'agent' as const, name, source }))
  })
  return parts
}

/** An attachment that says neither what it holds nor where it lies is empty. */
function attachmentUrl({ data, mime, source, address }: Partial<PromptFileAttachment & Pick<LeftOutFile, 'address'>>): string {
  // An address comes first, then the source's own URI if there is no data, and last a data URL:
  // `aGk=` as image/png gives `data:image/png;base64,aGk=`.
  return address ?? (!data && source?.type === 'uri' ? source.uri : `data:${mime};base64,${data ?? ''}`)
}

/** `created` and `completed` are the message's: texts carry no times of their own. */
function convertAssistantContent(
  content: SessionMessageAssistant['content'],
  { sessionID, messageID, created, completed }: MessageScope & { created: number; completed?: number },
): PartRecord[] {
  const scope = { sessionID, messageID }
  // Texts and thoughts are counted apart, not by their place in the content: for reasoning, text,
  // tool, text the texts get 0 and 1 and the reasoning gets 0.
  let texts = 0
  let thoughts = 0
  const calls = new Map<string, number>()
  return content.flatMap((entry, index): PartRecord | [] => {
    if (entry.type === 'tool') {
      // A call id may occur more than once in a message. The first call gets 0 and the next with
      // the same id gets 1, which keeps their part ids apart.
      const earlier = calls.get(entry.id) ?? 0
      calls.set(entry.id, earlier + 1)
      return convertToolCall(entry, { ...scope, created }, earlier)
    }
    if (entry.type === 'reasoning') {
      // Reasoning may have its own times. Without `completed` it has no end and counts as still
      // running, even if the message has ended.
      const time = definedOnly({ start: entry.time?.created ?? created, end: entry.time?.completed })
      return { id: reasoningPartId(messageID, thoughts++), ...scope, type: 'reasoning', text: entry.text, time }
    }
    if (entry.type !== 'text') return []
    // What follows a text proves that it has ended, even while the message goes on.
    const end = completed ?? (index < content.length - 1 ? created : undefined)
    // With `created` 8 and no `completed`, a text with something behind it ends at 8 and the last
    // one has no end. Once `completed` is 28, all of them end at 28.
    const time = definedOnly({ start: created, end })
    return { id: textPartId(messageID, texts++), ...scope, type: 'text', text: entry.text, time }
  })
}
