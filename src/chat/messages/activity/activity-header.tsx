/*
 * Draws the one-line button that folds and unfolds a turn's work. With a summary it tells what was
 * done: changed files, line counts, phrases for commands and research, and failures. Without one,
 * while the turn runs, it shows the title and how many rows are left out. The expanded state
 * belongs to the parent, which changes it in `onToggle`.
 */
import { memo } from 'react'
import { useI18n } from '../../../i18n/i18n-provider'
import { byCount } from '../../../i18n/plural-forms'
import type { Translate } from '../../../i18n/translate'
import { Icon } from '../../../ui/icons/icon'
import { DiffCountsText } from '../../../kit/diffs/diff-counts'
import { MessageColumnWrapper } from '../message-column'
import { traceHeaderClasses } from '../parts/collapsible-trace'
import type { TurnActivitySummary } from './activity-summary'

type ActivityHeaderProps = {
  /** Null while the turn runs. */
  summary: TurnActivitySummary | null
  /**
   * Rows left out above the visible ones; shown only while `summary` is null and the number is
   * above zero.
   */
  hiddenRows: number
  expanded: boolean
  /** The turn has begun its work just now: what it has said so far glides down to make room. */
  isNew: boolean
  /**
   * The id of the element that this button folds, for `aria-controls`.
   */
  controls: string
  onToggle(): void
}

/** A turn's work in one line. */
export const ActivityHeader = memo(function ActivityHeader(props: ActivityHeaderProps) {
  const { summary, hiddenRows, expanded, isNew, controls, onToggle } = props
  const { t } = useI18n()
  // Joined once for two uses: the visible text, which narrow containers hide, and the button's
  // `title`, where it can still be read. An empty string turns the title off.
  const phrases = summary ? listPhrases(summary, t).join(' · ') : ''
  // A null summary falls back to zeros, so every part that needs a number above zero drops out
  // without a check of its own. `hasCompleteDiff` gets no default and stays undefined, which hides
  // the line counts as well.
  const { files = 0, additions = 0, deletions = 0, failed = 0, steps = 0, hasCompleteDiff } = summary ?? {}
  // The step count is a last resort, for a turn with no phrases, no files and no failures: three
  // thoughts alone give a count of 3, but one command replaces it with its phrase. Line counts
  // need `hasCompleteDiff`, since a partial sum would look like the full one.
  return (
    <MessageColumnWrapper className="@container">
      <button
        type="button"
        aria-expanded={expanded}
        aria-controls={controls}
        title={phrases || undefined}
        className={`${traceHeaderClasses} whitespace-nowrap text-muted-foreground ${isNew ? 'mv-row-enter' : ''}`}
        onClick={onToggle}
      >
        <Icon name="stack" className="size-3.5" />
        <span className="flex items-center gap-0.5 font-medium text-foreground">
          {t('chat.liveActivity.title')}
          <Icon name={expanded ? 'arrow-down-s' : 'arrow-right-s'} className="size-3.5 text-muted-foreground" />
        </span>
        {files > 0 && (
          <span className="min-w-0 truncate">{t(`chat.liveActivity.changedFile${byCount(files, '', 's')}`, { count: files })}</span>
        )}
        {files > 0 && hasCompleteDiff && <DiffCountsText added={additions} removed={deletions} />}
        {phrases && <span className="-ms-1 truncate @max-[560px]:hidden">{files > 0 ? `· ${phrases}` : phrases}</span>}
        {failed > 0 && <span>{t('chat.liveActivity.failed', { count: failed })}</span>}
        {!phrases && files + failed === 0 && steps > 0 && (
          <span>{t(`chat.liveActivity.step${byCount(steps, '', 's')}`, { count: steps })}</span>
        )}
        {!summary && hiddenRows > 0 && <bdi className="tabular-nums">{t('chat.liveActivity.moreRows', { count: hiddenRows })}</bdi>}
      </button>
    </MessageColumnWrapper>
  )
})

/**
 * Leaves out files and failures, which the header shows separately so that they stay visible in a
 * narrow container.
 */
function listPhrases({ explored, commands, researched, subagents }: TurnActivitySummary, t: Translate): string[] {
  // Each entry is either a phrase or `false`, and the filter drops the latter. That is why the
  // numbers are compared with zero: a bare 0 would pass `!== false` and end up in the line.
  return [
    explored && t('chat.liveActivity.explored'),
    commands > 0 && t(`chat.liveActivity.ranCommand${byCount(commands, '', 's')}`, { count: commands }),
    researched && t('chat.liveActivity.researched'),
    subagents > 0 && t(`chat.liveActivity.usedSubagent${byCount(subagents, '', 's')}`, { count: subagents }),
  ].filter((phrase) => phrase !== false)
}
