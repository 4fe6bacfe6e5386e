import { createContext, useCallback, useContext, useLayoutEffect, useRef, type ReactNode } from 'react'
import type { SelectionSource } from './selection-rules'

const SelectionSourceContext = createContext<() => SelectionSource>(() => ({ entries: [], descendantIds: [] }))

/** Lets rows ask for the list's order at the moment of a click, without being drawn again whenever it changes. */
export function SelectionEntriesProvider({ entries, descendantIds, children }: SelectionSource & { children: ReactNode }) {
  const latest = useRef<SelectionSource>({ entries, descendantIds })
  useLayoutEffect(() => {
    latest.current = { entries, descendantIds }
  }, [entries, descendantIds])
  return <SelectionSourceContext value={useCallback(() => latest.current, [])}>{children}</SelectionSourceContext>
}

export function useSelectionSource(): () => SelectionSource {
  return useContext(SelectionSourceContext)
}
