/*
 * Draws a compaction as a foldable summary, or as a bare title when it ended without one. The
 * message's status picks the title and the icon, and both forms share that look. An error message
 * goes below either form, so a partial summary and the reason it stopped can be seen together.
 */
import { useI18n } from '../../../i18n/i18n-provider'
import type { CompactionMessage } from '../../../runtime/opencode/records'
import { useUIStore } from '../../../shell/ui-store'
import { useThrottledText } from '../../tools/use-throttled-text'
import { CollapsibleTrace, longTrace, TraceTitle } from '../parts/collapsible-trace'
import { streamedTextInterval } from '../use-throttled-message'

/** Where the conversation was summed up to make room. */
export function CompactionRow({ message: { id, status, summary, error } }: { message: CompactionMessage }) {
  const { t } = useI18n()
  const isStreaming = status === 'running'
  // Trimmed first, so a summary of blank space counts as none in the choice below.
  const text = useThrottledText({ text: summary.trim(), isStreaming, throttleMs: streamedTextInterval, identityKey: id })
  const expandWhileStreaming = useUIStore((state) => state.expandThinkingWhileStreaming)
  // Only what both forms need. The labels for opening and closing are kept apart, as a bare title
  // has nothing to open.
  const look = {
    title: t(`chat.compaction.${status}`),
    ...(status === 'failed' ? ({ icon: 'error-warning', iconClassName: 'text-error' } as const) : ({ icon: 'scissors' } as const)),
  }
  const labels = { expandLabel: t('chat.compaction.showSummary'), collapseLabel: t('chat.compaction.hideSummary') }
  // Adds the answer-like Markdown and the taller scroll area of a long text.
  const presentation = { ...look, ...labels, ...longTrace }
  // A running compaction gets the foldable form even before its first word, so the row doesn't
  // change its form when text arrives.
  return (
    <>
      {isStreaming || text ? (
        <CollapsibleTrace blockId={id} {...{ text, presentation, isStreaming, expandWhileStreaming }} />
      ) : (
        <TraceTitle {...look} />
      )}
      {error?.message && (
        <p className="ps-5.5 text-ui wrap-anywhere text-error">
          <bdi>{error.message}</bdi>
        </p>
      )}
    </>
  )
}
