import { useEffect, useRef, useState, type KeyboardEvent, type MouseEvent, type PointerEvent } from 'react'
import { isImeComposing } from '../../ui/ime-composing'
import { useKeysAhead } from '../../ui/keys-ahead'

const movingKeys = new Set(['ArrowUp', 'ArrowDown', 'Home', 'End'])

const isOnRow = ({ target }: { target: EventTarget }) => (target as Element).closest('[role="option"]') !== null

/**
 * The first row stays highlighted until the user goes to another. By itself the list would stay with the row that came
 * first, and quick answers often stand below slow ones. Enter waits for the slow ones, too.
 */
export function useHighlightedRow() {
  const [value, setValue] = useState('')
  /** The palette, once the user has gone to a row of the list. */
  const chosenIn = useRef<Element | null>(null)
  const choose = ({ currentTarget }: { currentTarget: Element }) => {
    chosenIn.current = currentTarget
  }
  const restart = () => {
    chosenIn.current = null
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
    /** To be called whenever the list has been drawn. `isKnown`: no better row is still to come. */
    showFirst(first: string, isKnown: boolean) {
      setFirstKnown(isKnown)
      if (chosenIn.current?.querySelector(`[role="option"][data-value="${CSS.escape(value)}"]`)) return
      restart()
      setValue(first)
    },
    /** For the list. */
    props: {
      value,
      onValueChange: setValue,
      // Another query or filter: what was chosen before no longer counts.
      onInput: restart,
      onClick: (event: MouseEvent) => isOnRow(event) || restart(),
      onPointerMoveCapture: (event: PointerEvent) => isOnRow(event) && choose(event),
      onKeyDownCapture(event: KeyboardEvent) {
        // Of the bar above the list: the list would take it for its own.
        if (event.key === 'Enter' && event.target instanceof HTMLButtonElement) return event.stopPropagation()
        // A key that is held was meant for one row only.
        if (event.key === 'Enter' && event.repeat) return event.stopPropagation()
        if (movingKeys.has(event.key)) choose(event)
        if (event.key !== 'Enter' || isFirstKnown || chosenIn.current || isImeComposing(event)) return
        event.preventDefault()
        event.stopPropagation()
        setEnteredList(event.currentTarget)
      },
    },
  }
}
