import { useCallback, useRef, useState, type KeyboardEvent } from 'react'

const movingKeys = new Set(['ArrowUp', 'ArrowDown', 'Home', 'End'])

/**
 * The first row stays highlighted until the user goes to another. By itself the list would stay with the row that came
 * first, and quick answers often stand below slow ones.
 */
export function useHighlightedRow() {
  const [value, setValue] = useState('')
  const isChosen = useRef(false)
  const choose = () => {
    isChosen.current = true
  }
  return {
    showFirst: useCallback((first: string) => {
      if (!isChosen.current) setValue(first)
    }, []),
    /** Another query: what was chosen before no longer counts. */
    restart() {
      isChosen.current = false
    },
    /** For the list. */
    props: {
      value,
      onValueChange: setValue,
      onPointerMoveCapture: choose,
      onKeyDownCapture: ({ key }: KeyboardEvent) => movingKeys.has(key) && choose(),
    },
  }
}
