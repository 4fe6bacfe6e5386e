import type { SearchQuery } from '@codemirror/search'
import type { EditorState, Text } from '@codemirror/state'
import { longestColoredText } from '../file-language'

type Matches = { query: SearchQuery; starts: number[]; ends: number[] }

/** Moving the cursor through a text searches it only once. */
const known = new WeakMap<Text, Matches>()

/**
 * Which of the matches is the one at the cursor or after it, counted from 1. Null where nobody knows: a text that is too long to be
 * searched at each key, or a query that is none.
 */
export function countMatches(state: EditorState, query: SearchQuery): { current: number; total: number } | null {
  if (!query.valid || state.doc.length > longestColoredText) return null
  const { starts, ends } = findMatches(state, query)
  const { from, to, head } = state.selection.main
  const current = starts.findIndex((start, index) => start >= head || (start < to && ends[index]! > from))
  return { current: Math.max(current, 0) + 1, total: starts.length }
}

function findMatches(state: EditorState, query: SearchQuery): Matches {
  const last = known.get(state.doc)
  if (last?.query.eq(query)) return last
  const matches: Matches = { query, starts: [], ends: [] }
  const cursor = query.getCursor(state)
  for (let match = cursor.next(); !match.done; match = cursor.next()) {
    matches.starts.push(match.value.from)
    matches.ends.push(match.value.to)
  }
  known.set(state.doc, matches)
  return matches
}
