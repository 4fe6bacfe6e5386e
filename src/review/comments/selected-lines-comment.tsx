import type { SelectedLineRange } from '@pierre/diffs'
import { useEffect, useState } from 'react'
import { tightenRange } from '../../chat/quotes/quote-ranges'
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
    const read = () => setSelected(readSelection(container))
    container.addEventListener('pointerdown', () => {
      setSelected(null)
      // It may end anywhere, and the browser selects after it has told so.
      document.addEventListener('pointerup', () => setTimeout(read), { once: true, signal })
    }, { signal })
    return () => listeners.abort()
  }, [container])
  useEffect(() => {
    if (!selected) return
    const check = () => !readSelection(container) && setSelected(null)
    document.addEventListener('selectionchange', check)
    return () => document.removeEventListener('selectionchange', check)
  }, [container, selected])

  const lines = selected && readLines(selected)
  if (!selected || !lines) return null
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
