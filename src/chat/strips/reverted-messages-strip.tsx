/*
 * Shows which prompts and subagent runs a revert has set aside, with a button that restores them.
 * The outer component follows the session's revert and, when its first message changes or the
 * revert ends, withdraws what was restored for the former one. The inner component derives the
 * items and the outcome for files from the messages, and draws a single row or a foldable list.
 * The map of shown markers lives outside both, so it outlasts an unmount and a change made
 * meanwhile is still noticed at the next mount.
 */
import { useCallback, useEffect, useState } from 'react'
import { useI18n } from '../../i18n/i18n-provider'
import { byCount } from '../../i18n/plural-forms'
import { pathBaseName } from '../../lib/paths'
import type { MessageRecord, SessionRecord } from '../../runtime/opencode/records'
import { withdrawRestored } from '../../sessions/sending/revert-and-fork'
import type { ChildStoreState } from '../../sync/directories/child-store'
import { isSameContent } from '../../sync/same-content'
import { useSessionMessagesSelector, useSessionRecordSelector } from '../../sync/sync-hooks'
import { Spinner } from '../../ui/spinner'
import { toast } from '../../ui/toast'
import { isTakingBack } from '../sending/take-backs'
import { restoreRevertedMessages } from '../sending/undo-redo'
import { listRevertedItems, readFileOutcome } from './reverted-items'
import { StripButton, StripList, useStripAction } from '../../kit/panels/strip-parts'
import { StripRow } from '../../kit/panels/strip-row'
import type { StripProps } from '../../shell/chat/session-strips'

type Revert = NonNullable<SessionRecord['revert']>

/** Undefined: the session is not known yet. */
const selectRevert = (session: SessionRecord | undefined) => session && (session.revert ?? null)

/** By session, where the revert began that this window showed last. */
const shownMarkers = new Map<string, string>()

export function RevertedMessagesStrip(props: StripProps) {
  const { sessionId } = props
  const revert = useSessionRecordSelector(sessionId, props.directory, selectRevert, isSameContent)
  // Keeps three cases apart: undefined while the session is unknown, null when it has no revert,
  // otherwise the id of the first reverted message.
  const marker = revert && revert.messageID
  useEffect(() => {
    // An unknown session says nothing about its revert, so the remembered marker has to stay as it
    // is.
    if (marker === undefined) return
    const former = shownMarkers.get(sessionId)
    // The map is updated before the return below, so a change made by this window isn't taken for
    // a foreign one at the next run. With 'a' remembered and 'b' arriving, 'b' is stored and the
    // prompt of 'a' withdrawn; with null arriving, the entry goes and 'a' is withdrawn as well.
    if (marker) shownMarkers.set(sessionId, marker)
    else shownMarkers.delete(sessionId)
    // What this window does itself also sees to the composer.
    if (!former || former === marker || isTakingBack(sessionId)) return
    withdrawRestored(sessionId, former).catch((error: unknown) => console.warn('[revert] a restored prompt may still wait:', error))
  }, [sessionId, marker])
  // The key remounts the strip for a revert that begins elsewhere, so the list is folded again and
  // no busy state carries over.
  return revert ? <RevertedMessages key={revert.messageID} revert={revert} {...props} /> : null
}

function RevertedMessages({ sessionId, directory, revert }: StripProps & { revert: Revert }) {
  const { t } = useI18n()
  // Kept stable while the revert is the same object, as the result depends on nothing else from
  // this component.
  const select = useCallback(
    (messages: readonly MessageRecord[], state: ChildStoreState | undefined) => {
      return { items: listRevertedItems(messages, state?.part ?? {}, revert.messageID), outcome: readFileOutcome(messages, revert) }
    },
    [revert],
  )
  const { items, outcome } = useSessionMessagesSelector(sessionId, directory, select, isSameContent, true)
  const [isOpen, setOpen] = useState(false)
  const [isBusy, run] = useStripAction((error) => {
    console.error('[revert] failed to restore reverted messages:', error)
    toast.error(t('chat.revertPopover.toast.restoreFailed'))
  })
  // Also the case while the first reverted message is not loaded. It must stay below the hooks,
  // which have to run in every render.
  if (items.length === 0) return null

  const texts = items.map(({ id, text }) => (
    <bdi key={id} className="grow truncate">
      {text || t('chat.revertPopover.noTextContent')}
    </bdi>
  ))
  const restore = (
    <StripButton disabled={isBusy} onClick={() => run(() => restoreRevertedMessages(sessionId))}>
      {isBusy && <Spinner className="size-3" />}
      {t(byCount(items.length, 'chat.revertPopover.restore', 'chat.revertPopover.restoreAll'))}
    </StripButton>
  )
  // The suffix completes the translation key below: several items with several files give
  // 'severalAndFiles', and without files the key ends at 'one' or 'several'.
  const files = outcome.count === 0 ? '' : byCount(outcome.count, 'AndFile', 'AndFiles')
  const title = t(`chat.revertPopover.staged.${byCount(items.length, 'one', 'several')}${files}`, {
    count: items.length,
    files: outcome.count,
  })
  return (
    <div role="group" aria-label={t('chat.revertPopover.title')}>
      {items.length === 1 ? (
        <StripRow icon="arrow-go-back">
          <bdi className="line-clamp-2 py-1">{title}</bdi>
          <span className="flex min-w-0 flex-1 text-faint-foreground">{texts}</span>
          {restore}
        </StripRow>
      ) : (
        <StripList icon="arrow-go-back" title={title} isOpen={isOpen} onToggle={() => setOpen(!isOpen)} action={restore}>
          {texts.map((text) => (
            <StripRow key={text.key} className="min-h-7 ps-9">
              {text}
            </StripRow>
          ))}
        </StripList>
      )}
      {outcome.elsewhere && (
        <StripRow className="min-h-7 pb-1 ps-9">
          <span className="truncate" title={outcome.elsewhere}>
            {t('chat.revertPopover.elsewhere', { folder: pathBaseName(outcome.elsewhere) })}
          </span>
        </StripRow>
      )}
    </div>
  )
}
