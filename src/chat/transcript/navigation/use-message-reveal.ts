import { useEffect } from 'react'
import { translateNow } from '../../../i18n/translate-now'
import { opencodeClient } from '../../../runtime/opencode/client'
import { useSessionUiStore } from '../../../sessions/session-ui-store'
import { toast } from '../../../ui/toast'
import { requestReasoningReveal } from '../../messages/parts/reasoning-reveal'
import { endRevealRequest, revealingMessageStore } from '../reveal-message'
import type { HistoryPager } from '../scroll/history-pager'
import type { TranscriptNavigation } from './use-transcript-navigation'

type Options = { sessionId: string; isReady: boolean; isPinned: boolean; pager: HistoryPager; navigation: TranscriptNavigation }

/** Answers requests for one of this session's messages. Where the main chat shows the session too, that one does. */
export function useMessageReveal({ sessionId, isReady, isPinned, pager, navigation }: Options): void {
  const isMine = useSessionUiStore((state) => !isPinned || state.currentSessionId !== sessionId)
  const request = revealingMessageStore((state) => (isMine && isReady && state.request?.sessionId === sessionId ? state.request : null))
  useEffect(() => () => requestReasoningReveal(null), [])
  useEffect(() => {
    if (!request) return undefined
    let isWanted = true
    const { messageId, match } = request
    requestReasoningReveal(match?.isInReasoning ? messageId : null)
    void (async () => {
      const isLoaded = () => navigation.hasMessage(messageId)
      // For a message that is gone the whole history would be read in vain.
      const mayExist = isLoaded() || (await opencodeClient.hasSessionMessage(sessionId, messageId).catch(() => true))
      if (mayExist) await pager.loadUntil(() => !isWanted || isLoaded())
      // The last page may not be drawn yet.
      await new Promise(requestAnimationFrame)
      if (!isWanted) return
      if (isLoaded()) await navigation.showMessage(messageId, match)
      else toast.error(translateNow(pager.state.getState().hasFailed ? 'chat.history.loadFailed' : 'chat.transcript.messageNotFound'))
      endRevealRequest(request)
    })()
    return () => {
      isWanted = false
    }
  }, [sessionId, request, pager, navigation])
}
