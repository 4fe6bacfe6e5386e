/*
 * Shows one review conversation, lets the user answer it, and settles or reopens it. The draft
 * lives outside the component, under a key made from the thread's id, while local state says
 * whether the thread is unfolded and whether the reply field was asked for. A settled thread folds
 * up to a single button unless an answer is under way. Sending and settling both go through
 * `actions`, whose busy state locks the two buttons; without `actions` the thread can only be
 * read.
 */
import { useState } from 'react'
import type { ActResult } from '../../contract/tracker-actions'
import type { TrackerComment } from '../../contract/trackers'
import { useI18n } from '../../i18n/i18n-provider'
import { Button } from '../../ui/button'
import { Icon } from '../../ui/icons/icon'
import { isImeComposing } from '../../ui/ime-composing'
import { isPlainEscape } from '../../ui/list-keys'
import { Spinner } from '../../ui/spinner'
import { Textarea } from '../../ui/textarea'
import { endReply, setReplyText, useReplyText } from '../actions/reply-texts'
import type { ItemActions } from '../actions/use-host-actions'
import { HostText } from './host-text'
import { ItemTime, Person } from './item-parts'

type ReviewThreadProps = {
  comment: TrackerComment
  thread: NonNullable<TrackerComment['thread']>
  number: number
  /** Null: it can only be read. */
  actions: ItemActions | null
}

/** A conversation about lines of a change. One that is settled shows only that. */
export function ReviewThread({ comment, thread, number, actions }: ReviewThreadProps) {
  const { t } = useI18n()
  // `missingReplies` counts replies that exist but are not in `replies`. With 3 loaded and 2
  // missing, the folded button speaks of 5.
  const { id, resolved, replies, missingReplies = 0, canReply, canResolve } = thread
  const key = `thread ${id}`
  const text = useReplyText(key)
  const [isReplying, setReplying] = useState(false)
  const [isResolving, setResolving] = useState(false)
  // Others may settle it while somebody answers.
  const isShown = !resolved || isReplying || text !== ''
  // Takes `isShown` only at the first render. Later the user's clicks decide, or the block below
  // when `resolved` changes.
  const [isOpen, setOpen] = useState(isShown)
  const [wasResolved, setWasResolved] = useState(resolved)
  // State is adjusted during rendering, so React renders again at once, before the old form
  // reaches the screen. A thread that gets settled folds up, but stays open if there is a draft or
  // an open reply field; one that is reopened unfolds. Noting the new value first keeps this from
  // running at each render.
  if (wasResolved !== resolved) {
    setWasResolved(resolved)
    setOpen(isShown)
  }

  // Has to stay below all the hooks, which must run in the folded form too.
  if (!isOpen) {
    return (
      <Button variant="ghost" size="xs" className="-ms-2 self-start" onClick={() => setOpen(true)}>
        <Icon name="check" className="size-3.5 text-success" />
        {replies.length > 0
          ? t('references.picker.thread.resolvedReplies', { count: replies.length + missingReplies })
          : t('references.picker.thread.resolved')}
      </Button>
    )
  }
  const send = async () => {
    // The keyboard shortcut reaches this without the button, so the button's conditions are tested
    // here again. `isBusy` is declared further down, which works because `send` runs only after
    // the render is complete.
    if (!actions || isBusy || !text.trim()) return
    // What is sent must not wait in the field, to be sent once more.
    const onAnswer = ({ replayed }: ActResult) => {
      // For a replayed answer the draft and the field stay as they are.
      if (replayed) return
      // `text` is the draft as it was when sending began, even if the field has changed since.
      endReply(key, text)
      setReplying(false)
    }
    await actions.run({ type: 'reply', number, threadId: id, body: text }, { failed: t('sourceBoard.thread.toast.replyFailed'), onAnswer })
  }
  const resolve = async () => {
    // Only for the spinner: `isBusy` is true for other actions too, and would not tell that it is
    // this button's work.
    setResolving(true)
    const failed = t(`sourceBoard.thread.toast.${resolved ? 'unresolveFailed' : 'resolveFailed'}`)
    await actions?.run({ type: 'resolve-thread', number, threadId: id, resolved: !resolved }, { failed })
    setResolving(false)
  }
  const isBusy = actions?.isBusy() ?? false
  // A draft shows the field even if nobody pressed "reply" in this view, but the focus moves there
  // only after that press. Cancelling is offered only while the field is empty, so it cannot
  // discard a text.
  return (
    <div className="flex flex-col gap-3">
      <HostText text={comment.body} />
      {missingReplies > 0 && (
        <p className="text-meta text-muted-foreground">{t('references.picker.thread.missingReplies', { count: missingReplies })}</p>
      )}
      {replies.map((reply) => (
        <div key={reply.url} className="border-s-2 ps-3">
          <p className="mb-1 flex items-center gap-2 text-meta text-muted-foreground">
            <Person person={reply.author} />
            <ItemTime time={reply.createdAt} />
          </p>
          <HostText text={reply.body} />
        </div>
      ))}
      {(isReplying || text) && actions && (
        <Textarea
          autoFocus={isReplying}
          rows={2}
          value={text}
          spellCheck
          aria-label={t('references.picker.thread.replyPlaceholder')}
          placeholder={t('references.picker.thread.replyPlaceholder')}
          onChange={(event) => setReplyText(key, event.target.value)}
          onKeyDown={(event) => {
            // Enter alone makes a new line. While an input method is composing, Enter confirms its
            // suggestion and must not send.
            if (event.key === 'Enter' && (event.metaKey || event.ctrlKey) && !isImeComposing(event)) {
              event.preventDefault()
              void send()
            } else if (isPlainEscape(event) && text === '') {
              // Closes only an empty field, and keeps the key from whatever lies around it. With
              // text in the field, Escape passes on and the draft stays.
              event.stopPropagation()
              setReplying(false)
            }
          }}
        />
      )}
      <div className="mv-touch-buttons flex flex-wrap gap-2">
        {actions &&
          canReply &&
          (isReplying || text ? (
            <Button size="xs" disabled={!text.trim() || isBusy} onClick={() => void send()}>
              {t('references.picker.thread.reply')}
            </Button>
          ) : (
            <Button variant="outline" size="xs" onClick={() => setReplying(true)}>
              {t('references.picker.thread.reply')}
            </Button>
          ))}
        {isReplying && !text && (
          <Button variant="ghost" size="xs" onClick={() => setReplying(false)}>
            {t('references.picker.thread.cancel')}
          </Button>
        )}
        {actions && canResolve && (
          <Button variant="ghost" size="xs" disabled={isBusy} onClick={() => void resolve()}>
            {isResolving && <Spinner className="size-3" />}
            {t(`references.picker.thread.${resolved ? 'unresolve' : 'resolve'}`)}
          </Button>
        )}
        {resolved && (
          <Button variant="ghost" size="xs" onClick={() => setOpen(false)}>
            {t('references.picker.thread.collapse')}
          </Button>
        )}
      </div>
    </div>
  )
}
