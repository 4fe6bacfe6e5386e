import { useLayoutEffect, useMemo, useRef, type RefObject } from 'react'

// Rows go, or move to another list, while they have the focus. It then stays with the session, else with the nearest row.

const mainElements = '[data-session-row-main], [data-row-main]'
/** Lists in panels have rows, too. */
const sidebarRows = `[data-sidebar-row-key] :is(${mainElements})`

/** Answers where the focus belongs by now. */
export type FindFocus = () => HTMLElement | null

/** Of the sidebar: the first session, else the first button of whatever its list shows instead. */
export const findFirstRow: FindFocus = () => {
  const find = (selector: string) => document.querySelector<HTMLElement>(selector)
  return find('[data-session-row-main]') ?? find(sidebarRows) ?? find('[data-sidebar-row-key] button')
}

/** For a row that is about to go. */
function rememberNeighbours(row: HTMLElement): FindFocus {
  const all = [...document.querySelectorAll<HTMLElement>(sidebarRows)]
  const index = all.findIndex((main) => row.contains(main))
  const { sessionRow: sessionId } = row.dataset
  return () => {
    const moved = sessionId && document.querySelector<HTMLElement>(`[data-session-row="${CSS.escape(sessionId)}"] [data-session-row-main]`)
    const neighbours = [...all.slice(index + 1), ...all.slice(0, index + 1).reverse()]
    return moved || (neighbours.find((main) => main.isConnected) ?? findFirstRow())
  }
}

/** For a dialog: what has the focus now gets it back, else the row that it was in, else the first row. */
export function rememberFocus(findOther = findFirstRow): FindFocus {
  const { activeElement, body } = document
  // A question that is asked once more begins while nothing has it.
  const asker = activeElement === body ? null : activeElement
  const main = asker?.closest('.mv-row')?.querySelector<HTMLElement>(mainElements)
  return () => {
    if (asker instanceof HTMLElement && asker.isConnected && !asker.matches(':disabled')) return asker
    return main?.isConnected ? main : findOther()
  }
}

/** Once the page has changed, and only if nothing else has taken the focus by then. */
export function recoverFocus(find: FindFocus): void {
  queueMicrotask(() => {
    if (document.activeElement === document.body) find()?.focus({ preventScroll: true })
  })
}

/** `onFocus` and `onBlur` go on the row, where they also hear of its menu. `findFocus` still answers when the row is gone. */
export function useRowFocus(rowRef: RefObject<HTMLElement | null>): { onFocus(): void; onBlur(): void; findFocus: FindFocus } {
  const state = useRef<{ has: 'never' | 'now' | 'before'; heir: FindFocus | null }>({ has: 'never', heir: null })
  useLayoutEffect(() => {
    const [row, focus] = [rowRef.current, state.current]
    return () => {
      if (!row || focus.has === 'never') return
      focus.heir = rememberNeighbours(row)
      if (focus.has === 'now') recoverFocus(focus.heir)
    }
  }, [rowRef])
  return useMemo(
    () => ({
      onFocus: () => void (state.current.has = 'now'),
      onBlur: () => void (state.current.has = 'before'),
      findFocus: () => rowRef.current?.querySelector<HTMLElement>(mainElements) ?? state.current.heir?.() ?? null,
    }),
    [rowRef],
  )
}
