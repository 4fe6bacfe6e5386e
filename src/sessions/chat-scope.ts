import { createContext, useContext, useMemo, useSyncExternalStore } from 'react'
import { onRuntimeEndpointChanged } from '../runtime/endpoint'
import { composerFieldSelector, focusComposerField } from '../shell/composer-fields'
import { useSurfaceFrame } from '../shell/context-panel/context-surface-views'
import { showChat } from '../shell/show-chat'
import { useUIStore } from '../shell/ui-store'
import { useChatCoverStore } from '../sync/activity/chat-cover-store'
import { getChatDirectoryRoot, subscribeChatDirectories } from './directories/chat-directories'
import { type DraftIdentity, draftKey } from './drafts/composer-drafts'
import { setCurrentSession } from './current-session'
import { useSessionUiStore } from './session-ui-store'

// A chat is drawn in several places: the main column, a tab of the context panel that is pinned to a session, a window of its
// own. What is drawn in it asks here where it is. Without a provider above it, it is in the main column.

// ---- which chat

export type ChatScope = {
  /** Null while the draft of a new session is shown. */
  sessionId: string | null
  directory: string | null
}

/** Given by a pane that is pinned to a session. Its value must keep its identity while it says the same. */
export const PinnedChatScopeContext = createContext<ChatScope | null>(null)

export function usePinnedChatScope(): ChatScope | null {
  return useContext(PinnedChatScopeContext)
}

/** The chat that the component is part of. In a pinned pane changes of the window's session wake nobody. */
export function useChatScope(): ChatScope {
  const pinned = usePinnedChatScope()
  const sessionId = useSessionUiStore((state) => (pinned ? null : state.currentSessionId))
  const directory = useSessionUiStore((state) => (pinned ? null : state.currentSessionDirectory))
  return useMemo(() => pinned ?? { sessionId, directory }, [pinned, sessionId, directory])
}

/** Whether the chat that the component is part of is out of sight. One in a panel stays drawn while that is closed or shows something else. */
export function useIsChatCovered(): boolean {
  const isPinned = usePinnedChatScope() !== null
  const { isInteractive: isPanelShown } = useSurfaceFrame()
  const isBelowSettings = useUIStore((state) => state.isSettingsDialogOpen)
  const isMainCovered = useChatCoverStore((state) => state.isCovered)
  return isPinned ? isBelowSettings || !isPanelShown : isMainCovered
}

// ---- what can be done from it

export type ChatActions = {
  pinned: boolean
  openSession(sessionId: string, directory?: string | null): void
  openTimelineDialog(): void
  focusInput(): void
}

const mainChatActions: ChatActions = {
  pinned: false,
  openSession: (sessionId, directory) => setCurrentSession(sessionId, directory),
  openTimelineDialog: () => useUIStore.getState().setTimelineDialogOpen(true),
  focusInput: focusChatInput,
}

export const ChatActionsContext = createContext(mainChatActions)

export function useChatActions(): ChatActions {
  return useContext(ChatActionsContext)
}

/** Puts the cursor into the composer of the main column, if that is on screen. */
export function focusChatInput(): void {
  focusComposerField(findChatInput())
}

/** The same for whichever composer on screen writes there. */
export function focusInputOf(identity: DraftIdentity): void {
  const isFor = (editor: HTMLElement) => editor.closest<HTMLElement>('[data-writes-to]')?.dataset.writesTo === draftKey(identity)
  focusComposerField([findChatInput(), ...listChatInputs()].find((editor) => editor && isFor(editor)))
}

/**
 * Goes to the message field from a panel of the chat in `directory`. Neither that panel nor a page lies over the chat then. `identity`:
 * of another composer than that of the main column.
 */
export function leavePanelForChatInput(directory: string, identity?: DraftIdentity): void {
  showChat(directory)
  requestAnimationFrame(() => (identity ? focusInputOf(identity) : focusChatInput()))
}

const listChatInputs = () => Array.from(document.querySelectorAll<HTMLElement>(composerFieldSelector))

export function findChatInput(): HTMLElement | undefined {
  const own = listChatInputs().filter((editor) => !editor.closest('[data-chat-column="pinned"]'))
  // A field that is covered may have something over it that takes the keys.
  return own.find((editor) => !editor.closest('[inert]')) ?? own[0]
}

/** The session of the chat at the side in which something was pressed. Keys are for that, and not for the one in the main column. */
export function findPinnedSession(target: EventTarget | null): string | undefined {
  const column = target instanceof Element ? target.closest<HTMLElement>('[data-chat-column="pinned"]') : null
  return column?.dataset.chatSessionId
}

// ---- its composer

/** The composer takes the place of the transcript. */
export type ExpandedInput = { expanded: boolean; setExpanded(expanded: boolean): void }

/** Given where a composer must not follow that of the main column. */
export const ExpandedInputContext = createContext<ExpandedInput | null>(null)

export function useExpandedInput(): ExpandedInput {
  const own = useContext(ExpandedInputContext)
  const expanded = useUIStore((state) => !own && state.isExpandedInput)
  const setExpanded = useUIStore((state) => state.setExpandedInput)
  return useMemo(() => own ?? { expanded, setExpanded }, [own, expanded, setExpanded])
}

// ---- on which surface

export type AppSurface = 'main' | 'mini-chat' | 'peek'

export const AppSurfaceContext = createContext<AppSurface>('main')

export function useAppSurface(): AppSurface {
  return useContext(AppSurfaceContext)
}

// ---- where chats without a project live

/** Null while the server has not told it. */
export function useChatsRoot(): string | null {
  return useSyncExternalStore(followChatsRoot, getChatDirectoryRoot)
}

function followChatsRoot(wake: () => void): () => void {
  const stops = [subscribeChatDirectories(wake), onRuntimeEndpointChanged(wake)]
  return () => stops.forEach((stop) => stop())
}
