/*
 * Asks the runtime for messages that match a query and prepares their snippets for display. A
 * session search repeats the single request page by page, handing the `next` of one answer on as
 * `before` of the following one, and finally reverses what it has gathered. An unavailable search
 * is a returned status, whereas other refusals and answers of unknown shape are thrown.
 */
import { isSearchableMessageQuery, matchMarks, messageSearchResultSchema, mostMessageHits } from '../../contract/message-search'
import { withCode } from '../../lib/error-code'
import { readRefusal } from '../../runtime/call-server'
import { runtimeFetch } from '../../runtime/request'
import type { MessageHit, MessageQuery, MessageSearch, MessageSearchAnswer } from '../../shell/message-search'
import { revealSessionMessage } from '../transcript/reveal-message'

async function searchMessages(wanted: MessageQuery): Promise<MessageSearchAnswer> {
  const { query, limit, sessionId, directories = [], role, includeReasoning, order, before, signal } = wanted
  const pairs = [
    ['q', query],
    ['limit', String(limit)],
    ['session', sessionId],
    ...directories.map((directory) => ['directory', directory]),
    ['role', role],
    ['reasoning', includeReasoning === false ? '0' : undefined],
    ['order', order],
    ['before', before],
  ]
  // URLSearchParams would write a missing value as the text "undefined".
  const given = pairs.filter((pair): pair is string[] => pair[1] !== undefined)
  const response = await runtimeFetch(`/api/morvalen/message-search?${new URLSearchParams(given)}`, { signal })
  if (response.status === 503 || response.status === 404) return { status: 'unavailable' }
  if (!response.ok) throw await readRefusal(response)
  const { data } = messageSearchResultSchema.safeParse(await response.json())
  if (!data) throw withCode(new Error('Message search answered in an unknown shape'), 'unusable-answer')
  return data
}

export type SessionSearch = { status: 'unavailable' | 'too-short' } | { status: 'ready'; hits: MessageHit[] }

const mostPages = 25

/** The hits of one session, the oldest first. */
export async function searchSessionMessages(
  query: string,
  sessionId: string,
  includeReasoning: boolean,
  signal: AbortSignal,
): Promise<SessionSearch> {
  // Read from the newest on: of more than all pages hold, those of months ago are left out.
  const hits: MessageHit[] = []
  let before: string | undefined
  // The first page has no `before` yet; after it, a missing one means that nothing is left.
  for (let page = 0; page < mostPages && (page === 0 || before); page += 1) {
    const answer = await searchMessages({ query, sessionId, includeReasoning, order: 'desc', limit: mostMessageHits, before, signal })
    // A page that fails ends the whole search, and hits of earlier pages are dropped.
    if (answer.status !== 'ok') return { status: answer.status === 'unavailable' ? 'unavailable' : 'too-short' }
    hits.push(...answer.hits)
    before = answer.next
  }
  return { status: 'ready', hits: hits.toReversed() }
}

function parseMessageSearchSnippet(snippet: string): { text: string; match: boolean }[] {
  // Splitting by a pattern with a group keeps the group, so marked text lands at odd positions:
  // "a", marked "b", "c" gives b at 1. A snippet that starts with a match has an empty piece at 0,
  // which is why empty ones are filtered out only after the positions are read.
  const pieces = snippet.split(new RegExp(`${matchMarks.start}(.*?)${matchMarks.end}`, 's'))
  return pieces.map((text, position) => ({ text, match: position % 2 === 1 })).filter(({ text }) => text)
}

const { start, end } = matchMarks

/** A few words of a message can't be drawn as Markdown, and its signs would only be in the way. */
export function removeMarkdownSigns(snippet: string): string {
  // List signs go first, before the emphasis patterns look at stars. Opening signs need a boundary
  // before them and text after, closing ones the reverse, so "2 * 3" and "snake_case_name" stay
  // whole. The match marks count as boundaries, as emphasis may lie right around them.
  return snippet
    .replace(/^\s*(?:#{1,6}|>|[-*+])\s+/gm, '')
    .replace(/`+/g, '')
    .replace(/!?\[([^\]\n]*)\]\([^)\s]*\)/g, '$1')
    .replace(new RegExp(`(^|[\\s("'${start}])(?:[*_]{1,3}|~~)(?=[^\\s*_])`, 'g'), '$1')
    .replace(new RegExp(`(?<=[\\p{L}\\p{N}.,:;!?)"'${end}])(?:[*_]{1,3}|~~)(?=$|[\\s.,:;!?)"'${end}${start}])`, 'gu'), '')
}

/** Brings the words that were found into view; without `terms`, those that the hit's snippet marks. */
export function revealHit({ sessionId, id, role, snippet }: MessageHit, terms?: readonly string[]): void {
  // Lower case makes "Retry" and "retry" one term.
  terms ??= [...new Set(parseMessageSearchSnippet(snippet).flatMap(({ text, match }) => (match ? text.toLowerCase() : [])))]
  revealSessionMessage(sessionId, id, { terms, isInReasoning: role === 'reasoning' })
}

export const messageSearch: MessageSearch = {
  search: searchMessages,
  isSearchable: isSearchableMessageQuery,
  // Signs must go before the split: emphasis around a match would end up in separate pieces, where
  // its boundaries can't be seen.
  splitSnippet: (snippet) => parseMessageSearchSnippet(removeMarkdownSigns(snippet)),
  reveal: revealHit,
}
