import { create } from 'zustand'
import type { PermissionMode } from '../contract/permissions'
import { registerRuntimeReset } from '../runtime/switch-reset'
import { enterNeighbour } from '../sync/neighbours'
import { readText, writeText } from '../runtime/browser-storage'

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

// After a reload whoever wrote on the side goes on there: the same words in the composer would go to the session itself.

/** The sessions about which a first question is being written. */
const begunKey = 'mv.sessions.sideQuestions'
/** The sessions whose side conversation is unfolded. */
const unfoldedKey = 'mv.sessions.sideConversations'

function readOpenPanels(): Record<string, BtwPanelState> {
  const read = (key: string, state: BtwPanelState) => {
    return (readText(key, 'sessionStorage') ?? '')
      .split(' ')
      .filter(Boolean)
      .map((id) => [id, state] as const)
  }
  return Object.fromEntries([...read(unfoldedKey, { collapsed: false }), ...read(begunKey, { pending: true, collapsed: false })])
}

export const useBtwPanelStore = create<BtwPanelStore>()((set) => ({
  byParent: readOpenPanels(),
  setPanelState: (id, patch) => set(({ byParent }) => ({ byParent: { ...byParent, [id]: { ...byParent[id], ...patch } } })),
  clearPanelState: (id) => set(({ byParent: { [id]: _cleared, ...byParent } }) => ({ byParent })),
}))

useBtwPanelStore.subscribe(({ byParent }) => {
  // A side question that is on its way is in the outbox.
  const panels = Object.entries(byParent)
  const write = (key: string, isMeant: (state: BtwPanelState) => unknown) => {
    writeText(key, panels.flatMap(([id, state]) => (isMeant(state) ? id : [])).join(' '), 'sessionStorage')
  }
  write(begunKey, ({ pending, creating, pendingSend }) => pending && !creating && !pendingSend)
  write(unfoldedKey, ({ collapsed, pending }) => collapsed === false && !pending)
})

/** Stands for the side session in whatever is written before there is one. */
export const pendingSideId = (parentSessionId: string) => `btw-pending:${parentSessionId}`

export function getBtwPanelState(parentSessionId: string): BtwPanelState {
  return useBtwPanelStore.getState().byParent[parentSessionId] ?? {}
}

enterNeighbour('isCreatingSideConversation', (parentID) => getBtwPanelState(parentID).creating === true)
registerRuntimeReset('caches', () => useBtwPanelStore.setState({ byParent: {} }))
