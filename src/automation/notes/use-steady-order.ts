import { type PointerEvent, useEffect, useRef, useState } from 'react'

/**
 * For a list in which what is ticked off moves away. From the first tick on its order stands still until the user has turned to something
 * else: the next press would meet another row.
 */
export function useSteadyOrder() {
  const areaRef = useRef<HTMLDivElement>(null)
  const [heldIds, setHeldIds] = useState<readonly string[] | null>(null)
  const isHeld = heldIds !== null
  useEffect(() => {
    if (!isHeld) return undefined
    const listeners = new AbortController()
    const noteTurn = ({ target }: Event) => {
      // The menus of its rows lie elsewhere on the page.
      const place = target instanceof Element ? target.closest('[data-sortable], [role="menu"]') : null
      if (!place || (place.role !== 'menu' && !areaRef.current?.contains(place))) setHeldIds(null)
    }
    // A finger never leaves, and not every browser gives the focus to what is pressed.
    for (const turn of ['pointerdown', 'focusin']) window.addEventListener(turn, noteTurn, { signal: listeners.signal })
    return () => listeners.abort()
  }, [isHeld])

  /** What has come since stands last, and pushes nothing down. */
  const inOrder = <Item extends { id: string }>(items: readonly Item[]): Item[] => {
    if (!heldIds) return [...items]
    const placeOf = ({ id }: Item) => (heldIds.includes(id) ? heldIds.indexOf(id) : heldIds.length)
    return items.toSorted((one, other) => placeOf(one) - placeOf(other))
  }
  return {
    /** Goes to the view around the list, as does `onPointerLeave`: a mouse may slip off its edge on the way to the next row. */
    areaRef,
    onPointerLeave: ({ pointerType }: PointerEvent) => void (pointerType === 'mouse' && setHeldIds(null)),
    inOrder,
    hold: (items: readonly { id: string }[]) => setHeldIds(inOrder(items).map(({ id }) => id)),
    letGo: () => setHeldIds(null),
  }
}
