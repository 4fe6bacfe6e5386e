import { create } from 'zustand'
import type { PermissionMode } from '../contract/permissions'
import { registerRuntimeReset } from '../runtime/switch-reset'
import type { SessionRecord } from '../runtime/opencode/records'
import { getGlobalSessionIndex } from '../sync/global-session-index'
import { readMorvalenMetadata } from '../sync/morvalen-metadata'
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

/** The side conversation that a session names. */
export const sideIdOf = (session: SessionRecord | undefined) => readMorvalenMetadata(session).btwSessionID ?? null

/** The session that a side conversation is about, as long as it is one. */
export function parentOfSide(session: SessionRecord | undefined): string | undefined {
  const { kind, originalSessionID } = readMorvalenMetadata(session)
  return kind === 'btw' && !session?.time.archived ? originalSessionID : undefined
}

export type SideState = Pick<BtwPanelState, 'pending' | 'creating' | 'collapsed'>

/** Whether the session's composer writes to its side conversation. One that another window has opened stays folded. */
export function isSideOpen({ pending, creating, collapsed = true }: SideState, sideSessionId: string | null): boolean {
  return !collapsed && (Boolean(pending || creating) || sideSessionId !== null)
}

/** What the session's composer writes to in its place; null while that is the session itself. */
export function findOpenSide(parentSessionId: string): { sessionId: string | null; directory: string | null } | null {
  const state = getBtwPanelState(parentSessionId)
  const { sessions } = getGlobalSessionIndex()
  const side = state.destroying ? undefined : sessions.get(sideIdOf(sessions.get(parentSessionId)) ?? '')
  const session = side && parentOfSide(side) === parentSessionId ? side : null
  if (!isSideOpen(state, session?.id ?? null)) return null
  return state.pending || !session ? { sessionId: null, directory: null } : { sessionId: session.id, directory: session.directory || null }
}

/** The composer writes to the session itself again. What was written on the side stays there, for the next time. */
export function foldSideConversation(parentSessionId: string): void {
  const { setPanelState, clearPanelState, byParent } = useBtwPanelStore.getState()
  const { [parentSessionId]: state } = byParent
  // Nobody has asked anything yet.
  if (state?.pending && !state.creating && !state.pendingSend) clearPanelState(parentSessionId)
  else if (state) setPanelState(parentSessionId, { collapsed: true })
}

enterNeighbour('isCreatingSideConversation', (parentID) => getBtwPanelState(parentID).creating === true)
registerRuntimeReset('caches', () => useBtwPanelStore.setState({ byParent: {} }))
