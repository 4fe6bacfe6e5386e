/*
 * Renders the field and buttons with which a user answers an issue or pull request. The text lives
 * in the store of `reply-texts` rather than in component state, so it survives unmounting; typing
 * writes it there on each change. A button or the shortcut turns that text into a host action,
 * which goes through `actions.run`, and a plain success takes the sent part out of the store
 * again. Busy state comes from the same `actions` object, so another change that was started
 * through it also disables the buttons here.
 */
import type { ReactNode } from 'react'
import type { SourceControlContext } from '../../contract/source-control'
import type { ActResult } from '../../contract/tracker-actions'
import type { RepositoryReference } from '../../contract/trackers'
import { useI18n } from '../../i18n/i18n-provider'
import { formatShortcutBinding } from '../../shell/shortcuts/labels'
import { Button } from '../../ui/button'
import { isImeComposing } from '../../ui/ime-composing'
import { Spinner } from '../../ui/spinner'
import { Textarea } from '../../ui/textarea'
import type { HostAction } from '../data/act'
import { referenceKey } from '../data/references'
import { itemLabel } from '../items/item-looks'
import { endReply, setReplyText, useReplyText } from './reply-texts'
import type { ItemActions } from './use-host-actions'

type ReplyBoxProps = {
  item: RepositoryReference
  context: SourceControlContext
  actions: ItemActions
  /** The commit that the user has seen. */
  headSha: string
  /** Who writes. */
  account: string | undefined
}

/** A comment on an item, or a verdict on an open pull request. */
export function ReplyBox({ item, context, actions, headSha, account }: ReplyBoxProps) {
  const { t } = useI18n()
  // Both parts are needed: the instance keeps equal references on two servers apart. The store
  // puts the runtime key in front of this.
  const key = `${context.instance} ${referenceKey(item)}`
  const text = useReplyText(key)
  const { number, kind } = item
  // Whitespace alone doesn't count as text, but what is sent is `text` as typed, not trimmed.
  const hasText = text.trim() !== ''
  const reference = itemLabel(item)
  const isReviewed = kind === 'pull' && item.state === 'open'
  // Hosts refuse verdicts on one's own work.
  const isOwn = item.author !== null && item.author.login === account
  const canStartThread = kind === 'pull' && item.provider === 'gitlab'

  // `text` is the one from the render in which the user pressed. If "Fine" was sent and the field
  // has grown to "Fine, but" since, `endReply` leaves ", but". After a failure `run` doesn't call
  // `onAnswer`, and with a notice or a replayed result `endReply` is skipped, so in these cases
  // the text stays.
  const send = async (action: HostAction, done: string, failed: string) => {
    // What is sent must not wait in the field, to be sent once more.
    const onAnswer = ({ notice, replayed }: ActResult) => void (notice || replayed || endReply(key, text))
    await actions.run(action, { done, failed, onAnswer })
  }
  const comment = () =>
    send(
      { type: 'comment', kind, number, body: text },
      t('sourceBoard.reply.toast.commented', { reference }),
      t('sourceBoard.reply.toast.commentFailed', { reference }),
    )
  const startThread = () =>
    send(
      { type: 'start-thread', number, body: text },
      t('sourceBoard.reply.toast.threadStarted', { reference }),
      t('sourceBoard.reply.toast.commentFailed', { reference }),
    )
  // `headSha` goes along so that the verdict names the commit that the user has seen, even if the
  // branch has moved on since.
  const review = (verdict: 'approve' | 'request-changes') => {
    const done = t(`sourceBoard.reply.toast.${verdict === 'approve' ? 'approved' : 'changesRequested'}`, { reference })
    return send({ type: 'review', number, headSha, verdict, body: text }, done, t('sourceBoard.reply.toast.reviewFailed', { reference }))
  }
  // A button needs text unless `isOn` says otherwise: an approval passes true, as it may go
  // without words. While any action is pending all of them are disabled, and the spinner is chosen
  // by action type.
  const button = (
    type: HostAction['type'],
    label: string,
    onClick: () => unknown,
    { isMain = false, isOn = hasText, hint = '' },
  ): ReactNode => (
    <Button
      variant={isMain ? 'default' : 'outline'}
      size="sm"
      title={hint || undefined}
      disabled={!isOn || actions.isBusy()}
      onClick={() => void onClick()}
    >
      {actions.isBusy(type) && isMain === (type === 'comment') && <Spinner className="size-3.5" />}
      {label}
    </Button>
  )
  return (
    <section aria-label={t('sourceBoard.reply.label')} className="flex flex-col gap-2">
      <Textarea
        rows={3}
        value={text}
        spellCheck
        aria-label={t('sourceBoard.reply.label')}
        placeholder={account ? t('sourceBoard.reply.placeholderAs', { account }) : t('sourceBoard.reply.placeholder')}
        onChange={(event) => setReplyText(key, event.target.value)}
        onKeyDown={(event) => {
          // Enter alone makes a new line. During IME composition Enter confirms a candidate, so it
          // must not send.
          if (event.key !== 'Enter' || !(event.metaKey || event.ctrlKey) || isImeComposing(event)) return
          event.preventDefault()
          // The shortcut doesn't pass through the button, so the conditions of its `disabled` have
          // to be repeated here.
          if (hasText && !actions.isBusy()) void comment()
        }}
      />
      <div className="flex flex-wrap justify-end gap-2">
        {isReviewed &&
          !isOwn &&
          button('review', t('sourceBoard.reply.requestChanges'), () => review('request-changes'), {
            hint: t('sourceBoard.reply.requestChangesHint'),
          })}
        {isReviewed && !isOwn && button('review', t('sourceBoard.reply.approve'), () => review('approve'), { isOn: true })}
        {canStartThread &&
          button('start-thread', t('sourceBoard.reply.startThread'), startThread, { hint: t('sourceBoard.reply.startThreadHint') })}
        {button('comment', t('sourceBoard.reply.comment'), comment, {
          isMain: true,
          hint: t('sourceBoard.reply.commentShortcut', { shortcut: formatShortcutBinding('mod+enter') }),
        })}
      </div>
    </section>
  )
}
