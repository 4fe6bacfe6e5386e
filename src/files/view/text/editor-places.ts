import { historyField } from '@codemirror/commands'
import { EditorSelection, type Extension, type StateEffect } from '@codemirror/state'
import type { EditorView } from '@codemirror/view'
import { textOf } from '../../../lib/editor-text'
import { onWorkspacePathMoved, remapMovedPath } from '../../../kit/files/tabs/workspace-path-moves'

// Where the user was in files whose editors are gone.

type Place = {
  scroll: StateEffect<unknown>
  anchor: number
  head: number
  /** What can be undone in this text, and in no other. */
  past: { text: string; history: unknown } | null
}

const mostPlaces = 100
/** In characters. Of longer texts only the place is kept. */
const longestPast = 200_000
/** By path. The one noted last stands last. */
const places = new Map<string, Place>()

export function noteEditorPlace(path: string, view: EditorView): void {
  const { state } = view
  const { anchor, head } = state.selection.main
  const past = state.doc.length <= longestPast ? { text: textOf(state), history: state.field(historyField) } : null
  places.delete(path)
  places.set(path, { scroll: view.scrollSnapshot(), anchor, head, past })
  if (places.size > mostPlaces) places.delete(places.keys().next().value!)
}

export function restoreEditorPlace(path: string, view: EditorView): void {
  const place = places.get(path)
  if (!place) return
  const { length } = view.state.doc
  const selection = EditorSelection.single(Math.min(place.anchor, length), Math.min(place.head, length))
  view.dispatch({ selection, effects: place.scroll })
}

/** For a new editor with this text. */
export function restoreHistory(path: string, text: string): Extension {
  const past = places.get(path)?.past
  return past?.text === text ? historyField.init(() => past.history) : []
}

onWorkspacePathMoved(({ from, to }) => {
  for (const [path, place] of [...places]) {
    const moved = remapMovedPath(path, from, to)
    if (!moved) continue
    places.delete(path)
    places.set(moved, place)
  }
})
