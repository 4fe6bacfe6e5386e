import { create } from 'zustand'
import type { MessageHit } from '../contract/message-search'

// Searching the text of past messages, of all sessions. The chat knows how; the palette asks here.

export type { MessageHit }

export type MessageQuery = {
  query: string
  /** Most hits in one answer. */
  limit: number
  sessionId?: string
  /** Without any, messages of all folders are found. */
  directories?: readonly string[]
  role?: MessageHit['role']
  includeReasoning?: boolean
  order?: 'asc' | 'desc'
  /** `next` of an answer: the hits that follow it. */
  before?: string
  signal?: AbortSignal
}

export type MessageSearchAnswer =
  /** `isReading`: in a moment the same search finds more. */
  | { status: 'ok'; hits: readonly MessageHit[]; next?: string; isReading?: true }
  | { status: 'query-too-short' }
  /** The server has no search. */
  | { status: 'unavailable' }

export type MessageSearch = {
  search(query: MessageQuery): Promise<MessageSearchAnswer>
  /** Whether a query is long enough. */
  isSearchable(query: string): boolean
  splitSnippet(snippet: string): readonly { text: string; match: boolean }[]
  /** Has the hit's session show the place, once it is open. */
  reveal(hit: MessageHit): void
}

export const useMessageSearch = create<{ search: MessageSearch | null }>()(() => ({ search: null }))

export function enterMessageSearch(search: MessageSearch): void {
  useMessageSearch.setState({ search })
}
