import { type MouseEvent, type ReactNode, useEffect, useRef } from 'react'
import { useShallow } from 'zustand/react/shallow'
import { useI18n } from '../../i18n/i18n-provider'
import { draftKey } from '../../sessions/drafts/composer-drafts'
import type { ContentPlace } from '../../sessions/drafts/content-place'
import { useGlobalSessions } from '../../sessions/lists/global-sessions'
import { popToInput, removeFromQueue, reorderQueue } from '../../sessions/queue/message-queue'
import { listFollowers, returnToQueue } from '../../sessions/queue/return-to-queue'
import { type QueuedMessage, type QueueTarget, useSessionQueue } from '../../sessions/queue/message-queue-store'
import { useRevertMarker } from '../../sessions/sending/revert-marker'
import { useSessionSpace } from '../../sessions/spaces/session-spaces'
import { findComposerField } from '../../shell/composer-fields'
import { useUIStore } from '../../shell/ui-store'
import { useSessionStatusStore } from '../../sync/activity/session-status-store'
import { listAncestors } from '../../sync/session-family'
import { useSessionBusy } from '../../sync/sync-hooks'
import { mergeClassNames } from '../../ui/class-names'
import { findFirstHalf } from '../../ui/double-click'
import { Icon } from '../../ui/icons/icon'
import { SortableList, SortHandle } from '../../ui/sorting/sortable-list'
import { Spinner } from '../../ui/spinner'
import { isTextEntryTarget } from '../../ui/text-entry'
import { toast } from '../../ui/toast'
import { useDebouncedValue } from '../../ui/use-debounced-value'
import { useSecondTick } from '../../ui/use-ticker'
import { hasContent } from '../composer/content/composer-content'
import { changeComposerText, getComposerText, restoreComposerText, writtenText } from '../composer/content/composer-texts'
import { ingestQueuedMessage } from '../composer/content/ingest-queued'
import { awaitText } from '../composer/submit/awaited-text'
import { renderAttachmentReferences } from '../messages/user/mention-chips'
import { type OutgoingMessage, takeBackMessage, useOutbox } from '../outbox/outbox'
import { useHasRequests } from '../requests/waiting-requests'
import { describeTakeFailure } from '../sending/send-failure'
import { shortestSending } from '../transcript/status/status-line'
import { queuedMessagePreview } from './queued-message-preview'
import { StripButton, StripCloseButton, StripList } from '../../kit/panels/strip-parts'
import { StripRow } from '../../kit/panels/strip-row'
import { readSessionChoice } from '../../kit/pickers/use-session-selection'

type QueuedMessageStripProps = {
  target: QueueTarget
  /** The message comes from the server. `isLeft`: meanwhile the user has begun to write elsewhere. */
  onEditMessage(putInto: (place: ContentPlace) => void, isLeft: boolean): void
  onSendMessage(messageId: string): void
}

