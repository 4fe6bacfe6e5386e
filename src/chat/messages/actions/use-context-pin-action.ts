/*
 * Builds the action that pins a message to its session's context or takes the pin off again.
 * Whether it is pinned is read from the global session store, and `toggle` writes the opposite
 * through `setMessageContextPin`. No pinned state is kept here, so label and icon change only once
 * the store does.
 */
import { useState } from 'react'
import { useI18n } from '../../../i18n/i18n-provider'
import type { MessageRecord } from '../../../runtime/opencode/records'
import { isVSCodeWebView } from '../../../runtime/platform'
import { useGlobalSessions } from '../../../sessions/lists/global-sessions'
import { setMessageContextPin } from '../../../sessions/metadata/message-context-pin'
import { getDirectoryForSession } from '../../../sessions/directories/session-directory'
import { readContextObligatoryMessages } from '../../../sync/messages/obligatory-messages'
import { toast } from '../../../ui/toast'
import type { MessageAction } from '../../../shell/chat/message-actions'

/** Null where messages can't be pinned. */
export function useContextPinAction({ id, sessionID, role, time }: MessageRecord): MessageAction | null {
  const { t } = useI18n()
  const [isPending, setPending] = useState(false)
  const isPinned = useGlobalSessions(({ entityById }) =>
    readContextObligatoryMessages(entityById.get(sessionID)).some((pin) => pin.id === id),
  )
  // This return has to stay below the hooks, which must run in the same order on every render.
  if (isVSCodeWebView()) return null

  const toggle = async () => {
    // A second click while the first write is under way is dropped; it would send the same
    // `!isPinned` again.
    if (isPending) return
    setPending(true)
    try {
      // Any role other than "user" is stored as "assistant".
      const pin = { id, createdAt: time.created, role: role === 'user' ? role : 'assistant' } as const
      await setMessageContextPin(sessionID, getDirectoryForSession(sessionID), pin, !isPinned)
    } catch (error) {
      console.error('[chat-message] failed to update context pin', error)
      toast.error(t('chat.messageBody.actions.contextPinFailed'))
    } finally {
      // Runs after a failure too, or the button would ignore every later click.
      setPending(false)
    }
  }
  return {
    id: 'pin-context',
    label: t(isPinned ? 'chat.messageBody.actions.unpinContext' : 'chat.messageBody.actions.pinContext'),
    icon: isPinned ? 'pushpin-2-fill' : 'pushpin-2',
    pressed: isPinned,
    onPointerRow: true,
    onSelect: toggle,
  }
}
