import { createContext, useContext, useMemo, type ReactNode } from 'react'
import { FireworksOverlay } from './fireworks-overlay'
import { useFireworks, type Fireworks } from './use-fireworks'

type FireworksActions = Pick<Fireworks, 'triggerFireworks' | 'dismissFireworks'>

const FireworksContext = createContext<FireworksActions>({ triggerFireworks: () => {}, dismissFireworks: () => {} })

/** A moment of joy over the whole window, for what is below to call for. */
export function FireworksProvider({ children }: { children: ReactNode }) {
  const { isActive, burstKey, triggerFireworks, dismissFireworks } = useFireworks()
  const actions = useMemo(() => ({ triggerFireworks, dismissFireworks }), [triggerFireworks, dismissFireworks])
  return (
    <FireworksContext value={actions}>
      {children}
      <FireworksOverlay isActive={isActive} burstKey={burstKey} />
    </FireworksContext>
  )
}

export function useFireworksActions(): FireworksActions {
  return useContext(FireworksContext)
}
