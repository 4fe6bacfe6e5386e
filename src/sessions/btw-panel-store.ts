import { create } from 'zustand'
import type { PermissionMode } from '../contract/permissions'
import { registerRuntimeReset } from '../runtime/switch-reset'
import { enterNeighbour } from '../sync/messages/neighbours'
import { readText, writeText } from './browser-storage'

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

/** The sessions about which a question is being written. After a reload the composer shows it again. */
const storageKey = 'mv.sessions.sideQuestions'

function readBegunQuestions(): Record<string, BtwPanelState> {
  const ids = (readText(storageKey, 'sessionStorage') ?? '').split(' ').filter(Boolean)
  return Object.fromEntries(ids.map((id) => [id, { pending: true, collapsed: false }]))
}

export const useBtwPanelStore = create<BtwPanelStore>()((set) => ({
  byParent: readBegunQuestions(),
  setPanelState: (id, patch) => set(({ byParent }) => ({ byParent: { ...byParent, [id]: { ...byParent[id], ...patch } } })),
  clearPanelState: (id) => set(({ byParent: { [id]: _cleared, ...byParent } }) => ({ byParent })),
}))

useBtwPanelStore.subscribe(({ byParent }) => {
  // One that is on its way is in the outbox.
  const begun = Object.keys(byParent).filter((id) => byParent[id]?.pending && !byParent[id].creating && !byParent[id].pendingSend)
  writeText(storageKey, begun.join(' '), 'sessionStorage')
})

/** Stands for the side session in whatever is written before there is one. */
export const pendingSideId = (parentSessionId: string) => `btw-pending:${parentSessionId}`

export function getBtwPanelState(parentSessionId: string): BtwPanelState {
  return useBtwPanelStore.getState().byParent[parentSessionId] ?? {}
}

enterNeighbour('isCreatingSideConversation', (parentID) => getBtwPanelState(parentID).creating === true)
registerRuntimeReset('middle-caches', () => useBtwPanelStore.setState({ byParent: {} }))
