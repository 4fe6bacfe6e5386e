/*
 * Joins the waiting messages and the composer's own into a single one. Their order decides the
 * result: texts are joined by blank lines with empty ones left out, the first agent mention wins,
 * and the last goal wins. Attachments and context are strung together as they come, while skills
 * are listed once.
 */
import { contextMetadata } from '../../contract/message-queue'
import type { AttachedFile } from '../../sessions/attachments/attached-file'
import type { QueuedContextEntry, QueuedMessage } from '../../sessions/queue/message-queue-store'
import type { AdditionalPart, MessageGoal } from './send-types'

export type PreparedMessage = {
  text: string
  agentMention?: string
  attachments: AttachedFile[]
  context: QueuedContextEntry[]
  /** The names of skills that the user wants used. */
  skills?: string[]
  goal?: MessageGoal
}

export type MergedMessage = Omit<PreparedMessage, 'context'> & { additionalParts: AdditionalPart[] }

/** One message of those that waited and the composer's own, which comes last unless it `precedes` some of them. */
export function mergeQueuedSend(
  queued: readonly QueuedMessage[],
  own: PreparedMessage | null,
  precedes: readonly string[] = [],
): MergedMessage {
  // With a, b and c waiting and `precedes` naming b and c, the own message goes before b: a, own,
  // b, c. Without a match the index is -1 and it goes last.
  const follower = queued.findIndex(({ id }) => precedes.includes(id))
  const place = follower < 0 ? queued.length : follower
  const messages = own ? [...queued.slice(0, place), own, ...queued.slice(place)] : queued
  return {
    text: messages
      .map(({ text }) => text)
      .filter((text) => text.trim())
      .join('\n\n'),
    agentMention: messages.find(({ agentMention }) => agentMention)?.agentMention,
    attachments: messages.flatMap(({ attachments = [] }) => attachments),
    additionalParts: messages
      .flatMap(({ context = [] }) => context)
      .map((entry) => ({ text: entry.text, metadata: contextMetadata(entry), ...(entry.kind !== 'context' && { synthetic: true }) })),
    goal: messages.findLast(({ goal }) => goal)?.goal,
    skills: [...new Set(messages.flatMap(({ skills = [] }) => skills))],
  }
}
