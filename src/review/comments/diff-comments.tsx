/*
 * Works out what a diff view needs to show and take comments: notes below lines, a block for
 * comments without lines, the range being written about, and a way to begin a comment. Each
 * comment is first placed among the lines of its own side, and the rest is derived from these
 * places. When the diff changes, an effect hands the places on, so that comments can follow their
 * lines.
 */
import type { SelectedLineRange } from '@pierre/diffs'
import { type ReactNode, useEffect, useEffectEvent, useMemo } from 'react'
import { type DiffSide, readDiffSide, toOneSide } from '../diff/diff-lines'
import type { ParsedFileDiff } from '../diff/patch-file-diff'
import { useCommentedFile } from './commented-file'
import { readCommentedLines, type Stretch } from './commented-lines'
import { type AnyComment, type CommentPlace, followLines, isOpen, placeComments } from './comment-places'
import { PlacedComment } from './placed-comment'

/** What stands below a line. */
export type DiffNote = { id: string; side: DiffSide; lineNumber: number; content: ReactNode }

export type DiffComments = {
  notes: readonly DiffNote[]
  /** Comments whose lines are no longer there. */
  above: ReactNode
  /** The lines that somebody is writing about. */
  selected: SelectedLineRange | null
  begin(range: SelectedLineRange, options?: { text?: string; goBack?: () => void }): void
}

/**
 * A comment without a side counts as one on the additions. `begin` keeps to the same rule when it
 * stores a side.
 */
const sideOf = ({ side }: AnyComment): DiffSide => (side === 'original' ? 'deletions' : 'additions')

/** The comments on the lines of a diff. Null where nobody can comment. */
export function useDiffComments(diff: ParsedFileDiff | null): DiffComments | null {
  const { controller, isOnDisk } = useCommentedFile() ?? {}
  const places = useMemo(() => {
    if (!controller) return []
    const sides = new Map<DiffSide, Stretch[]>()
    return placeComments(
      controller,
      (comment) => {
        const side = sideOf(comment)
        // Each side is read once per placing at most, and only if a comment is on it.
        if (!sides.has(side)) sides.set(side, diff ? readDiffSide(diff, side) : [])
        return sides.get(side)!
      },
      isOnDisk,
    )
  }, [diff, controller, isOnDisk])
  // Sees the places and controller of the latest render, though the effect below depends on the
  // diff alone.
  const follow = useEffectEvent(() => isOnDisk && controller && followLines(places, controller))
  // `void` keeps React from taking the result for a cleanup function.
  useEffect(() => void follow(), [diff])

  return useMemo(() => {
    if (!controller) return null
    // Only a diff known to be whole can tell that lines have changed. In any other they may just
    // be left out.
    const reason = diff?.isPartial === false ? 'changed' : 'notShown'
    const draw = (place: CommentPlace) => <PlacedComment key={place.comment.id} place={place} reason={reason} controller={controller} />
    const lost = places.filter(({ lines }) => !lines)
    const last = places.findLast(({ comment, isLost }) => isOpen(comment) && !isLost)
    return {
      notes: places.flatMap((place) =>
        place.lines ? { id: place.comment.id, side: sideOf(place.comment), lineNumber: place.lines.end, content: draw(place) } : [],
      ),
      above: lost.length > 0 && <div className="flex flex-col gap-2 border-b border-border/60 p-2">{lost.map(draw)}</div>,
      selected: last?.lines ? { ...last.lines, side: sideOf(last.comment) } : null,
      begin(range, options) {
        if (!diff) return
        const { side, ...lines } = toOneSide(diff, range)
        // Lines outside the stretch are cut off: a choice of 8 to 15 where 10 to 20 are shown
        // gives 10 to 15. Null means that none of them is shown.
        const commented = readCommentedLines(readDiffSide(diff, side), lines)
        if (!commented) return
        const place = { ...commented, side: side === 'deletions' ? ('original' as const) : undefined }
        // Compares with where the comment stands in this diff, which may differ from the line
        // numbers stored with it.
        const isAbout = ({ comment, lines: own, isLost }: CommentPlace) =>
          !isLost && own?.start === place.startLine && own.end === place.endLine && sideOf(comment) === side
        // Text that is handed in starts a new comment even if one is found here, since `extend`
        // takes no text.
        const written = places
          .filter(isAbout)
          .map(({ comment }) => comment)
          .findLast(isOpen)
        // Whoever chooses the same lines again goes on writing about them.
        if (written && !options?.text) controller.extend(written, place)
        else controller.begin(place, options)
      },
    }
  }, [places, controller, diff])
}
