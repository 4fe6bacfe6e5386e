import { memo, useMemo } from 'react'
import { countStreamMetric } from '../../../lib/stream-metrics'
import { usePartsByMessageIds } from '../../../sync/message-hooks'
import { SpecialMessageRow } from '../../messages/special/special-message-row'
import { projectLiveEntry } from '../turns/project-turns'
import type { MessageListEntry } from '../turns/turn-types'
import { RowAtRestContext, useHasRested } from './row-at-rest'
import type { RowContext } from './row-context'
import { TurnRow } from './turn-row'

type EntryRowProps = {
  entry: MessageListEntry
  context: RowContext
  isExpanded: boolean
  /** False for all rows but the last. */
  sessionIsWorking: boolean
  /** Only for the row that holds the answer being written: it alone hears of every piece of text. */
  activeStreamingMessageId: string | null
}

export const EntryRow = memo(function EntryRow({ entry: held, context, activeStreamingMessageId, ...turnProps }: EntryRowProps) {
  countStreamMetric('ui.message_list_entry.render')
  if (!activeStreamingMessageId && !turnProps.sessionIsWorking) countStreamMetric('ui.message_list_entry.render.settled')
  const { directory, showTurnChangedFiles } = context
  const liveIds = useMemo(() => (activeStreamingMessageId ? [activeStreamingMessageId] : []), [activeStreamingMessageId])
  const livePartsByMessageId = usePartsByMessageIds(liveIds, directory)
  const entry = useMemo(
    () => projectLiveEntry(held, { livePartsByMessageId, showTurnChangedFiles }),
    [held, livePartsByMessageId, showTurnChangedFiles],
  )
  // The buttons below the last turn are always in sight.
  const hasRested = useHasRested(context.scroller, entry.kind !== 'turn' || entry.isLastTurn)
  return (
    // A box of its own, so that no margin inside it escapes the measuring.
    <div data-row-key={entry.key} className="flow-root">
      {entry.kind === 'turn' ? (
        <RowAtRestContext value={hasRested}>
          <TurnRow entry={entry} context={context} activeStreamingMessageId={activeStreamingMessageId} {...turnProps} />
        </RowAtRestContext>
      ) : (
        <div id={`message-${entry.message.info.id}`} data-message-id={entry.message.info.id}>
          <SpecialMessageRow message={entry.message.info} />
        </div>
      )}
    </div>
  )
})
