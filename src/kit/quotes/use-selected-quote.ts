import { useEffect, useState } from 'react'
import { readSelectedQuote, type SelectedQuote } from './read-selection'
import { useInSight } from './use-in-sight'

/** Keys and a finger's handles change a selection step by step. */
const settleTime = 150

/** What the user has finished selecting in the container, as long as it is in sight. */
export function useSelectedQuote(container: HTMLElement | null): SelectedQuote | null {
  const [selected, setSelected] = useState<SelectedQuote | null>(null)
  useEffect(() => {
    if (!container) return undefined
    let isDragging = false
    let timer = 0
    const readAfter = (delay: number) => {
      clearTimeout(timer)
      timer = window.setTimeout(() => setSelected(isDragging ? null : readSelectedQuote(container)), delay)
    }
    const listeners = new AbortController()
    const options = { signal: listeners.signal, capture: true }
    container.addEventListener(
      'mousedown',
      ({ button }) => {
        isDragging = button === 0
        if (isDragging) setSelected(null)
      },
      options,
    )
    for (const type of ['mouseup', 'dragend']) {
      window.addEventListener(
        type,
        () => {
          if (isDragging) readAfter(0)
          isDragging = false
        },
        options,
      )
    }
    let isAnything = true
    document.addEventListener(
      'selectionchange',
      () => {
        const wasAnything = isAnything
        isAnything = getSelection()?.isCollapsed === false
        if (isAnything && !isDragging) readAfter(settleTime)
        // Every letter that somebody types moves the caret.
        else if (!isAnything && wasAnything) setSelected(null)
      },
      options,
    )
    return () => {
      listeners.abort()
      clearTimeout(timer)
      setSelected(null)
    }
  }, [container])
  return useInSight(selected?.range) ? selected : null
}
