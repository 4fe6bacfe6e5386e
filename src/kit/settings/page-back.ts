import { createContext, useContext, useEffect, useEffectEvent } from 'react'

export type PageBack = { label: string; go: () => void }

/** Where settings have one column, the way back from a part of a page stands in their header: two arrows would puzzle. */
export const PageBackContext = createContext<((back: PageBack | null) => void) | null>(null)

/** True: the header shows the way back, and the page none of its own. */
export function useBackInHeader(label: string, onBack: () => void): boolean {
  const offer = useContext(PageBackContext)
  const go = useEffectEvent(onBack)
  useEffect(() => {
    offer?.({ label, go: () => go() })
    return () => offer?.(null)
  }, [offer, label])
  return offer !== null
}
