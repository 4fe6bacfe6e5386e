/*
 * Remembers scroll position and main selection by path, to be put back when a new editor opens the
 * same file. The map lives as long as the module, and its insertion order decides which place goes
 * first once there are more than a hundred.
 */
import { EditorSelection, type StateEffect } from '@codemirror/state'
import type { EditorView } from '@codemirror/view'
import { onWorkspacePathMoved, remapMovedPath } from '../tabs/workspace-path-moves'

// Where the user was in files whose editors are gone.

type Place = { scroll: StateEffect<unknown>; anchor: number; head: number }

const mostPlaces = 100
/** By path. The one noted last stands last. */
const places = new Map<string, Place>()

export function noteEditorPlace(path: string, view: EditorView): void {
  const { anchor, head } = view.state.selection.main
  // Setting a known key would leave it at its old position.
  places.delete(path)
  places.set(path, { scroll: view.scrollSnapshot(), anchor, head })
  if (places.size > mostPlaces) places.delete(places.keys().next().value!)
}

export function restoreEditorPlace(path: string, view: EditorView): void {
  const place = places.get(path)
  if (!place) return
  const { length } = view.state.doc
  // The text may have become shorter, and CodeMirror throws for a selection beyond its end: 120
  // becomes 80 in a document of 80.
  const selection = EditorSelection.single(Math.min(place.anchor, length), Math.min(place.head, length))
  view.dispatch({ selection, effects: place.scroll })
}

onWorkspacePathMoved(({ from, to }) => {
  for (const [path, place] of [...places]) {
    const moved = remapMovedPath(path, from, to)
    if (!moved) continue
    places.delete(path)
    places.set(moved, place)
  }
})
