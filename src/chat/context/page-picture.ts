import type { Draft } from './context-drafts'

/** In the description of a page on which something was marked. */
export const pictureLine = (isAttached: boolean) => `Screenshot: ${isAttached ? 'attached' : 'not attached'}`

/** The picture of the page may have been taken out of the message since. */
export function withPictureLine<Note extends Pick<Draft, 'code' | 'picture'>>(note: Note, filenames: readonly string[]): Note {
  if (!note.picture || filenames.includes(note.picture)) return note
  return { ...note, code: note.code.replace(pictureLine(true), pictureLine(false)) }
}
