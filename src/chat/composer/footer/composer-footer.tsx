/*
 * Lays out the row of controls beneath the message: attaching, toggles, permission mode, model,
 * registered buttons and the send control. Touch devices, mobile and the mini chat get one options
 * button in place of the separate ones. What fits is decided in CSS by the width of the footer
 * itself, not of the window. A hint about a message that has left but isn't shown yet sits in the
 * row, or on mobile in a line above it.
 */
import { memo, type ReactNode } from 'react'
import { useSendGateStore } from '../../../config/opencode/send-gate-store'
import { useI18n } from '../../../i18n/i18n-provider'
import { useDeviceInfo } from '../../../runtime/platform'
import { useAppSurface } from '../../../sessions/chat-scope'
import { useUIStore } from '../../../shell/ui-store'
import { LinkButton } from '../../../ui/link-button'
import { Spinner } from '../../../ui/spinner'
import { ModelControls } from '../../../kit/pickers/model-controls'
import type { ComposerSelection } from '../../../kit/pickers/use-session-selection'
import type { Composer } from '../composer-types'
import { takeBackMessage, useStartingMessage } from '../../outbox/outbox'
import { useSendMode } from '../submit/send-mode'
import { AttachButton } from './attach-button'
import { useFooterEntries } from './footer-entries'
import { FocusModeToggle, ReadbackToggle } from './footer-toggles'
import { PermissionModeButton } from './permission-mode-button'
import { TouchOptions } from './touch-options'
import { ComposerSendControl } from './send-control'

type ComposerFooterProps = {
  composer: Composer
  /** The selection of a composer that doesn't follow the window's choice. */
  selection: ComposerSelection | null
}

/**
 * Below 17rem the row may wrap, and these classes put the model controls first and give them the
 * full width. The others then share the next row, where the send control pushes itself to the end.
 */
const ownRowInLargeText = '@max-[17rem]/footer:order-first @max-[17rem]/footer:basis-full'

/**
 * `memo` spares a render when the parent passes the same `composer` and `selection`; the hooks
 * inside still wake it for their own changes.
 */
export const ComposerFooter = memo(function ComposerFooter({ composer, selection }: ComposerFooterProps) {
  const { target } = composer
  // The focus mode and readback toggles are left out during a side conversation, and the agent
  // can't be selected in it.
  const isSide = target.side?.isActive ?? false
  const isMobile = useUIStore((state) => state.isMobile)
  const { hasCoarsePointer } = useDeviceInfo()
  // The mini chat gets the touch layout even with a mouse.
  const isSmallWindow = useAppSurface() === 'mini-chat'
  // Registering only appends to this list, so a button keeps its index, which is why the index can
  // serve as its key.
  const entered = useFooterEntries()
  // Matters only without a `selection`: a composer with its own selection keeps showing its model
  // whatever the send mode.
  const hasMode = useSendMode(target) !== undefined
  const hint = <WaitingHint draftId={target.draftId} isAlone={isMobile} />
  const controls = (
    <div data-chat-input-footer="true" className="flex items-center gap-0.5 @max-[17rem]/footer:flex-wrap">
      {isMobile || hasCoarsePointer || isSmallWindow ? (
        <>
          <TouchOptions target={target} />
          {!isMobile && !isSmallWindow && !isSide && (
            <WhereThereIsRoom>
              <FocusModeToggle />
            </WhereThereIsRoom>
          )}
        </>
      ) : (
        <>
          <AttachButton target={target} />
          {!isSide && (
            <WhereThereIsRoom>
              <FocusModeToggle />
            </WhereThereIsRoom>
          )}
          <PermissionModeButton target={target} />
          {!isSide && (
            <WhereThereIsRoom>
              <ReadbackToggle />
            </WhereThereIsRoom>
          )}
        </>
      )}
      {!isMobile && hint}
      <div
        className={`mv-while-writing flex min-w-0 ${ownRowInLargeText} ${isMobile ? 'flex-1' : 'ms-auto me-1.5 justify-end @max-[22rem]/footer:me-0'}`}
      >
        {selection ? (
          <ModelControls sessionId={target.identity.sessionId} selection={selection} agentSelectable={!isSide} />
        ) : (
          <ModelControls hidesModel={hasMode} />
        )}
      </div>
      {entered.map((Entered, index) => (
        <Entered key={index} composer={composer} />
      ))}
      <ComposerSendControl composer={composer} />
    </div>
  )
  return (
    <>
      {isMobile && (
        <div data-waiting-hint className="flex shrink-0 items-center px-2">
          {hint}
        </div>
      )}
      <div data-footer-frame className="@container/footer shrink-0 px-2 pt-1.5 pb-2">
        {controls}
      </div>
    </>
  )
})

/**
 * What the others can do without. Beside a panel in a small window, or in a page that is enlarged, there would be no room left for the
 * model. One that is on stays for longer.
 */
function WhereThereIsRoom({ children }: { children: ReactNode }) {
  // `contents` gives the wrapper no box, so the toggle takes part in the footer's row directly.
  // With a mouse at 20rem, a toggle with `aria-pressed=true` stays and one that is off disappears;
  // at 16rem both go. With a coarse pointer both go below 26rem already, as the touch sizes need
  // more room.
  const classes =
    'mv-while-writing contents @max-[22rem]/footer:not-has-[[aria-pressed=true]]:hidden @max-[17rem]/footer:hidden pointer-coarse:@max-[26rem]/footer:hidden'
  return <div className={classes}>{children}</div>
}

/** A message has left the composer and doesn't show anywhere yet. `isAlone`: on a line of its own. */
function WaitingHint({ draftId, isAlone }: { draftId: number | null; isAlone: boolean }) {
  const { t } = useI18n()
  // Selecting a boolean and not the count avoids a render when a second send joins the first.
  const isWaiting = useSendGateStore((state) => state.waitingSends > 0)
  const message = useStartingMessage(draftId)
  // One line is all that shows, so the cut keeps a very long message out of the page and out of
  // the tooltip.
  const words = message?.content.text.slice(0, 500)
  // Only undefined means that there is no message. One without text, with attachments alone for
  // instance, gives an empty string and still gets the hint, just without words behind it.
  if (!isWaiting && words === undefined) return null
  // Waiting for OpenCode takes precedence over starting a session, both here and in the visible
  // label. The message's words still follow that label when there are any.
  const hint = isWaiting ? t('chat.chatInput.waitingForOpenCodeHint') : words
  // Taking back is offered only in the two states named below; in any other the hint stands
  // without the link.
  return (
    <>
      {/* Beside a wide panel there is room for the controls alone. */}
      <span
        role="status"
        title={hint}
        className={`flex min-w-12 flex-1 items-center px-2 text-meta text-muted-foreground ${isAlone ? '' : '@max-sm/footer:min-w-6 @max-sm/footer:px-1'}`}
      >
        {!isAlone && <Spinner className="hidden size-3.5 shrink-0 @max-sm/footer:block" />}
        <span className={isAlone ? 'truncate' : 'truncate @max-sm/footer:sr-only'}>
          {t(isWaiting ? 'chat.chatInput.waitingForOpenCode' : 'chat.chatInput.startingSession')}
          {words && (
            <span className="ms-2 text-foreground">
              <bdi>{words}</bdi>
            </span>
          )}
        </span>
      </span>
      {(message?.state === 'waiting' || message?.state === 'lined-up') && (
        <LinkButton className="shrink-0 text-meta" onClick={() => takeBackMessage(message.id)}>
          {t('chat.outbox.takeBack')}
        </LinkButton>
      )}
    </>
  )
}
