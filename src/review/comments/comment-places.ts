import { normalizePath, relativePath } from '../../lib/paths'
import type { OpenComment } from '../../sessions/drafts/open-comments-store'
import type { InlineCommentDraft } from '../../sync/comment-draft-storage'
import { findCommentedLines, findEditedLines, type Stretch } from './commented-lines'
import type { InlineCommentController } from './inline-comment-controller'

export type AnyComment = InlineCommentDraft | OpenComment

export type CommentPlace = {
  comment: AnyComment
  /** Null: there is no place for it among the lines. */
  lines: { start: number; end: number } | null
  /** The lines that it was written for are not there. */
  isLost: boolean
  /** The lines say something else now, at the same place. */
  isEdited?: boolean
}

export const isOpen = (comment: AnyComment): comment is OpenComment => !('text' in comment)

/** Finds the lines of a file's comments. Those from its other view only show where theirs are. */
export function placeComments(
  { drafts, open, guests }: Pick<InlineCommentController, 'drafts' | 'open' | 'guests'>,
  readLines: (comment: AnyComment) => readonly Stretch[],
  hasGuests = true,
): CommentPlace[] {
  const place = (comment: AnyComment): CommentPlace => {
    const stretches = readLines(comment)
    const found = findCommentedLines(stretches, comment)
    if (found) return { comment, lines: found, isLost: false }
    const edited = findEditedLines(stretches, comment)
    // Nothing moves away from under somebody who is writing.
    const lines = edited ?? (isOpen(comment) ? findNearestLine(stretches, comment.endLine) : null)
    return { comment, lines, isLost: true, isEdited: edited !== null }
  }
  return [...[...drafts, ...open].map(place), ...(hasGuests ? guests.map(place).filter(({ isLost }) => !isLost) : [])]
}

/** Notes where the lines are now. Only for a text that has just been read: another view may know a newer one. */
export function followLines(places: readonly CommentPlace[], { follow }: Pick<InlineCommentController, 'follow'>): void {
  for (const { comment, lines, isLost } of places) if (lines && !isLost) follow(comment, lines)
}

function findNearestLine(stretches: readonly Stretch[], wanted: number): { start: number; end: number } | null {
  const ends = stretches
    .filter(({ lines }) => lines.length > 0)
    .map(({ start, lines }) => Math.max(start, Math.min(wanted, start + lines.length - 1)))
  const [line] = ends.toSorted((one, other) => Math.abs(one - wanted) - Math.abs(other - wanted))
  return line === undefined ? null : { start: line, end: line }
}

/** `label` is its path from the folder whose changes are shown. */
export type ChangedPlace = { label: string; place: string }

/** The agent reads the path from the folder that it works in. */
export function labelCommentedFile({ label, place }: ChangedPlace, folder: string, chatDirectory: string): string {
  return normalizePath(folder) === chatDirectory ? label : relativePath(place, chatDirectory)
}
