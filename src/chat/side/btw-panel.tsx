/*
 * Draws the floating panel of a side conversation in three stages: a draft without a session, a
 * session being made, and an existing session with its messages. BtwPanel reads the stage from its
 * props and builds a session reference from them. That reference goes to the message body and to
 * the session header, whose buttons pass it on to promote or delete the session. Collapsing by
 * hand is written to the store under the parent's id and returns through the panel view.
 */
import { AnimatePresence } from 'motion/react'
import { type KeyboardEvent, memo, type ReactNode } from 'react'
import { useI18n } from '../../i18n/i18n-provider'
import { useBtwPanelStore } from '../../sessions/btw-panel-store'
import { useChatActions } from '../../sessions/chat-scope'
import { useSessionIdle } from '../../sessions/metadata/session-assist'
import { focusForKeys } from '../../ui/finger-at-work'
import { Icon } from '../../ui/icons/icon'
import { IconButton } from '../../ui/icon-button'
import { isImeComposing } from '../../ui/ime-composing'
import { Spinner } from '../../ui/spinner'
import { toast } from '../../ui/toast'
import { ComposerFloatingPanel } from '../../kit/panels/floating-panel'
import { useCollapsed } from '../requests/gives-way'
import { useHasRequests } from '../requests/waiting-requests'
import { DockToggle } from '../requests/request-frames'
import { useStripAction } from '../../kit/panels/strip-parts'
import { BtwMessageBody } from './btw-message-body'
import { type BtwSessionRef, destroyBtwSession, promoteBtwSession } from './side-conversation'
import type { BtwPanelView } from './use-btw-panel'

type BtwPanelProps = {
  parentSessionId: string | null
  panel: BtwPanelView
  hidden?: boolean
  givesWay: boolean
  /** The user wants to write to the parent again. */
  onExit(): void
}

/** A side conversation, above the composer of its parent. */
export const BtwPanel = memo(function BtwPanel({ parentSessionId, panel, hidden = false, givesWay, onExit }: BtwPanelProps) {
  const { t } = useI18n()
  const { focusInput } = useChatActions()
  const { btwSessionId, btwDirectory, boundaryMessageID, creating, pending } = panel
  const [gaveWay, setGaveWay] = useCollapsed(givesWay)
  // Two sources can collapse the panel: the stored choice of the user and giving way. Either one
  // is enough.
  const collapsed = panel.collapsed || gaveWay
  // Null as soon as one of the three parts is missing. The header, the message body and both
  // session actions depend on this being complete.
  const sessionRef = parentSessionId && btwSessionId && btwDirectory ? { parentSessionId, btwSessionId, directory: btwDirectory } : null
  // A draft has no session yet, so `pending` or `creating` alone must keep the panel on screen.
  const isShown = !hidden && parentSessionId !== null && (sessionRef !== null || creating || pending)

  function onKeyDown(event: KeyboardEvent): void {
    // Menus and dialogs of the messages in here are drawn elsewhere, and close by themselves.
    const isOwn = event.currentTarget.contains(event.target as Node) && !event.defaultPrevented
    // React passes events up the component tree, even out of portals, so the DOM check in `isOwn`
    // is what tells a key pressed in here from one in a menu drawn elsewhere. During IME
    // composition Escape belongs to the input method, and a collapsed panel leaves the key to
    // others.
    if (event.key !== 'Escape' || collapsed || !isOwn || isImeComposing(event)) return
    event.preventDefault()
    event.stopPropagation()
    onExit()
    focusInput()
  }

  function toggle(): void {
    // Giving way is cleared along with the stored value, or it would keep the panel shut. With
    // stored false and gave way true, `collapsed` is true, so the click stores false and the panel
    // opens. With both false the click stores true.
    setGaveWay(false)
    if (parentSessionId) useBtwPanelStore.getState().setPanelState(parentSessionId, { collapsed: !collapsed })
  }

  // Without a session there is nothing to delete, so the close button of a draft only calls
  // `onExit`. It is left out while the session is being made.
  const header = sessionRef ? (
    <SessionHeader sessionRef={sessionRef} collapsed={collapsed} onToggle={toggle} />
  ) : (
    <>
      <span role="status" className="flex min-h-7 min-w-0 grow items-center gap-2 px-1.5">
        <Title isWorking={creating}>{t(creating ? 'chat.btw.loading' : 'chat.btw.draftHint')}</Title>
      </span>
      {!creating && <IconButton icon="close" label={t('chat.btw.cancelAria')} onClick={onExit} />}
    </>
  )
  // The key remounts AnimatePresence for another parent, so the panel of the former parent does
  // not play its exit animation over the new chat.
  return (
    <AnimatePresence key={parentSessionId}>
      {isShown && (
        <ComposerFloatingPanel key="side" role="dialog" ariaLabel="btw" compact={collapsed} header={header} onKeyDown={onKeyDown}>
          {sessionRef && !collapsed && <BtwMessageBody key={btwSessionId} sessionRef={sessionRef} boundaryMessageID={boundaryMessageID} />}
        </ComposerFloatingPanel>
      )}
    </AnimatePresence>
  )
})

function Title({ isWorking, children }: { isWorking: boolean; children: ReactNode }) {
  const { t } = useI18n()
  return (
    <>
      {isWorking ? <Spinner /> : <Icon name="chat-ai-3" className="text-muted-foreground" />}
      <span className="shrink-0 font-medium">{t('chat.btw.title')}</span>
      {children && <span className="truncate text-muted-foreground">{children}</span>}
    </>
  )
}

/**
 * The spinner shows only while collapsed, since the open panel has the messages themselves. A
 * waiting request replaces it with a text: work that stands still for the user is not shown as
 * running.
 */
function SessionHeader({ sessionRef, collapsed, onToggle }: { sessionRef: BtwSessionRef; collapsed: boolean; onToggle(): void }) {
  const { t } = useI18n()
  const { focusInput } = useChatActions()
  const { btwSessionId, directory } = sessionRef
  const isIdle = useSessionIdle(btwSessionId, directory)
  const isAsking = useHasRequests(btwSessionId, directory)
  // `isPromoting` disables both icon buttons, so a deletion cannot be started here between the
  // metadata writes of a promotion.
  const [isPromoting, run] = useStripAction(() => toast.error(t('chat.btw.toast.promoteFailed')))
  return (
    <>
      <DockToggle collapsed={collapsed} label={t(collapsed ? 'chat.btw.expandAria' : 'chat.btw.collapseAria')} onToggle={onToggle}>
        <Title isWorking={collapsed && !isIdle && !isAsking}>{collapsed && isAsking && t('chat.btw.waiting')}</Title>
      </DockToggle>
      <IconButton
        icon="external-link"
        label={t('chat.btw.promoteAria')}
        className="ms-auto"
        disabled={isPromoting}
        onClick={() => run(() => promoteBtwSession(sessionRef))}
      />
      <IconButton
        icon="close"
        label={t('chat.btw.destroyAria')}
        disabled={isPromoting}
        onClick={() => {
          // Focus moves first, because destroyBtwSession hides the panel at once and the focused
          // button would vanish with it.
          focusForKeys({ focus: focusInput })
          // A failed deletion arrives as false and not as a rejection, so the result is checked
          // and there is no catch.
          void destroyBtwSession(sessionRef).then((isGone) => isGone || toast.error(t('chat.btw.toast.destroyFailed')))
        }}
      />
    </>
  )
}
