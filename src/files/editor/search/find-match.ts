import { findNext, findPrevious, getSearchQuery, SearchQuery } from '@codemirror/search'
import { type Command, EditorView } from '@codemirror/view'
import { longestColoredText } from '../file-language'

// The library compares texts letter by letter, which takes seconds in a long file; a regular expression finds the same at once.
// Before such a search the cursor is put beside the match, so that the library has nowhere to look.

export const findNextMatch: Command = (view) => {
  const query = quickQueryFor(view)
  if (!query) return findNext(view)
  const { state } = view
  const { to } = state.selection.main
  const after = query.getCursor(state, to).next()
  const match = after.done ? query.getCursor(state, 0, to).next() : after
  if (match.done) return false
  view.dispatch({ selection: { anchor: match.value.from } })
  return findNext(view)
}

export const findPreviousMatch: Command = (view) => {
  const query = quickQueryFor(view)
  if (!query) return findPrevious(view)
  const { from } = view.state.selection.main
  const end = findLastEnd(view, query, 0, from) ?? findLastEnd(view, query, from, view.state.doc.length)
  if (end === null) return false
  view.dispatch({ selection: { anchor: end } })
  return findPrevious(view)
}

/** While a query is typed: a longer one may still fit the match that the shorter one has found. */
export function showFirstMatch(view: EditorView): void {
  const { from } = view.state.selection.main
  const query = getSearchQuery(view.state)
  if (!query.search || !query.valid) return
  const quickest = quickQueryFor(view) ?? query
  const next = quickest.getCursor(view.state, from).next()
  const match = next.done ? quickest.getCursor(view.state).next() : next
  if (match.done) return
  const { from: anchor, to: head } = match.value
  view.dispatch({ selection: { anchor, head }, effects: EditorView.scrollIntoView(anchor, { y: 'nearest', yMargin: 48, xMargin: 96 }) })
}

function findLastEnd({ state }: EditorView, query: SearchQuery, from: number, to: number): number | null {
  let end: number | null = null
  const cursor = query.getCursor(state, from, to)
  for (let match = cursor.next(); !match.done; match = cursor.next()) end = match.value.to
  return end
}

function quickQueryFor({ state }: EditorView): SearchQuery | null {
  const { search, regexp, valid, caseSensitive, wholeWord } = getSearchQuery(state)
  if (regexp || !valid || state.doc.length <= longestColoredText) return null
  return new SearchQuery({ search: search.replace(/[\\^$.*+?()[\]{}|/]/g, '\\$&'), regexp: true, caseSensitive, wholeWord })
}
