/*
 * Shows one permission request with its buttons and sends the chosen answer. Buttons and keys
 * share the same conditions: denying needs an armed, open prompt, allowing also needs the end of
 * the request to have been in sight. Both lead to `respond`, which goes through answerOnce under
 * the request's id, and the state kept for that id drives the spinner, the error and the readiness
 * of the buttons. The labels for the tool are used by the card and the dock too.
 */
import type { PermissionReply } from '@opencode/client'
import { type ComponentProps, type ReactNode, useRef } from 'react'
import { useI18n } from '../../../i18n/i18n-provider'
import { keepOwnOrder } from '../../../i18n/translate-now'
import type { PermissionRequest } from '../../../runtime/opencode/records'
import { formatShortcutBinding } from '../../../shell/shortcuts/labels'
import { respondToPermission } from '../../../sessions/sending/answer-requests'
import { Icon } from '../../../ui/icons/icon'
import { mergeClassNames } from '../../../ui/class-names'
import { say } from '../../../ui/say'
import { Spinner } from '../../../ui/spinner'
import { getToolDisplayInfo } from '../../tools/tool-registry'
import { AnswerButton } from '../answer-button'
import { answerOnce, isAnswerable, useAnswerState } from '../answer-state'
import { useIsArmed, useWasSeen } from '../../../ui/deliberate-press'
import { panelColumnClasses } from '../../../kit/panels/floating-panel'
import { AnswerRow } from '../request-frames'
import { PermissionRequestBody, useDisplayPattern } from './permission-body'
import { replyBindings, useIsReplyKey, usePermissionKeys } from './permission-keys'
import { actionOf, alwaysAllowPatterns, fitsAlwaysButton, offersAlwaysReply, permissionToolIcon } from './permission-summary'

type PermissionPromptProps = {
  permission: PermissionRequest
  /** Puts the request into something that scrolls. */
  frame(body: ReactNode): ReactNode
}

/** One request with its answers; give it the request's id as its key. Nothing can be allowed before its end was in sight. */
export function PermissionPrompt({ permission, frame }: PermissionPromptProps) {
  const { t } = useI18n()
  const root = useRef<HTMLDivElement>(null)
  const end = useRef<HTMLDivElement>(null)
  const state = useAnswerState(permission.id)
  // Has three outcomes: true, false, and neither while it isn't known. The comparisons below keep
  // them apart: only true allows, and only false dims the buttons and offers to show the rest.
  const wasSeen = useWasSeen(end)
  const isOpen = isAnswerable(state)
  const canDeny = useIsArmed(root) && isOpen
  // Builds on `canDeny`, so an answer that is under way blocks allowing too. Seeing the end is no
  // condition for denying, because a refusal needs no full reading.
  const canAllow = useIsArmed(root, wasSeen) && wasSeen === true && canDeny
  const allowing = { isReady: canAllow, looksReady: isOpen && wasSeen !== false }
  // Decides both whether the button is drawn and whether its key is accepted, so the key can't
  // give an answer that isn't on offer.
  const offersAlways = offersAlwaysReply(permission.save)

  function respond(reply: PermissionReply): void {
    const send = async () => {
      // The result tells whether the request was still open. Only then is the reply announced; it
      // is also handed on to answerOnce.
      const wasOpen = await respondToPermission(permission.sessionID, permission.id, reply)
      if (wasOpen) say(t(`chat.permissionCard.replied.${reply}`))
      return wasOpen
    }
    answerOnce(permission.id, send).catch((error: unknown) => {
      console.error('[PermissionCard] Failed to respond to permission:', error)
    })
  }

  const showEnd = () => end.current?.scrollIntoView({ block: 'nearest' })

  usePermissionKeys(root, offersAlways, (reply) => {
    // A key pressed too early doesn't answer. It scrolls to the end of the request, which is what
    // allowing waits for, so a later press can count.
    if (reply === 'reject' ? canDeny : canAllow) respond(reply)
    else if (isOpen) showEnd()
  })

  // `root` spans the request and its buttons, so a key pressed with the focus in either finds this
  // prompt. The end marker sits inside the frame, behind the body, and so scrolls with it; error
  // and answers stay outside and in view.
  return (
    <div ref={root} className={panelColumnClasses}>
      {frame(
        <>
          <PermissionRequestBody permission={permission} />
          <div ref={end} className="-mt-2 h-2 scroll-mb-2" />
        </>,
      )}
      {state === 'failed' && (
        <p role="alert" className="px-3 pt-2 text-error">
          {t('chat.permissionCard.replyFailed')}
        </p>
      )}
      {wasSeen === false && (
        <AnswerButton variant="ghost" isReady isStep className="mx-auto mt-1 shrink-0" onPress={showEnd}>
          <Icon name="arrow-down" className="size-3.5" />
          {t('chat.permissionCard.showRest')}
        </AnswerButton>
      )}
      <AnswerRow
        className="p-3"
        refusals={
          <AnswerButton
            variant="ghost"
            isReady={canDeny}
            looksReady={isOpen}
            aria-keyshortcuts="Alt+Backspace"
            className="@max-lg:max-w-23"
            onPress={() => respond('reject')}
          >
            {t('chat.permissionCard.deny')}
            <KeyHint reply="reject" />
          </AnswerButton>
        }
      >
        {offersAlways && <AlwaysButton permission={permission} {...allowing} onPress={() => respond('always')} />}
        <AnswerButton {...allowing} aria-keyshortcuts="Alt+Enter" className="@min-[19rem]:@max-md:max-w-30" onPress={() => respond('once')}>
          {state === 'sending' ? <Spinner className="size-3.5" /> : <Icon name="check" className="size-3.5" />}
          {t('chat.permissionCard.allowOnce')}
          <KeyHint reply="once" />
        </AnswerButton>
      </AnswerRow>
    </div>
  )
}

