/*
 * Finds the mode that holds for the composer's target and writes a new choice back to where that
 * mode belongs. There are three cases, tested in the same order when reading and when writing: a
 * session that exists, a side question without a session, and a new session. The first two exclude
 * each other, as `sideParentId` is set only while the side has no session.
 */
import { useSafetyModeAvailability } from '../../../config/models/safety-mode'
import { useBtwPanelStore } from '../../../sessions/btw-panel-store'
import { setDraftPermissionMode } from '../../../sessions/drafts/session-draft'
import { type PermissionMode, useSessionUiStore } from '../../../sessions/session-ui-store'
import { useChatShortcut } from '../../../sessions/use-chat-shortcut'
import { translateNow } from '../../../i18n/translate-now'
import { useUIStore } from '../../../shell/ui-store'
import { usePermissionStore } from '../../../sync/requests/permission-store'
import { say } from '../../../ui/say'
import { changeStartingMode } from '../../outbox/outbox'
import { resolveCopyPermissionMode, resolveNewSessionPermissionMode, setSessionPermissionMode } from '../../../kit/pickers/permission-modes'
import type { ComposerTarget } from '../composer-types'

/**
 * A session that is still to be made, of a draft or a side question, takes the mode along. `openList`: also the shortcut only shows
 * the modes. A mode takes effect at once, on the request that waits too, so nobody may pass through one on the way to another.
 */
export function usePermissionMode(target: ComposerTarget, openList: () => void) {
  const { side, draftId } = target
  // An active side question without a session does not fall back to the parent's id, or a choice
  // made for the question would change the parent's mode.
  const sessionId = side?.isActive ? side.sessionId : target.sessionId
  // With parent 'p' and an active side that has no session yet, this is 'p' and `sessionId` is
  // empty; once the side has its session, this is null.
  const sideParentId = side?.isActive && !side.sessionId ? target.sessionId : null
  const { available: safetyAvailable } = useSafetyModeAvailability()
  const defaultMode = useUIStore((state) => state.permissionDefaultMode)
  const sessionMode = usePermissionStore((state) => (sessionId ? state.getSessionMode(sessionId) : null))
  const draftMode = useSessionUiStore((state) => state.newSessionDraft.permissionMode)
  const sideMode = useBtwPanelStore(({ byParent }) => byParent[sideParentId ?? '']?.pendingPermissionMode)
  // The selector ignores the state it is given, but the subscription still reruns it when the
  // store changes.
  const copyMode = usePermissionStore(() => (sideParentId ? resolveCopyPermissionMode(sideParentId) : null))
  const ofNew = sideParentId ? (sideMode ?? copyMode) : resolveNewSessionPermissionMode(draftMode, defaultMode)
  // A session without a mode of its own shows what a new one would get. For a side question with
  // nothing chosen and a `copyMode` of 'auto', the result is 'auto'.
  const mode = sessionMode ?? ofNew ?? 'ask'
  const isAvailable = sessionId !== null || draftId !== null || sideParentId !== null
  useChatShortcut('toggle_permission_auto_accept', () => isAvailable && openList())

  const choose = async (next: PermissionMode) => {
    if (sessionId) {
      // A mode that was not set is not announced either.
      if (!(await setSessionPermissionMode(sessionId, next))) return
    } else if (sideParentId) useBtwPanelStore.getState().setPanelState(sideParentId, { pendingPermissionMode: next })
    else {
      setDraftPermissionMode(next)
      if (draftId !== null) changeStartingMode(draftId, next)
    }
    say(translateNow(`chat.chatInput.permissionMode.${next}`))
  }
  // While 'safety' is the current mode it stays listed even if unavailable, otherwise no chip
  // would appear pressed.
  const modes: PermissionMode[] = safetyAvailable || mode === 'safety' ? ['ask', 'safety', 'auto'] : ['ask', 'auto']
  return { mode, modes, choose, isAvailable }
}
