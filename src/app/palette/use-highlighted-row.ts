import { useCallback, useEffect, useRef, useState, type KeyboardEvent, type PointerEvent } from 'react'
import { isImeComposing } from '../../ui/ime-composing'
import { useKeysAhead } from '../../ui/keys-ahead'

const movingKeys = new Set(['ArrowUp', 'ArrowDown', 'Home', 'End'])

/**
 * The first row stays highlighted until the user goes to another. By itself the list would stay with the row that came
 * first, and quick answers often stand below slow ones. Enter waits for the slow ones, too.
 */
export function useHighlightedRow() {
  const [value, setValue] = useState('')
  const isChosen = useRef(false)
  const choose = () => {
    isChosen.current = true
  }
  const [isFirstKnown, setFirstKnown] = useState(true)
  const [enteredList, setEnteredList] = useState<Element | null>(null)
  useKeysAhead(enteredList !== null, () => setEnteredList(null))
  useEffect(() => {
    if (!enteredList || !isFirstKnown) return
    // By then the list has drawn which one it is.
    const timer = setTimeout(() => {
      enteredList.querySelector<HTMLElement>('[role="option"][aria-selected="true"]')?.click()
      setEnteredList(null)
    })
    return () => clearTimeout(timer)
  }, [enteredList, isFirstKnown])
  return {
    /** `isKnown`: no better row is still to come. */
    showFirst: useCallback((first: string, isKnown: boolean) => {
      setFirstKnown(isKnown)
      if (!isChosen.current) setValue(first)
    }, []),
    /** Another query or list: what was chosen before no longer counts. */
    restart() {
      isChosen.current = false
    },
    /** For the list. */
    props: {
      value,
      onValueChange: setValue,
      onPointerMoveCapture: ({ target }: PointerEvent) => (target as Element).closest('[role="option"]') && choose(),
      onKeyDownCapture(event: KeyboardEvent) {
        // Of the bar above the list: the list would take it for its own.
        if (event.key === 'Enter' && event.target instanceof HTMLButtonElement) return event.stopPropagation()
        if (movingKeys.has(event.key)) choose()
        if (event.key !== 'Enter' || isFirstKnown || isChosen.current || isImeComposing(event)) return
        event.preventDefault()
        event.stopPropagation()
        setEnteredList(event.currentTarget)
      },
    },
  }
}