export function QueuedMessageStrip({ target, onEditMessage, onSendMessage }: QueuedMessageStripProps) {
  const { t } = useI18n()
  const { messages, sendingIds, held, waitsFor } = useSessionQueue(target)
  // Only a review holds them back for longer than a moment. It shows nowhere else on a device that doesn't carry it on.
  const isInReview = useDebouncedValue(held, 1_000) && held
  const isArchived = useGlobalSessions(({ entityById }) => entityById.get(target.sessionId)?.time.archived !== undefined)
  const isWorking = useSessionBusy(target.sessionId)
  const isAsked = useHasRequests(target.sessionId, target.directory)
  // The server's queue waits for its subagents, too.
  const hasSubagentAtWork = useSessionStatusStore(({ activeSessionIds }) => {
    return !isWorking && [...activeSessionIds].some((id) => listAncestors(id).has(target.sessionId))
  })
  const isStill = useSessionSpace(target.directory)?.isRunning === false
  const isReverted = useRevertMarker(target.sessionId, target.directory) !== undefined
  // What is only in this window doesn't go out after the answer when the phone is in a pocket by then.
  const now = useSecondTick(sendingIds.length > 0)
  const isSending = messages.some(({ id, createdAt }) => sendingIds.includes(id) && now - createdAt >= shortestSending)
  // Messages that have not left the window yet: they wait for OpenCode, or follow a message that does.
  const linedUp = useOutbox(useShallow((state) => state.messages.filter(isLinedUp)))
  /** What takes a queued message along, or is the message itself. */
  const findSender = (messageId: string) =>
    linedUp.find(({ id, target: { queueTarget }, content, wantsQueued }) => {
      const takesAlong = queueTarget?.sessionId === target.sessionId && wantsQueued && !hasContent(content)
      return id === messageId || (takesAlong && (wantsQueued.messageId ?? messageId) === messageId)
    })
  const isExpanded = useUIStore((state) => state.queuedMessagesExpanded)
  const setExpanded = useUIStore((state) => state.setQueuedMessagesExpanded)
  /** Null once the composer shows another session. */
  const editor = useRef<typeof onEditMessage | null>(null)
  useEffect(() => {
    editor.current = onEditMessage
    return () => void (editor.current = null)
  }, [onEditMessage])

  /** What the composer held at the last press of "Edit", with the messages that have come since. What is typed meanwhile stays behind them. */
  const heldText = useRef('')

  async function edit(messageId: string): Promise<void> {
    // The press leaves the focus where it was, which may be another field.
    const before = document.activeElement
    // Whoever types on means the message that comes, and not the place in the text where they were.
    if (before) findComposerField(before)?.focusAtEnd()
    const readWritten = () => writtenText(getComposerText(target))
    heldText.current = readWritten()
    // Whoever has finished it before it comes sends all of it, and not their last words alone.
    const finished: { text: string; send?: () => void } = { text: '' }
    const stopAwaiting = awaitText({
      isFor: ({ identity }) => draftKey(identity) === draftKey(target),
      hold: (composer, sendLater) => {
        finished.text = readWritten()
        finished.send = () => void sendLater(composer)
        return true
      },
      takeBack: () => void delete finished.send,
    })
    const message = await popToInput(target, messageId).catch((error: unknown) => {
      console.warn('[queue] failed to take queued message for editing:', error)
      toast.error(t(describeTakeFailure(error)))
    })
    stopAwaiting()
    if (!message) return
    if (!editor.current) return returnToQueue(target, [message])
    const { activeElement } = document
    const putInto = (place: ContentPlace) => {
      const read = () => writtenText(getComposerText(place.identity))
      const typed = read().startsWith(heldText.current) ? read().length - heldText.current.length : 0
      ingestQueuedMessage(place, message, listFollowers(target, message), heldText.current)
      heldText.current = read()
        .slice(0, read().length - typed)
        .trimEnd()
    }
    // What was typed behind it since belongs to the next message.
    const next = finished.send && readWritten().startsWith(finished.text) ? readWritten().slice(finished.text.length) : ''
    if (next) changeComposerText(target, { text: finished.text, recall: null })
    editor.current(putInto, activeElement !== before && isTextEntryTarget(activeElement))
    finished.send?.()
    if (next) restoreComposerText(target, next)
  }

  function remove(messageId: string): void {
    const removal = removeFromQueue(target, messageId).catch((error: unknown) => {
      toast.error(t(describeTakeFailure(error)), { id: notice })
      return null
    })
    // The rows move up whenever one is sent, and may do so under a press. The notice comes at once, as the row goes: until then "Undo"
    // would be that of the message before.
    const notice = toast.message(t('chat.queuedMessage.toast.removed'), {
      action: { label: t('chat.queuedMessage.undo'), onClick: () => void removal.then((putBack) => putBack?.()) },
    })
  }

  const nameOf = (messageId: string) =>
    messages
      .filter(({ id }) => id === messageId)
      .map(queuedMessagePreview)
      .join()

  async function move(messageId: string, overId: string): Promise<void> {
    const name = nameOf(messageId)
    await reorderQueue(target, messageId, overId).catch((error: unknown) => {
      toast.failure(t('sidebarFilesTree.toast.moveFailed', { name }), error)
    })
  }

  const rows = messages.map((message): RowProps => {
    const sender = findSender(message.id)
    return {
      message,
      onTakeBack: sender && (() => takeBackMessage(sender.id)),
      isSending: sendingIds.includes(message.id),
      // What takes the place of messages that were taken back goes out all the same.
      isHeld: held && !isReverted,
      onEdit: () => void edit(message.id),
      onSend: () => onSendMessage(message.id),
      onRemove: () => remove(message.id),
    }
  })
  if (rows.length === 0) return null
  // What is still on its way to the queue has no place there that others could take.
  const sortedIds = messages.flatMap(({ id }) => (sendingIds.includes(id) ? [] : id))
  const title = t('chat.queuedMessage.title')
  // After a stop, too, the next one goes out by itself.
  const atWork = isAsked ? 'asking' : 'working'
  const next = isStill ? 'space' : isWorking ? atWork : rows[0]!.onTakeBack ? 'linedUp' : hasSubagentAtWork ? 'subagent' : 'next'
  const moment = isArchived ? 'archived' : isReverted ? 'reverted' : (waitsFor ?? (isInReview ? 'review' : next))
  // What names none goes to that of the session.
  const agent = messages[0]!.sendConfig.agent ?? readSessionChoice(target.sessionId)?.agent ?? ''
  const hint = (!held || isInReview) && (isSending ? t('chat.statusRow.sending') : t(`chat.queuedMessage.hint.${moment}`, { agent }))
  return (
    <div role="group" aria-label={title} className="@container">
      {rows.length === 1 ? (
        <QueuedMessageRow hint={hint} isHintWhole={moment === waitsFor} {...rows[0]!} />
      ) : (
        <StripList icon="time" title={`${title} ${rows.length}`} hint={hint} isOpen={isExpanded} onToggle={() => setExpanded(!isExpanded)}>
          <SortableList role="list" ids={sortedIds} labelOf={nameOf} onSort={(id, overId) => void move(id, overId)}>
            {rows.map((row) => (
              <div key={row.message.id} role="listitem" data-sortable={row.isSending ? undefined : row.message.id}>
                <QueuedMessageRow
                  lead={
                    !row.isSending && (
                      <SortHandle label={t('chat.queuedMessage.reorderAria')} className="-mx-[5px] pointer-coarse:-mx-[11px]" />
                    )
                  }
                  {...row}
                />
              </div>
            ))}
          </SortableList>
        </StripList>
      )}
    </div>
  )
}

