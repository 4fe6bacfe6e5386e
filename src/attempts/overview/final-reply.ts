import { opencodeClient } from '../../runtime/opencode/client'
import type { MessageWithParts, PartRecord, SessionRecord } from '../../runtime/opencode/records'

const latestMessages = 40

export type FinalReply = { text: string; error?: string }

/** What the session has come to. What was taken back doesn't count. */
export async function readFinalReply(session: SessionRecord): Promise<FinalReply> {
  const { items } = await opencodeClient.getSessionMessages(session.id, { limit: latestMessages }, session.directory)
  return findFinalReply(items, session.revert?.messageID)
}

export function findFinalReply(messages: readonly MessageWithParts[], revertedFrom: string | undefined): FinalReply {
  const end = revertedFrom === undefined ? -1 : messages.findIndex(({ info }) => info.id === revertedFrom)
  const standing = end < 0 ? messages : messages.slice(0, end)
  const prompt = standing.findLastIndex(({ info }) => info.role === 'user')
  const answers = standing.slice(prompt + 1).flatMap(({ info, parts }) => {
    return info.role === 'assistant' ? { text: textOf(parts), error: info.error?.message } : []
  })
  const error = answers.at(-1)?.error
  return { text: answers.findLast(({ text }) => text)?.text ?? '', ...(error && { error }) }
}

function textOf(parts: readonly PartRecord[]): string {
  return parts.flatMap((part) => (part.type === 'text' ? part.text : [])).join('\n').trim()
}
