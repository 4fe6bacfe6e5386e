/*
 * Builds the actions for a prompt and shows them in one of two layouts. The text to copy is worked
 * out first, because it is handed to `EnteredActions`, which passes back further actions, and also
 * decides whether some of the built-in ones appear. Where actions must always be visible they go
 * into a sheet headed by the time; elsewhere they form a row shown on hovering.
 */
import { useI18n } from '../../../i18n/i18n-provider'
import type { MessageRecord, PartRecord } from '../../../runtime/opencode/records'
import { EnteredActions, type MessageAction } from '../../../shell/chat/message-actions'
import { copyText } from '../../../ui/copy-text'
import { useBranchActions } from '../actions/branch-actions'
import { MessageActionRow, MessageActionSheet, shownOnHoverClasses } from '../actions/message-actions'
import { useContextPinAction } from '../actions/use-context-pin-action'
import { useAlwaysShowActions } from '../use-always-show-actions'
import { useMessageTime } from '../use-message-time'
import { extractPartsText } from './parts-text'

/** The row below a prompt. */
export function UserMessageActions({ info, parts }: { info: MessageRecord; parts: readonly PartRecord[] }) {
  const text = extractPartsText(parts)
  return (
    <EnteredActions message={info} text={text}>
      {(entered) => <Actions {...{ info, text, entered }} />}
    </EnteredActions>
  )
}

/**
 * A component of its own, since `entered` arrives through a render function, where hooks may not
 * be called.
 */
function Actions({ info, text, entered }: { info: MessageRecord; text: string; entered: readonly MessageAction[] }) {
  const { t } = useI18n()
  const alwaysShowActions = useAlwaysShowActions()
  const pin = useContextPinAction(info)
  const branchActions = useBranchActions(info)
  const time = useMessageTime(info.time.created)

  const copy: MessageAction = {
    id: 'copy',
    label: t('chat.messageBody.actions.copyMessage'),
    ariaLabel: t('chat.messageBody.actions.copyMessageAria'),
    icon: 'file-copy',
    onPointerRow: true,
    onSelect: () => copyText(text),
  }
  // An empty text is falsy, so a prompt without any, such as one of files alone, loses copying and
  // pinning but keeps the others. The filter drops these gaps.
  const actions = [text && copy, text && pin, ...entered, ...branchActions].filter((action) => !!action)

  if (alwaysShowActions)
    return (
      <div data-message-actions="true" className="-me-3.5">
        <MessageActionSheet actions={actions} heading={time} />
      </div>
    )
  // The row runs in the opposite order to the sheet, which puts copying at its end. A message
  // without a valid creation time has an empty `time` and no time element.
  return (
    <div data-message-actions="true" className={`flex h-7 items-center gap-1.5 select-none ${shownOnHoverClasses}`}>
      {time && (
        <time dir="auto" aria-label={t('chat.message.time', { time })} className="text-meta text-faint-foreground tabular-nums">
          {time}
        </time>
      )}
      <MessageActionRow actions={actions.toReversed()} />
    </div>
  )
}
