/*
 * Draws the pill over the composer from several independent sources: the working record, the
 * scroller's state, and whether the session is busy while its stop prompt is open. The stop
 * question takes the place of the working text. Whichever of them applies stands alone at the end
 * of the transcript, or inside the scroll button when the reader has moved away. Sending work to
 * the background goes through one function, shared by the button and the shortcut. The hooks run
 * before the early return, so their order stays the same when the row draws nothing.
 */
import { memo, type ReactNode, useEffect } from 'react'
import { useStore } from 'zustand'
import { useI18n } from '../../../i18n/i18n-provider'
import { opencodeClient } from '../../../runtime/opencode/client'
import { useChatScope } from '../../../sessions/chat-scope'
import { useSessionUiStore } from '../../../sessions/session-ui-store'
import { useChatShortcut } from '../../../sessions/use-chat-shortcut'
import { useSessionBusy } from '../../../sync/sync-hooks'
import { getShortcutBinding } from '../../../shell/shortcuts/actions'
import { KeyCap } from '../../../shell/shortcuts/key-cap'
import { formatShortcutBinding } from '../../../shell/shortcuts/labels'
import { useUIStore } from '../../../shell/ui-store'
import { Button } from '../../../ui/button'
import { Icon } from '../../../ui/icons/icon'
import { ProviderLogo } from '../../../ui/icons/provider-logo'
import { say } from '../../../ui/say'
import { toast } from '../../../ui/toast'
import { Tooltip, TooltipContent, TooltipTrigger } from '../../../ui/popups/tooltip'
import type { TranscriptScroller } from '../scroll/transcript-scroller'
import { useStatusLine } from './status-line'
import { useStatusRowState, type SessionWorkingRecord } from './status-row-state'

/** Floats above the composer: what the agent is doing and, away from the end, the way back there. */
export const ComposerStatusRow = memo(function ComposerStatusRow({ scroller, active }: { scroller: TranscriptScroller; active: boolean }) {
  const { t } = useI18n()
  const { sessionId, directory } = useChatScope()
  const working = useStatusRowState()
  // Both must be false: a view that is pinned but not yet at the end, or at the end but not
  // pinned, doesn't count as away.
  const isAway = useStore(scroller.state, ({ isPinned, isAtEnd }) => !isPinned && !isAtEnd)
  const isBusy = useSessionBusy(sessionId)
  // The busy check drops the question once the session rests, even if the store still holds this
  // session's id.
  const asksToStop = useSessionUiStore((state) => isBusy && state.abortPromptSessionId === sessionId)

  const moveToBackground = () => {
    if (!sessionId) return
    opencodeClient.backgroundSessionWork(sessionId, directory).catch(() => toast.error(t('chat.statusRow.background.failed')))
  }
  // The shortcut needs the same `canBackground` that shows the button, and an active chat besides,
  // so that an inactive one leaves the key alone.
  useChatShortcut('background_session_work', () => active && working?.canBackground === true && moveToBackground())

  // The button goes away, and would take the focus with it.
  const goToBottom = () => {
    scroller.goToBottom()
    // Focus goes to the scrolling node. Without `preventScroll` the browser could scroll by itself
    // and disturb the move that has just begun.
    scroller.state.getState().node?.focus({ preventScroll: true })
  }

  // An agent that waits for an answer does nothing that would be told here, and is stopped by the second press all the same.
  if (!working && !isAway && !asksToStop) return null
  // Empty when the row is there just because the reader is away. The button then holds nothing but
  // its arrow.
  const status = asksToStop ? <StopQuestion /> : working && <StatusRowText working={working} />
  return (
    <div className="mv-chat-status-layer" data-raised={isAway || undefined}>
      <div className="chat-input-column flex">
        <div className="mv-chat-status-pill">
          {isAway ? <ScrollToBottomButton onClick={goToBottom}>{status}</ScrollToBottomButton> : status}
          {working?.canBackground && <BackgroundWorkButton onClick={moveToBackground} />}
        </div>
      </div>
    </div>
  )
})

function StopQuestion() {
  const { t } = useI18n()
  const question = t('chat.statusRow.pressAgainToStop')
  // Spoken when the question appears, and again if a change of language alters its text.
  useEffect(() => say(question), [question])
  // Inside the scroll button the arrow's column already gives the room at the start, so the
  // padding there goes away.
  return <bdi className="truncate px-2.5 in-[button]:ps-0">{question}</bdi>
}

function StatusRowText({ working }: { working: SessionWorkingRecord }) {
  // The line can differ from `working.statusText`: the hook holds phrases back for a while and
  // puts retries and sending first.
  const line = useStatusLine(working)
  // Text that grows and tools that run show signs of life of their own.
  const pulse = working.isGenericStatus ? 'animate-pulse' : ''
  return (
    // The line changes too often to be read out. What matters of it is announced elsewhere.
    <span role="status" aria-live="off" aria-label={line} className="flex min-w-0 items-center gap-2 px-2.5 in-[button]:ps-0">
      <span aria-hidden="true" className={`flex shrink-0 empty:hidden ${pulse}`}>
        {working.providerId && <ProviderLogo providerId={working.providerId} alt="" className="opacity-75" />}
      </span>
      <bdi className="truncate tabular-nums">{line}</bdi>
    </span>
  )
}

/**
 * The `aria-label` replaces the content as the button's name, so a changing status inside it
 * doesn't rename the button.
 */
function ScrollToBottomButton({ onClick, children }: { onClick(): void; children: ReactNode }) {
  const { t } = useI18n()
  return (
    <button
      type="button"
      aria-label={t('chat.scrollToBottom.aria')}
      className="mv-touch-target flex h-7 min-w-0 items-center rounded-full hover:bg-hover hover:text-foreground active:bg-active"
      onClick={onClick}
    >
      <span className="grid w-7 shrink-0 place-items-center">
        <Icon name="arrow-down" />
      </span>
      {children}
    </button>
  )
}

function BackgroundWorkButton({ onClick }: { onClick(): void }) {
  const { t } = useI18n()
  // Read through the store's overrides, so the tooltip follows when the user changes the keys.
  const binding = useUIStore((state) => getShortcutBinding('background_session_work', state.shortcutOverrides))
  const label = t('chat.statusRow.background.action')
  // May come out empty, in which case the tooltip shows the label without a key cap.
  const keys = formatShortcutBinding(binding)
  return (
    <Tooltip>
      <TooltipTrigger asChild>
        <Button variant="ghost" size="icon" aria-label={label} className="rounded-full" onClick={onClick}>
          <Icon name="arrow-up-double" />
        </Button>
      </TooltipTrigger>
      <TooltipContent side="top">
        {label} {keys && <KeyCap>{keys}</KeyCap>}
      </TooltipContent>
    </Tooltip>
  )
}
