import { createContext, useContext, useEffect, useEffectEvent } from 'react'
import { enterOverlayStack } from '../../ui/dialogs/overlay-stack'

export type PageBack = { label: string; go: () => void }

/** Where settings have one column, the way back from a part of a page stands in their header: two arrows would puzzle. */
export const PageBackContext = createContext<((back: PageBack | null) => void) | null>(null)

/** True: the header shows the way back, and the page none of its own. */
export function useBackInHeader(label: string, onBack: () => void): boolean {
  const offer = useContext(PageBackContext)
  const go = useEffectEvent(onBack)
  useEffect(() => {
    if (!offer) return undefined
    offer({ label, go: () => go() })
    // Else a phone's Back would leave the whole page.
    const leaveOverlays = enterOverlayStack(() => go())
    return () => {
      leaveOverlays()
      offer(null)
    }
  }, [offer, label])
  return offer !== null
}
