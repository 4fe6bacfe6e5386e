/*
 * Ties the comments on one file to the editor that shows it. The controller holds the comments,
 * and placeComments finds their lines in the file's text; from those places come the widgets, the
 * highlighted lines and the list of comments whose lines are gone. Line number drags and
 * commentOnSelection go the other way: they read the lines out of the store's text and hand them
 * to the controller. Placing is done again when the controller, the file or its version changes,
 * not on every render.
 */
import type { EditorView } from '@codemirror/view'
import { useCallback, useEffect, useEffectEvent, useMemo, useState } from 'react'
import { useStore } from 'zustand'
import { getLanguageForPath } from '../../../lib/languages'
import { relativePath } from '../../../lib/paths'
import { buildCommentLineWidgets } from '../../../review/comments/build-comment-line-widgets'
import { followLines, placeComments } from '../../../review/comments/comment-places'
import { readCommentedLines } from '../../../review/comments/commented-lines'
import { useCommentTarget, useInlineCommentController } from '../../../review/comments/inline-comment-controller'
import { PlacedComment } from '../../../review/comments/placed-comment'
import { useShownCommentStore } from '../../../sessions/drafts/shown-comment-store'
import { useUIStore } from '../../../shell/ui-store'
import type { OpenFile } from '../../../kit/files/open-file'
import { lineNumberDrag } from '../../editor/line-number-drag'
import { selectedLines } from './selected-lines'
import { offsetOfPlace, showPlace } from './show-place'

type Lines = { start: number; end: number }

/** The comments on a file in the editor, each below its lines. */
export function useLineComments({
  path,
  file,
  view,
  visible,
}: {
  path: string
  file: OpenFile
  view: EditorView | null
  visible: boolean
}) {
  const target = useCommentTarget()
  const fileLabel = relativePath(path, target.directory)
  const controller = useInlineCommentController(target, { source: 'file', fileLabel, language: getLanguageForPath(path) ?? '' })
  const version = useStore(file.store, (state) => state.version)
  const [dragged, setDragged] = useState<Lines | null>(null)

  // Between two versions the widgets move along with what is typed.
  const places = useMemo(() => {
    // The text is split when placeComments first asks for it, and later asks in the same pass get
    // the same array.
    let lines: string[] | undefined
    return placeComments(controller, () => [{ start: 1, lines: (lines ??= file.store.getState().text.split('\n')) }])
    // oxlint-disable-next-line react/exhaustive-deps -- another version has other lines
  }, [controller, file, version])
  // The effect event sees the latest places and controller, so the effect can depend on the
  // version alone. With both as dependencies, followLines would also run each time the controller
  // changes.
  const follow = useEffectEvent(() => followLines(places, controller))
  useEffect(() => follow(), [version])

  // Takes the text at the moment of the call, not that of the last render. The one part starts at
  // 1, so the line numbers are those of the whole file.
  const read = useCallback(
    (lines: Lines) => readCommentedLines([{ start: 1, lines: file.store.getState().text.split('\n') }], lines),
    [file],
  )
  const lineNumbersConfig = useMemo(() => {
    const { begin, extend, cancel, open } = controller
    // The last open comment without a savedText is the one that a drag extends and that letting go
    // cancels. Without one, `written` is undefined, no place matches it, and `chosen` is null.
    const written = open.findLast(({ savedText }) => savedText === undefined)
    return lineNumberDrag({
      chosen: places.find(({ comment, isLost }) => comment === written && !isLost)?.lines ?? null,
      isAdding: () => useUIStore.getState().isMobile,
      onDrag: setDragged,
      onChoose(lines) {
        const commented = read(lines)
        // Whoever was writing in the file goes on there, and not in a message.
        if (commented) begin(commented, view?.hasFocus ? { goBack: () => view.focus(), isForCancelled: true } : {})
      },
      onExtend(lines) {
        const commented = read(lines)
        if (commented && written) extend(written, commented)
      },
      onLetGo: () => written && cancel(written),
    })
  }, [controller, places, read, view])

  // Undefined when the shown comment is not on this file or has lost its lines; the effect below
  // then leaves the scroll position alone.
  const wanted = useShownCommentStore((state) => places.find(({ comment }) => comment.id === state.id)?.lines)
  useEffect(() => {
    if (view && visible && wanted) showPlace(view, offsetOfPlace(view, wanted.end, 1))
  }, [view, visible, wanted])

  const lost = places.filter(({ lines }) => !lines)
  // Lines under a running drag go before those of a comment. Without a drag, the last place whose
  // comment has no `text` field and is not lost gives the highlight.
  return {
    lineNumbersConfig,
    highlightLines: dragged ?? places.findLast(({ comment, isLost }) => !('text' in comment) && !isLost)?.lines ?? undefined,
    blockWidgets: useMemo(() => buildCommentLineWidgets(places, controller), [places, controller]),
    /** The comments whose lines are gone. */
    above: lost.length > 0 && (
      <div className="flex max-h-[40%] shrink-0 flex-col gap-3 overflow-y-auto border-b p-2">
        {lost.map((place) => (
          <PlacedComment key={place.comment.id} place={place} reason="changed" controller={controller} />
        ))}
      </div>
    ),
    /** On the lines that are selected, or the one with the cursor. */
    commentOnSelection() {
      // Without a view this is null and nothing begins, which is why goBack can use the view
      // without asking again.
      const commented = view && read(selectedLines(view.state))
      if (commented) controller.begin(commented, { goBack: () => view.focus(), isForCancelled: true })
    },
  }
}
