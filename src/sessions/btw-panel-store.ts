import { create } from 'zustand'
import type { PermissionMode } from '../contract/permissions'
import { registerRuntimeReset } from '../runtime/switch-reset'
import { enterNeighbour } from '../sync/messages/neighbours'

/** The panel of a side conversation, above the composer of the session that it is about. */
export type BtwPanelState = {
  /** The user is writing the question: there is no side session yet. */
  pending?: boolean
  creating?: boolean
  /** Missing: it was not opened in this window, and stays folded. */
  collapsed?: boolean
  destroying?: boolean
  /** Held by the one send that will create the side session. */
  pendingSend?: symbol
  pendingPermissionMode?: PermissionMode
}

type BtwPanelStore = {
  byParent: Readonly<Record<string, BtwPanelState>>
  setPanelState(parentSessionId: string, patch: BtwPanelState): void
  clearPanelState(parentSessionId: string): void
}

export const useBtwPanelStore = create<BtwPanelStore>()((set) => ({
  byParent: {},
  setPanelState: (id, patch) => set(({ byParent }) => ({ byParent: { ...byParent, [id]: { ...byParent[id], ...patch } } })),
  clearPanelState: (id) => set(({ byParent: { [id]: _cleared, ...byParent } }) => ({ byParent })),
}))

export function getBtwPanelState(parentSessionId: string): BtwPanelState {
  return useBtwPanelStore.getState().byParent[parentSessionId] ?? {}
}

enterNeighbour('isCreatingSideConversation', (parentID) => getBtwPanelState(parentID).creating === true)
registerRuntimeReset('middle-caches', () => useBtwPanelStore.setState({ byParent: {} }))