/**
 * Names what would be allowed from now on if that is short enough, and otherwise says so in
 * general, with the full text as tooltip and accessible name.
 */
function AlwaysButton({
  permission,
  ...press
}: Pick<ComponentProps<typeof AnswerButton>, 'isReady' | 'looksReady' | 'onPress'> & { permission: PermissionRequest }) {
  const { t } = useI18n()
  const patterns = alwaysAllowPatterns(permission)
  // useDisplayPattern is a hook: it is called once, and the function it returns is applied to each
  // pattern.
  const shown = keepOwnOrder(patterns.map(useDisplayPattern()).join(', '))
  const full = shown ? t('chat.permissionCard.alwaysAllowPatterns', { patterns: shown }) : undefined
  // Measures the raw patterns, not the displayed ones, just as listUnseenAlways does. Both must
  // use the same test, or a pattern could be missing from button and request alike. 'git status *'
  // has 12 characters and fits within 28; three patterns don't fit, however short.
  const isNamed = full !== undefined && fitsAlwaysButton(patterns)
  return (
    <AnswerButton
      variant="secondary"
      title={full}
      aria-label={full}
      aria-keyshortcuts="Alt+Shift+Enter"
      className="max-w-80 min-w-0 shrink"
      {...press}
    >
      {/* Fingers get no tooltip, and the request names only what the button doesn't: it takes as many lines as it needs. */}
      <bdi className="truncate text-balance @max-lg:wrap-anywhere @max-lg:whitespace-normal">
        {isNamed ? unbroken(full) : t('chat.permissionCard.alwaysAllow')}
      </bdi>
      {!isNamed && <KeyHint reply="always" />}
    </AnswerButton>
  )
}

/** A line ends at a blank, not behind the hyphen of an option, unless that alone is longer than the line. */
function unbroken(text: string): string {
  return text.replaceAll('-', '-\u2060')
}

function KeyHint({ reply }: { reply: PermissionReply }) {
  // This is only the label. replyFor tests the pressed keys itself and the buttons spell out
  // aria-keyshortcuts, so a changed binding has to be changed in all three places.
  const keys = formatShortcutBinding(replyBindings[reply])
  const ref = useRef<HTMLElement>(null)
  // The hint shows only if a press would now reach the prompt that contains this element. With
  // several requests drawn, that is one of them at most.
  const isInForce = useIsReplyKey(reply, ref)
  return (
    // Its room stays: no button moves while somebody writes.
    <kbd
      ref={ref}
      aria-hidden
      dir="ltr"
      className={mergeClassNames('font-sans text-micro font-normal @max-lg:hidden pointer-coarse:hidden', !isInForce && 'invisible')}
    >
      {keys}
    </kbd>
  )
}

/**
 * An empty action is looked up as 'unknown', through actionOf. The dock uses the same name for its
 * steps, so dots and label agree.
 */
export function permissionToolName(permission: PermissionRequest): string {
  return getToolDisplayInfo(actionOf(permission)).displayName
}

/**
 * On narrow screens only the icon is visible, but the name remains in the markup for screen
 * readers.
 */
export function PermissionToolLabel({ permission }: { permission: PermissionRequest }) {
  return (
    <span className="ms-auto flex min-w-0 items-center gap-1.5 px-1.5 text-meta text-muted-foreground">
      <Icon name={permissionToolIcon(actionOf(permission))} className="size-3.5" />
      <bdi className="truncate max-sm:sr-only">{permissionToolName(permission)}</bdi>
    </span>
  )
}
