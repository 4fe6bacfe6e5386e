import { useCallback, useState } from 'react'
import { useI18n } from '../../i18n/i18n-provider'
import type { MessageRecord, SessionRecord } from '../../runtime/opencode/records'
import { clearSessionRevert } from '../../sessions/sending/revert-and-fork'
import type { ChildStoreState } from '../../sync/directories/child-store'
import { isSameContent } from '../../sync/same-content'
import { useSessionMessagesSelector, useSessionRecordSelector } from '../../sync/sync-hooks'
import { Spinner } from '../../ui/spinner'
import { toast } from '../../ui/toast'
import { listRevertedItems } from './reverted-items'
import { StripButton, StripList, type StripProps, StripRow, useStripAction } from './strip-parts'

const selectRevertPoint = (session: SessionRecord | undefined) => session?.revert?.messageID

export function RevertedMessagesStrip(props: StripProps) {
  const revertMessageID = useSessionRecordSelector(props.sessionId, props.directory, selectRevertPoint)
  return revertMessageID ? <RevertedMessages key={revertMessageID} revertMessageID={revertMessageID} {...props} /> : null
}

function RevertedMessages({ sessionId, directory, revertMessageID }: StripProps & { revertMessageID: string }) {
  const { t } = useI18n()
  const select = useCallback((messages: readonly MessageRecord[], state: ChildStoreState | undefined) => {
    return listRevertedItems(messages, state?.part ?? {}, revertMessageID)
  }, [revertMessageID])
  const items = useSessionMessagesSelector(sessionId, directory, select, isSameContent, true)
  const [isOpen, setOpen] = useState(false)
  const [isBusy, run] = useStripAction((error) => {
    console.error('[revert] failed to restore reverted messages:', error)
    toast.error(t('chat.revertPopover.toast.restoreFailed'))
  })
  if (items.length === 0) return null

  const texts = items.map(({ id, text }) => <bdi key={id} className="grow truncate">{text || t('chat.revertPopover.noTextContent')}</bdi>)
  const restore = (
    <StripButton disabled={isBusy} onClick={() => run(() => clearSessionRevert(sessionId))}>
      {isBusy && <Spinner className="size-3" />}
      {t(items.length === 1 ? 'chat.revertPopover.restore' : 'chat.revertPopover.restoreAll')}
    </StripButton>
  )
  const title = t('chat.revertPopover.staged', { count: items.length })
  return (
    <div role="group" aria-label={t('chat.revertPopover.title')}>
      {items.length === 1 ? <StripRow icon="arrow-go-back">{texts}{restore}</StripRow> : (
        <StripList icon="arrow-go-back" title={title} isOpen={isOpen} onToggle={() => setOpen(!isOpen)} action={restore}>
          {texts.map((text) => <StripRow key={text.key} className="min-h-7 ps-9">{text}</StripRow>)}
        </StripList>
      )}
    </div>
  )
}
