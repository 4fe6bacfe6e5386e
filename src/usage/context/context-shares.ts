import type { MessageRecord, MessageWithParts, PartRecord } from '../../runtime/opencode/records'
import { getCompactedOutputInfo } from '../../runtime/opencode/tool-calls/finished-tool-output'
import { dataUrlByteSize } from '../../sessions/attachments/data-url'

// Who fills a session's context. OpenCode only tells the sum, so the shares are estimated from the length of the texts.

export const contextAuthors = ['user', 'assistant', 'tool', 'other'] as const
type ContextAuthor = (typeof contextAuthors)[number]
/** In characters. */
type ContextContribution = Record<ContextAuthor, number>

const charactersPerToken = 4

const nothing: ContextContribution = { user: 0, assistant: 0, tool: 0, other: 0 }

function estimatePartContribution(part: PartRecord, role: MessageRecord['role']): ContextContribution {
  if (part.type === 'reasoning') return { ...nothing, assistant: part.text.length }
  if (part.type === 'tool') return { ...nothing, tool: measureCall(part) }
  const length = part.type === 'text' ? part.text.length : part.type === 'file' ? measureFile(part) : 0
  return { ...nothing, [role === 'user' || role === 'assistant' ? role : 'other']: length }
}

function measureCall(part: Extract<PartRecord, { type: 'tool' }>): number {
  const { state } = part
  if (state.status === 'pending') return state.raw.length
  const output = 'output' in state ? (state.output?.length ?? 0) : 0
  // The window doesn't keep long outputs, but the model has them in front of it.
  const leftOut = getCompactedOutputInfo(part)?.chars ?? 0
  const error = state.status === 'error' ? state.error.length : 0
  return JSON.stringify(state.input).length + Math.max(output, leftOut) + error
}

/** What a picture takes has nothing to do with the length of its data. */
function measureFile({ mime, url }: Extract<PartRecord, { type: 'file' }>): number {
  return mime.startsWith('text/') ? dataUrlByteSize(url) : 0
}

/** Records are replaced, never changed: each is measured once, also while an answer streams into another one. */
const measured = new WeakMap<PartRecord, ContextContribution>()

function measurePart(part: PartRecord, role: MessageRecord['role']): ContextContribution {
  const known = measured.get(part)
  if (known) return known
  const contribution = estimatePartContribution(part, role)
  measured.set(part, contribution)
  return contribution
}

/** Texts that lie in the record itself. */
function ownTextOf(info: MessageRecord): string {
  if (info.role === 'compaction') return info.summary
  return info.role === 'synthetic' || info.role === 'system' || info.role === 'skill' ? info.text : ''
}

/** The messages that the model still has in front of it: a compaction takes the place of all before it. */
export function messagesInContext(messages: readonly MessageWithParts[]): readonly MessageWithParts[] {
  const start = messages.findLastIndex(({ info }) => info.role === 'compaction' && info.status === 'completed')
  return start < 0 ? messages : messages.slice(start)
}

/** In tokens. `rest`: instructions, descriptions of tools, and whatever else was not seen here. */
type ContextShares = ContextContribution & { rest: number }

export function estimateShares(messages: readonly MessageWithParts[], usedTokens: number): ContextShares {
  const sum = { ...nothing }
  for (const { info, parts } of messages) {
    sum.other += ownTextOf(info).length
    for (const part of parts) {
      const contribution = measurePart(part, info.role)
      for (const author of contextAuthors) sum[author] += contribution[author]
    }
  }
  const estimate = contextAuthors.reduce((total, author) => total + sum[author], 0) / charactersPerToken
  // Estimates can exceed what was counted; the shares never do.
  const scale = (estimate > usedTokens ? usedTokens / estimate : 1) / charactersPerToken
  const shares = Object.fromEntries(contextAuthors.map((author) => [author, Math.round(sum[author] * scale)])) as ContextContribution
  return { ...shares, rest: Math.max(0, Math.round(usedTokens - estimate)) }
}
