import { useMemo, useSyncExternalStore } from 'react'
import { normalizePath } from '../../lib/paths'
import { getRuntimeKey, onRuntimeEndpointChanged } from '../../runtime/endpoint'
import { pendingSideId } from '../../sessions/btw-panel-store'
import { chatsProjectId } from '../../sessions/directories/chat-directories'
import { useChatDirectory } from '../../sessions/directories/chat-directory'
import { useChatScope, usePinnedChatScope } from '../../sessions/chat-scope'
import { queueTarget } from '../../sessions/queue/message-queue-store'
import { useSessionUiStore } from '../../sessions/session-ui-store'
import { useComposerDirectory } from '../../kit/editor/suggestions/use-composer-directory'
import { type BtwPanelView, useBtwPanel } from '../side/use-btw-panel'
import type { ComposerTarget } from './composer-types'
import { type ContentPlace, sessionContentPlace } from './content/composer-content'

/** In place of a folder, for what is typed before the window shows any chat. */
export const nowhere = 'morvalen:nowhere'

/** The target keeps its identity while it says the same. */
export function useComposerTarget(): { target: ComposerTarget; sidePanel: BtwPanelView } {
  const runtimeKey = useSyncExternalStore(onRuntimeEndpointChanged, getRuntimeKey)
  const { sessionId, directory: shownIn } = useChatScope()
  const isPinned = usePinnedChatScope() !== null
  const directory = normalizePath(useChatDirectory())
  const mentionDirectory = normalizePath(useComposerDirectory()) || directory
  const draftId = useSessionUiStore(({ newSessionDraft: draft }) => (!sessionId && !isPinned && draft.open ? draft.draftId : null))
  const isChatDraft = useSessionUiStore(({ newSessionDraft: draft }) => draftId !== null && draft.target === 'chat')
  const sidePanel = useBtwPanel(sessionId, shownIn)

  const target = useMemo((): ComposerTarget => {
    const inputKey = isPinned ? sessionId : null
    const common = { runtimeKey, sessionId, directory, mentionDirectory, draftId, isPromotedSide: sidePanel.parentPromoted }
    if (!sessionId) {
      // A chat gets its folder only with its first message.
      const folder = draftId === null ? nowhere : isChatDraft ? chatsProjectId : directory
      const identity = { runtimeKey, directory: folder, sessionId }
      return { ...common, identity, contextTarget: { directory, sessionKey: 'draft' }, inputKey, queueTarget: null, side: null }
    }
    const folder = normalizePath(shownIn) || directory
    const identity = { runtimeKey, directory: folder, sessionId }
    const own: ContentPlace = { identity, contextTarget: { directory, sessionKey: sessionId }, inputKey }
    const { btwSessionId, btwDirectory, pending, creating, collapsed } = sidePanel
    // Until the first question is out, its composer stays the one that it would come back to.
    const sideSessionId = pending ? null : btwSessionId
    const sideId = sideSessionId ?? pendingSideId(sessionId)
    const sideFolder = normalizePath(sideSessionId && btwDirectory) || folder
    const place = sessionContentPlace({ runtimeKey, directory: sideFolder, sessionId: sideId }, inputKey)
    const isActive = !collapsed && (pending || creating || btwSessionId !== null)
    const side = { place, sessionId: sideSessionId, isActive }
    return { ...common, ...(isActive ? place : own), queueTarget: isActive ? null : queueTarget(runtimeKey, folder, sessionId), side }
  }, [runtimeKey, sessionId, shownIn, isPinned, directory, mentionDirectory, draftId, isChatDraft, sidePanel])

  return { target, sidePanel }
}
