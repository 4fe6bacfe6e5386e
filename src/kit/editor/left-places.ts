import type { EditorState, Text } from '@codemirror/state'

/** Where the cursor was in texts that somebody has left in the middle. */
const leftPlaces = new Map<string, { text: Text; at: number }>()

/** `key`: whose text it is. */
export function noteLeftPlace(key: string | null | undefined, { doc, selection }: EditorState): void {
  if (!key) return
  // What was selected, perhaps to be copied, would give way to the next letter.
  const at = selection.main.to
  if (at < doc.length) leftPlaces.set(key, { text: doc, at })
  else leftPlaces.delete(key)
}

/** One goes on there, and behind a text that is new or was changed since. */
export function findLeftPlace(key: string | null | undefined, text: Text): number {
  const left = key ? leftPlaces.get(key) : undefined
  return left?.text.eq(text) ? left.at : text.length
}
