import { Children, isValidElement, useEffect, useMemo, useState, type ReactNode } from 'react'

/** More than any popup shows at once. */
const firstCount = 48
const stepCount = 96

type GradualChildrenProps = {
  children?: ReactNode
  /** The `value` of the item that must be there from the start, because the list opens at it. */
  startValue?: string
}

/**
 * Draws the beginning of a long list at once and the rest piece by piece in the frames after, below what can be seen.
 * So a menu of 500 items opens as quickly as one of 50.
 */
export function GradualChildren({ children, startValue }: GradualChildrenProps) {
  const items = useMemo(() => Children.toArray(children), [children])
  const [count, setCount] = useState(() => countAtFirst(items, startValue))
  const isComplete = count >= items.length

  useEffect(() => {
    if (isComplete) return
    const timer = setTimeout(() => setCount(count + stepCount))
    return () => clearTimeout(timer)
  }, [count, isComplete])

  return isComplete ? items : items.slice(0, count)
}

function countAtFirst(items: ReturnType<typeof Children.toArray>, startValue: string | undefined): number {
  if (!startValue) return firstCount
  const index = items.findIndex((item) => isValidElement<{ value?: unknown }>(item) && item.props.value === startValue)
  // The chosen item may lie inside any of them.
  return index < 0 ? items.length : index + firstCount
}
