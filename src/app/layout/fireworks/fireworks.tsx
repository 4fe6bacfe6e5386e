/*
 * Shares the functions that start and end the fireworks through a context, and draws the overlay
 * after the children while `useFireworks` says that they run. The overlay sits behind a dynamic
 * import, apart from the code that is needed at once.
 */
import { createContext, useContext, useMemo, type ReactNode } from 'react'
import { lateView } from '../../../ui/late-view'
import { useFireworks, type Fireworks } from './use-fireworks'

const FireworksOverlay = lateView(() => import('./fireworks-overlay').then((module) => module.FireworksOverlay))

type FireworksActions = Pick<Fireworks, 'triggerFireworks' | 'dismissFireworks'>

/**
 * Without a provider above, both calls do nothing instead of failing.
 */
const FireworksContext = createContext<FireworksActions>({ triggerFireworks: () => {}, dismissFireworks: () => {} })

/** A moment of joy over the whole window, for what is below to call for. */
export function FireworksProvider({ children }: { children: ReactNode }) {
  const { isActive, burstKey, triggerFireworks, dismissFireworks } = useFireworks()
  // Leaves out `isActive` and `burstKey`, so a start or an end doesn't make the users of the
  // context render again.
  const actions = useMemo(() => ({ triggerFireworks, dismissFireworks }), [triggerFireworks, dismissFireworks])
  return (
    <FireworksContext value={actions}>
      {children}
      {isActive && <FireworksOverlay isActive burstKey={burstKey} />}
    </FireworksContext>
  )
}

export function useFireworksActions(): FireworksActions {
  return useContext(FireworksContext)
}
