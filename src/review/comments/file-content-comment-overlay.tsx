/*
 * Lets passages of a rendered file or plan be commented on, and shows the comments where their
 * passages are. Every comment is looked up as a range in the container. Those that are lost are
 * listed above the text, while one that is being written or was pressed floats at its passage. A
 * selection brings up a button that begins a comment, and a click on a passage chooses which saved
 * one is open.
 */
import { type ReactNode, useCallback, useEffect, useEffectEvent, useMemo, useState } from 'react'
import { AnchoredLayer, rectOfRange } from '../../kit/quotes/anchored-layer'
import { anchorOfRange, isPointInRange } from '../../kit/quotes/quote-ranges'
import { useSelectedQuote } from '../../kit/quotes/use-selected-quote'
import { relativePath } from '../../lib/paths'
import { useShownCommentStore } from '../../sessions/drafts/shown-comment-store'
import { isOpen } from './comment-places'
import { useCommentTarget, useInlineCommentController } from './inline-comment-controller'
import { locateSelection } from './locate-selection'
import { PlacedComment } from './placed-comment'
import { SelectionCommentButton } from './selection-comment-button'
import { useQuotedPassages } from './use-quoted-passages'

type FileContentCommentOverlayProps = {
  /** Holds the rendered content. */
  container: HTMLElement
  filePath: string
  fileContent: string
}

export function FileContentCommentOverlay({ container, filePath, fileContent }: FileContentCommentOverlayProps) {
  const { directory } = useCommentTarget()
  return <PassageComments container={container} source="file-quote" label={relativePath(filePath, directory)} content={fileContent} />
}

type PassageCommentsProps = {
  container: HTMLElement
  source: 'file-quote' | 'plan'
  /** Of the file or plan. */
  label: string
  /** What the rendered text was made of. */
  content: string
}

/** Comments on passages of a rendered text. They stay marked, and open where they are pressed. */
export function PassageComments({ container, source, label, content }: PassageCommentsProps) {
  const controller = useInlineCommentController(useCommentTarget(), { source, fileLabel: label, language: '' })
  const comments = useMemo(() => [...controller.drafts, ...controller.open], [controller])
  const [pressedId, setPressedId] = useState<string | null>(null)
  // The comment begun last goes before the pressed one.
  const passages = useQuotedPassages(container, comments, controller.open.at(-1)?.id ?? pressedId)
  const selected = useSelectedQuote(container)

  // A wanted comment counts only once its passage is found. Until then the request stays in the
  // store, and this is tried again as the passages change.
  const wantedId = useShownCommentStore(({ id }) => (id !== null && passages.get(id) ? id : null))
  // Copied because the card clears the store once it has the focus, while the comment has to stay
  // open. The comparison ends the repeated render.
  if (wantedId && wantedId !== pressedId) setPressedId(wantedId)
  useEffect(() => {
    const passage = wantedId && passages.get(wantedId)
    // A range mostly starts in a text node, which can't scroll itself into view, so its parent
    // does.
    if (passage) passage.startContainer.parentElement?.scrollIntoView({ block: 'center' })
  }, [wantedId, passages])

  const press = useEffectEvent((event: MouseEvent) => {
    // Dragging over text ends in a click as well, which must not open or close a comment.
    if (getSelection()?.isCollapsed === false) return
    // Where passages overlap, the first one wins. A click beside all of them closes the pressed
    // comment, but not those being written.
    setPressedId([...passages].find(([, passage]) => passage && isPointInRange(passage, event))?.[0] ?? null)
  })
  // The listener stays on the container between renders, and `press` still sees the latest
  // passages.
  useEffect(() => {
    const listener = (event: MouseEvent) => press(event)
    container.addEventListener('click', listener)
    return () => container.removeEventListener('click', listener)
  }, [container])

  const begin = (text: string) => {
    if (!selected) return
    const {
      range,
      quote: { markdownText: code },
    } = selected
    // A comment on a plan always names lines: where nobody can tell them, it is somewhere in the whole.
    const lines = locateSelection(content, code) ?? (source === 'plan' ? { start: 1, end: content.split('\n').length } : null)
    const anchor = anchorOfRange(range, container)
    // Zero for both lines stands for a passage in a file whose lines can't be told. A plan of 12
    // lines gets 1 to 12 instead. The anchor is left out altogether when there is none.
    controller.begin({ startLine: lines?.start ?? 0, endLine: lines?.end ?? 0, code, ...(anchor && { anchor }) }, { text })
    getSelection()?.removeAllRanges()
  }
  // Only null means lost. A comment that has no entry in `passages` yet gives undefined, and is
  // shown neither here nor at a passage.
  const lost = comments.filter(({ id }) => passages.get(id) === null)
  return (
    <>
      {lost.length > 0 && (
        <div className="flex max-h-[40%] shrink-0 flex-col gap-3 overflow-y-auto border-b p-2">
          {lost.map((comment) => (
            <PlacedComment key={comment.id} place={{ comment, lines: null, isLost: true }} reason="changed" controller={controller} />
          ))}
        </div>
      )}
      {selected && <SelectionCommentButton range={selected.range} onComment={begin} />}
      {comments
        .filter((comment) => isOpen(comment) || comment.id === pressedId)
        .map((comment) => {
          const passage = passages.get(comment.id)
          return (
            passage && (
              <PassageLayer key={comment.id} range={passage}>
                <PlacedComment place={{ comment, lines: null, isLost: false }} reason="changed" controller={controller} />
              </PassageLayer>
            )
          )
        })}
    </>
  )
}

function PassageLayer({ range, children }: { range: Range; children: ReactNode }) {
  // Measures the range anew at each call, so the layer can ask again after the text has moved. The
  // function itself changes only with the range.
  const getAnchorRect = useCallback(() => rectOfRange(range), [range])
  return (
    <AnchoredLayer className="w-105 max-w-[calc(100vw-1rem)] *:w-full bg-transparent p-0" getAnchorRect={getAnchorRect}>
      {children}
    </AnchoredLayer>
  )
}
