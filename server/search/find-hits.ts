import { setImmediate as letOthersWork } from 'node:timers/promises'
import { matchMarks, type MessageHit } from '../../src/contract/message-search'
import { expressionOf } from '../../src/lib/word-expression'
import type { IndexedSession, StoredText } from './message-index'

type HitQuery = { terms: readonly string[]; roles: readonly MessageHit['role'][]; order: 'asc' | 'desc'; limit: number; before?: string }

/** Answers that are being written pass through this server while it searches. */
const longestStretch = 5

export async function findHits(sessions: Iterable<IndexedSession>, query: HitQuery): Promise<{ hits: MessageHit[]; next?: string }> {
  const { terms, roles, order, limit, before } = query
  const compare = (one: string, other: string) => (one === other ? 0 : one < other === (order === 'asc') ? -1 : 1)
  const found: { place: string; session: IndexedSession; text: StoredText }[] = []
  // In memory, a second copy of all texts in small letters would take as much as they do.
  const expressions = terms.map((term) => new RegExp(expressionOf(term), 'iu'))
  let since = performance.now()
  for (const session of sessions) {
    for (const text of session.texts) {
      if (!roles.includes(text.role) || !expressions.every((expression) => expression.test(text.text))) continue
      // Thoughts come before the answer of the same message.
      const place = `${String(text.createdAt).padStart(15, '0')}.${text.id}.${text.role === 'reasoning' ? 0 : 1}.${session.id}`
      if (!before || compare(place, before) > 0) found.push({ place, session, text })
    }
    if (performance.now() - since < longestStretch) continue
    await letOthersWork()
    since = performance.now()
  }
  const page = found.sort((one, other) => compare(one.place, other.place)).slice(0, limit)
  const hits = page.map(({ session, text: { id, role, createdAt, text } }) => {
    const { id: sessionId, directory, title: sessionTitle } = session
    return { id, sessionId, directory, sessionTitle, role, createdAt, snippet: snippetOf(text, terms) }
  })
  return { hits, next: found.length > limit ? page.at(-1)?.place : undefined }
}

const [lettersBefore, snippetLength] = [40, 180]

/** One line around the first match, or around all terms where they stand together. */
export function snippetOf(text: string, terms: readonly string[]): string {
  const line = text.replace(/[\s\p{Cc}]+/gu, ' ').trim()
  const longestFirst = terms.toSorted((one, other) => other.length - one.length)
  const anyTerm = new RegExp(longestFirst.map(expressionOf).join('|'), 'giu')
  const together = line.search(new RegExp(expressionOf(terms.join(' ')), 'iu'))
  const start = Math.max(0, (together < 0 ? line.search(anyTerm) : together) - lettersBefore)
  const end = start + snippetLength
  // A cut may have gone through a letter of two halves.
  const shown = line
    .slice(start, end)
    .replace(/\p{Surrogate}/gu, '')
    .replace(anyTerm, `${matchMarks.start}$&${matchMarks.end}`)
  return `${start > 0 ? '…' : ''}${shown}${end < line.length ? '…' : ''}`
}
