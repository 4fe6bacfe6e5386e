import { memo } from 'react'
import { useConfigStore } from '../../../config/config-store'
import { useSendGateStore } from '../../../config/opencode/send-gate-store'
import { useI18n } from '../../../i18n/i18n-provider'
import { useUIStore } from '../../../shell/ui-store'
import { lateView } from '../../../ui/late-view'
import { LinkButton } from '../../../ui/link-button'
import { Spinner } from '../../../ui/spinner'
import { useDictationStore } from '../../../voice/dictation-store'
import { isDictationSupported } from '../../../voice/is-dictation-supported'
import { ModelControls } from '../../../kit/pickers/model-controls'
import type { ComposerSelection } from '../../../kit/pickers/use-session-selection'
import type { Composer } from '../composer-types'
import { takeBackMessage, useStartingMessage } from '../../outbox/outbox'
import { AttachButton } from './attach-button'
import { FocusModeToggle, ReadbackToggle } from './footer-toggles'
import { PermissionModeButton } from './permission-mode-button'
import { PhoneOptions } from './phone-options'
import { ComposerSendControl } from './send-control'

const DictationControl = lateView(
  () => import('../../../voice/dictation-control').then((module) => module.ComposerDictationControl), { isInFirstPicture: true },
)

type ComposerFooterProps = {
  composer: Composer
  /** Of a composer that doesn't follow the window's choice. */
  selection: ComposerSelection | null
}

export const ComposerFooter = memo(function ComposerFooter({ composer, selection }: ComposerFooterProps) {
  const { target } = composer
  const isSide = target.side?.isActive ?? false
  const isMobile = useUIStore((state) => state.isMobile)
  // Whoever changes the speech service in the middle of a sentence goes on speaking.
  const isDictating = useDictationStore((dictations) => Object.keys(dictations).length > 0)
  const canDictate = (useConfigStore((config) => config.dictationEnabled) || isDictating) && !isSide
  const hint = <WaitingHint draftId={target.draftId} />
  const controls = (
    <div data-chat-input-footer="true" className="@container/footer flex shrink-0 items-center gap-0.5 px-2 pt-1.5 pb-2">
      {isMobile ? (
        <PhoneOptions target={target} />
      ) : (
        <>
          <AttachButton />
          {!isSide && <FocusModeToggle />}
          <PermissionModeButton target={target} />
          {!isSide && <ReadbackToggle />}
        </>
      )}
      {!isMobile && hint}
      <div className={`flex min-w-0 ${isMobile ? 'me-auto' : 'ms-auto me-1.5 justify-end'}`}>
        {selection
          ? <ModelControls sessionId={target.identity.sessionId} selection={selection} agentSelectable={!isSide} />
          : <ModelControls />}
      </div>
      {canDictate && (
        // The button comes a moment after the others, which stay where they are.
        <div className={isDictationSupported() ? 'min-w-7 pointer-coarse:min-w-8' : 'contents'}><DictationControl composer={composer} /></div>
      )}
      <ComposerSendControl composer={composer} />
    </div>
  )
  if (!isMobile) return controls
  return (
    <>
      <div className="flex shrink-0 items-center px-2">{hint}</div>
      {controls}
    </>
  )
})

/** A message has left the composer and doesn't show anywhere yet. */
function WaitingHint({ draftId }: { draftId: number | null }) {
  const { t } = useI18n()
  const isWaiting = useSendGateStore((state) => state.waitingSends > 0)
  const message = useStartingMessage(draftId)
  const words = message?.content.text.slice(0, 500)
  if (!isWaiting && words === undefined) return null
  const hint = isWaiting ? t('chat.chatInput.waitingForOpenCodeHint') : words
  return (
    <>
      {/* Beside a wide panel there is room for the controls alone. */}
      <span role="status" title={hint} className="flex min-w-12 flex-1 items-center px-2 text-meta text-muted-foreground @max-sm/footer:min-w-6 @max-sm/footer:px-1">
        <Spinner className="hidden size-3.5 shrink-0 @max-sm/footer:block" />
        <span className="truncate @max-sm/footer:sr-only">
          {t(isWaiting ? 'chat.chatInput.waitingForOpenCode' : 'chat.chatInput.startingSession')}
          {words && <bdi className="ms-2 text-foreground">{words}</bdi>}
        </span>
      </span>
      {(message?.state === 'waiting' || message?.state === 'lined-up') && (
        <LinkButton className="shrink-0 text-meta" onClick={() => takeBackMessage(message.id)}>{t('chat.outbox.takeBack')}</LinkButton>
      )}
    </>
  )
}
