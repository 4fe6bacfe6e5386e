/*
 * Builds the last row of a finished answer: its actions at the start and the facts about it at the
 * end. Control goes from the outer component, which obtains further actions for this message, to
 * an inner one that merges them with the built-in ones and picks a sheet or a row to show them.
 * Which actions exist depends on the surface, on the platform and on whether the answer has text
 * of its own or just an error.
 */
import { useState } from 'react'
import { useI18n } from '../../../i18n/i18n-provider'
import type { AssistantMessage } from '../../../runtime/opencode/records'
import { isVSCodeWebView } from '../../../runtime/platform'
import { useAppSurface } from '../../../sessions/chat-scope'
import { EnteredActions, type MessageAction } from '../../../shell/chat/message-actions'
import { mergeClassNames } from '../../../ui/class-names'
import { forkAfterMessage } from '../../sending/fork'
import { useOpenChatDialog } from '../../tools/dialog/chat-dialog'
import { copyMessageAsRichText, copyMessageLink } from '../actions/copy-message'
import { exportMessageImage } from '../actions/export-message-image'
import { MessageActionRow, MessageActionSheet, shownOnHoverClasses } from '../actions/message-actions'
import { useContextPinAction } from '../actions/use-context-pin-action'
import { useSlowAction } from '../actions/use-slow-action'
import type { MessageError } from '../message-error'
import { useAlwaysShowActions } from '../use-always-show-actions'
import { useMessageTime } from '../use-message-time'
import { AnswerFacts } from './answer-facts'

/**
 * The dialog's code is imported when this is called, not along with the footer.
 */
const loadDialog = () => import('./new-session-from-answer').then((module) => module.NewSessionFromAnswer)

/**
 * `getRow` is a function because the element is wanted when an image is saved, not when the footer
 * renders. It may still answer null, and then nothing is saved.
 */
type AnswerFooterProps = {
  info: AssistantMessage
  answerText: string
  error: MessageError | null
  getRow(): HTMLElement | null
  isLatestTurn?: boolean
  earlierAssistantText?: string
  userMessageCreatedAt?: number
  assistantVariant?: string
}

/** Closes a turn: what can be done with its answer, and the facts about it. Under older turns it waits to be pointed at. */
export function AnswerFooter(props: AnswerFooterProps) {
  return (
    <EnteredActions message={props.info} text={props.answerText}>
      {(entered) => <Footer {...props} entered={entered} />}
    </EnteredActions>
  )
}

type FooterProps = AnswerFooterProps & { entered: readonly MessageAction[] }

/**
 * A component of its own, because `entered` is known only inside the render function above, and
 * the hooks here can't be called from that function.
 */
function Footer(props: FooterProps) {
  const { info, isLatestTurn = true, userMessageCreatedAt, assistantVariant } = props
  const alwaysShowActions = useAlwaysShowActions()
  // An answer that was never completed shows when it was created.
  const time = useMessageTime(info.time.completed ?? info.time.created)
  const actions = useAnswerActions(props)
  // Without `isLatestTurn` the turn counts as the latest, so its footer stays visible. Where
  // actions are always shown, older turns keep theirs visible too.
  const hoverClasses = !isLatestTurn && !alwaysShowActions && shownOnHoverClasses
  // The first sign stands below the text, not the edge of its button.
  const startClasses = alwaysShowActions ? '-ms-3.5' : '-ms-1.5'
  return (
    <div data-message-actions="true" className={mergeClassNames('flex min-h-7 items-center gap-2 select-none', startClasses, hoverClasses)}>
      {alwaysShowActions ? <MessageActionSheet actions={actions} heading={time} /> : <MessageActionRow actions={actions} />}
      <AnswerFacts info={info} time={time} turnVariant={assistantVariant} turnStart={userMessageCreatedAt} />
    </div>
  )
}

/**
 * Puts the list together in the order in which it is shown. Two texts must be kept apart here:
 * `text` may be that of the error and serves for copying, while `answerText` is the answer alone
 * and decides about pinning and about starting a new session.
 */
function useAnswerActions(props: FooterProps): MessageAction[] {
  const { info, answerText, error, getRow, earlierAssistantText, entered } = props
  const { t } = useI18n()
  const surface = useAppSurface()
  const openDialog = useOpenChatDialog()
  const pin = useContextPinAction(info)
  const fork = useSlowAction(() => forkAfterMessage(info.sessionID, info.id))
  const [isSaving, setSaving] = useState(false)
  const { id, sessionID } = info
  // What an answer had said is worth more than why it broke off.
  const text = answerText || error?.text || ''

  const saveImage = async () => {
    const row = getRow()
    if (!row) return
    setSaving(true)
    // An answer may have several marked texts, for instance one before its tool calls and one
    // after them. The last is taken, and the whole row if none is marked.
    await exportMessageImage([...row.querySelectorAll<HTMLElement>('[data-message-text-export-source="true"]')].at(-1) ?? row, id)
    setSaving(false)
  }

  // An action that doesn't apply leaves a falsy value in its place, which the filter at the end
  // removes. One that applies but can't be used at the moment stays in the list as disabled.
  const actions: (MessageAction | false | null | '' | undefined)[] = [
    {
      id: 'copy',
      label: t('chat.messageBody.actions.copyAnswer'),
      icon: 'file-copy',
      disabled: !text,
      onPointerRow: true,
      onSelect: () => copyMessageAsRichText(text),
    },
    earlierAssistantText && {
      id: 'copy-turn',
      label: t('chat.messageBody.actions.copyTurn'),
      icon: 'stack',
      // The filter drops an empty `text`, so the copy doesn't end in a blank paragraph.
      onSelect: () => copyMessageAsRichText([earlierAssistantText, text].filter(Boolean).join('\n\n')),
    },
    !isVSCodeWebView() && {
      id: 'copy-link',
      label: t('chat.messageBody.actions.copyLink'),
      icon: 'link',
      onPointerRow: true,
      onSelect: () => copyMessageLink(sessionID, id),
    },
    surface !== 'mini-chat' && {
      id: 'share-image',
      label: t('chat.messageBody.actions.saveAsImage'),
      icon: 'image-download',
      disabled: !text || isSaving,
      onSelect: saveImage,
    },
    answerText && pin,
    surface === 'main' && {
      id: 'fork-from-here',
      label: t('chat.messageBody.actions.fork'),
      icon: 'git-branch',
      onPointerRow: true,
      ...fork,
    },
    ...entered,
    surface === 'main' && {
      id: 'fork',
      label: t('chat.messageBody.actions.startNewSession'),
      icon: 'chat-new',
      disabled: !answerText,
      // Takes `answerText` and not `text`: an error message is no start for a new session.
      onSelect: () => openDialog(loadDialog, { sessionId: sessionID, text: answerText }),
    },
  ]
  return actions.filter((action) => !!action)
}
