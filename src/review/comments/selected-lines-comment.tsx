import type { SelectedLineRange } from '@pierre/diffs'
import { useEffect, useState } from 'react'
import { tightenRange } from '../../kit/quotes/quote-ranges'
import { useInSight } from '../../kit/quotes/use-in-sight'
import { lineSelector, readLine, toRange } from '../diff/line-keys'
import { readSelection } from '../diff/text-selection'
import { SelectionCommentButton } from './selection-comment-button'

type SelectedLinesCommentProps = {
  /** Holds the lines of a diff. */
  container: HTMLElement
  onComment: (range: SelectedLineRange, text: string) => void
}

/** Offers to comment on lines whose text is selected. */
export function SelectedLinesComment({ container, onComment }: SelectedLinesCommentProps) {
  const [selected, setSelected] = useState<Range | null>(null)
  useEffect(() => {
    const listeners = new AbortController()
    const { signal } = listeners
    let isPressed = false
    container.addEventListener(
      'pointerdown',
      () => {
        isPressed = true
        setSelected(null)
      },
      { signal },
    )
    // The press may end anywhere, and for a finger that selects by resting there it ends as a cancelled one.
    for (const type of ['pointerup', 'pointercancel']) {
      document.addEventListener(
        type,
        () => {
          // The browser selects after it has told so.
          if (isPressed) setTimeout(() => setSelected(readSelection(container)))
          isPressed = false
        },
        { signal },
      )
    }
    return () => listeners.abort()
  }, [container])
  useEffect(() => {
    if (!selected) return
    // A finger goes on selecting with the browser's own handles.
    const follow = () => setSelected(readSelection(container))
    document.addEventListener('selectionchange', follow)
    return () => document.removeEventListener('selectionchange', follow)
  }, [container, selected])

  const isInSight = useInSight(selected)
  const lines = selected && readLines(selected)
  if (!selected || !lines || !isInSight) return null
  const comment = (text: string) => {
    onComment(lines, text)
    setSelected(null)
    getSelection()?.removeAllRanges()
  }
  return <SelectionCommentButton range={selected} onComment={comment} />
}

function readLines(selected: Range): SelectedLineRange | null {
  const range = tightenRange(selected)
  const lineAround = (node: Node) => node.parentElement?.closest<HTMLElement>(lineSelector)
  const [first, last] = range ? [lineAround(range.startContainer), lineAround(range.endContainer)] : []
  return first && last ? toRange(readLine(first), readLine(last)) : null
}