const isLinedUp = ({ state }: OutgoingMessage) => state === 'lined-up' || state === 'waiting'

type RowProps = {
  message: QueuedMessage
  isSending: boolean
  /** It can't be sent ahead of a review. */
  isHeld: boolean
  /** All that can be done with a message that is not in the server's queue yet. */
  onTakeBack: (() => void) | undefined
  onEdit(): void
  onSend(): void
  onRemove(): void
}

type QueuedMessageRowProps = RowProps & {
  lead?: ReactNode
  hint?: ReactNode
  /** It tells the user what to do, so none of it is cut off. */
  isHintWhole?: boolean
}

function QueuedMessageRow({ message, lead, hint, isHintWhole = false, isSending, isHeld, onTakeBack, ...actions }: QueuedMessageRowProps) {
  const { t } = useI18n()
  const preview = queuedMessagePreview(message)
  const names = message.attachments?.map(({ filename }) => filename) ?? []
  // Comments, too: they leave their lines with the message, and would be removed with it unseen.
  const attachedCount = names.length + (message.context?.filter(({ kind }) => kind === 'context').length ?? 0)
  // The second click of a double click would meet the row that moved up.
  const once = (action: () => void) => (event: MouseEvent) => !findFirstHalf(event) && action()
  return (
    <StripRow className={isHintWhole ? 'py-1' : '@max-md:py-1'}>
      {isSending && !onTakeBack ? <Spinner className="size-3.5" /> : lead || <Icon name="time" className="size-3.5" />}
      <span className={mergeClassNames('flex min-w-0 grow flex-col', !isHintWhole && '@md:flex-row @md:items-baseline @md:gap-2')}>
        <bdi className="truncate text-foreground">
          {preview ? renderAttachmentReferences(preview, names, `queued-${message.id}`) : t('chat.queuedMessage.empty')}
        </bdi>
        {hint && (
          <span className={mergeClassNames('text-meta', !isHintWhole && 'max-w-2/3 shrink-0 truncate @max-md:max-w-full')}>{hint}</span>
        )}
      </span>
      {attachedCount > 0 && <span className="shrink-0 text-meta">{t('chat.queuedMessage.attachments', { count: attachedCount })}</span>}
      <span className="ms-auto flex shrink-0">
        {onTakeBack && <StripButton onClick={once(onTakeBack)}>{t('chat.outbox.takeBack')}</StripButton>}
        {!onTakeBack && !message.scheduledTask && (
          <>
            <StripButton disabled={isSending} onClick={once(actions.onEdit)}>
              <Icon name="pencil" className="size-3.5" />
              <span className="@max-md:sr-only">{t('chat.queuedMessage.edit')}</span>
            </StripButton>
            <StripButton disabled={isSending || isHeld} onClick={once(actions.onSend)}>
              <Icon name="send-plane" className="size-3.5" />
              <span className="@max-md:sr-only">{t('chat.queuedMessage.send')}</span>
            </StripButton>
          </>
        )}
        {!onTakeBack && (
          <StripCloseButton label={t('chat.queuedMessage.removeAria')} disabled={isSending} onClick={once(actions.onRemove)} />
        )}
      </span>
    </StripRow>
  )
}
