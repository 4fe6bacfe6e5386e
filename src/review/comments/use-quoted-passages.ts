import { useEffect, useId, useLayoutEffect, useState } from 'react'
import { quoteAnchorFromText } from '../../kit/quotes/quote-anchor'
import { resolveQuoteAnchorRange } from '../../kit/quotes/quote-ranges'
import { setHighlight } from '../../kit/quotes/text-highlights'
import type { AnyComment } from './comment-places'

/** By comment. Null: it is gone. One that was not looked for yet is missing. */
type Passages = ReadonlyMap<string, Range | null>

const noPassages: Passages = new Map()

/** Marks the passages that comments are about, and answers where they stand. */
export function useQuotedPassages(container: HTMLElement, comments: readonly AnyComment[], focusedId: string | null): Passages {
  const owner = useId()
  const [passages, setPassages] = useState(noPassages)
  useLayoutEffect(() => {
    let frame = 0
    const look = () => {
      frame = 0
      const found = comments.map(
        ({ id, code, anchor }) => [id, resolveQuoteAnchorRange(anchor ?? quoteAnchorFromText(code), container)] as const,
      )
      setPassages(found.length > 0 ? new Map(found) : noPassages)
    }
    look()
    if (comments.length === 0) return
    // The document is drawn piece by piece, and anew when the file changes.
    const observer = new MutationObserver(() => {
      if (frame === 0) frame = requestAnimationFrame(look)
    })
    observer.observe(container, { childList: true, characterData: true, subtree: true })
    return () => {
      observer.disconnect()
      cancelAnimationFrame(frame)
    }
  }, [container, comments])

  useEffect(() => {
    const focused = focusedId ? passages.get(focusedId) : undefined
    setHighlight(
      'mv-comment-mark',
      owner,
      [...passages.values()].filter((range) => range !== null),
    )
    setHighlight('mv-comment-focus', owner, focused ? [focused] : [])
    return () => {
      setHighlight('mv-comment-mark', owner, [])
      setHighlight('mv-comment-focus', owner, [])
    }
  }, [owner, passages, focusedId])
  return passages
}
