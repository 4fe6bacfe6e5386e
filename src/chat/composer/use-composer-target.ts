/*
 * Works out where the words being typed belong: a session, a draft for a new one, or the side
 * conversation over a session. Hooks first read scope, folders, draft and side panel, then one
 * memo joins them. React compares its inputs by identity, so `own` and `sidePanel` must stay the
 * same objects for the target to stay the same.
 */
import { useMemo } from 'react'
import { normalizePath } from '../../lib/paths'
import { isSideOpen } from '../../sessions/btw-panel-store'
import { useChatDirectory } from '../../sessions/directories/chat-directory'
import { useChatScope, usePinnedChatScope } from '../../sessions/chat-scope'
import { placeOfSide, useChatContentPlace } from '../../sessions/drafts/content-place'
import { queueTarget } from '../../sessions/queue/message-queue-store'
import { useSessionUiStore } from '../../sessions/session-ui-store'
import { useComposerDirectory } from '../../kit/editor/suggestions/use-composer-directory'
import { type BtwPanelView, useBtwPanel } from '../side/use-btw-panel'
import type { ComposerTarget } from './composer-types'

/** The target keeps its identity while it says the same. */
export function useComposerTarget(): { target: ComposerTarget; sidePanel: BtwPanelView } {
  const { sessionId, directory: shownIn } = useChatScope()
  const isPinned = usePinnedChatScope() !== null
  const own = useChatContentPlace()
  const directory = normalizePath(useChatDirectory())
  const mentionDirectory = normalizePath(useComposerDirectory()) || directory
  // Null inside a session, in a pinned chat, or while no draft is open. With neither session nor
  // draft, `isSendRefused` turns every send down.
  const draftId = useSessionUiStore(({ newSessionDraft: draft }) => (!sessionId && !isPinned && draft.open ? draft.draftId : null))
  const sidePanel = useBtwPanel(sessionId, shownIn)

  const target = useMemo((): ComposerTarget => {
    const { runtimeKey, directory: folder } = own.identity
    const common = { runtimeKey, sessionId, directory, mentionDirectory, draftId, isPinned, isPromotedSide: sidePanel.parentPromoted }
    if (!sessionId) return { ...common, ...own, queueTarget: null, side: null }
    const { btwSessionId, btwDirectory, pending } = sidePanel
    // While the side conversation is pending it counts as having no session, so a message sent
    // there takes the road 'side' and not 'agent'.
    const sideSessionId = pending ? null : btwSessionId
    const isActive = isSideOpen(sidePanel, btwSessionId)
    const side = { place: placeOfSide(own, { sessionId: sideSessionId, directory: btwDirectory }), sessionId: sideSessionId, isActive }
    // The later spread wins: an open side conversation replaces the chat's own place, and has no
    // queue.
    return { ...common, ...(isActive ? side.place : own), queueTarget: isActive ? null : queueTarget(runtimeKey, folder, sessionId), side }
  }, [own, sessionId, isPinned, directory, mentionDirectory, draftId, sidePanel])

  return { target, sidePanel }
}
