/*
 * Draws one prompt of a timeline as a grid row: its time, then a highlighted search excerpt or a
 * preview, and on demand two buttons that revert to that message or fork from it. The parent owns
 * the selection and hears of pointer movement through onSelect and of clicks through onJump. The
 * row's own state is just which action is running: it drives the spinner, locks both buttons and
 * keeps them drawn until the action settles, even if the selection moves on.
 */
import { memo, useState, type MouseEvent } from 'react'
import { useI18n } from '../../../i18n/i18n-provider'
import { useUIStore } from '../../../shell/ui-store'
import { IconButton } from '../../../ui/icon-button'
import { highlightSearchMatch } from '../../../ui/text/search-highlight'
import { revertToMessageAndReport } from '../../messages/actions/branch-actions'
import { formatTimeOfDay } from '../../../i18n/message-time'
import { forkFromMessage } from '../../sending/fork'
import { excerptAround, type PromptItem } from './prompt-previews'

type TimelineRowProps = {
  id: string
  sessionId: string
  entry: PromptItem
  query: string
  isSelected: boolean
  hasActions: boolean
  onSelect(turnId: string): void
  onJump(turnId: string): void
  onDone(): void
}

/**
 * Read once when the module loads, so a pointer attached later doesn't count until a reload.
 */
const canHover = matchMedia('(hover: hover)').matches

export const TimelineRow = memo(function TimelineRow(props: TimelineRowProps) {
  const { id, sessionId, entry, query, isSelected, hasActions, onSelect, onJump, onDone } = props
  const { t } = useI18n()
  const timeFormat = useUIStore((state) => state.timeFormatPreference)
  const [running, setRunning] = useState<'revert' | 'fork' | null>(null)
  const { turnId, createdAt, text, preview } = entry
  // The click must not reach the row, whose own handler would jump to the message. onDone is
  // called only when the action answers with a truthy value, whereas the buttons are freed after a
  // failure too.
  const run = (kind: 'revert' | 'fork') => (event: MouseEvent) => {
    event.stopPropagation()
    setRunning(kind)
    const action = kind === 'fork' ? forkFromMessage : revertToMessageAndReport
    void action(sessionId, turnId)
      .then((isDone) => isDone && onDone())
      .finally(() => setRunning(null))
  }
  const button = (kind: 'revert' | 'fork') => (
    <IconButton
      icon={running === kind ? 'loader-4' : kind === 'fork' ? 'git-branch' : 'arrow-go-back'}
      iconClassName={running === kind ? 'animate-spin' : undefined}
      label={t(`chat.timeline.actions.${kind}FromHere`)}
      tooltip={kind === 'revert' ? t('chat.messageBody.actions.revertHint') : undefined}
      disabled={running !== null}
      onClick={run(kind)}
    />
  )
  // Without hover no pointer movement selects a row first, so its buttons can't wait for the
  // selection.
  const isTouch = useUIStore((state) => state.isMobile) || !canHover
  return (
    <div
      id={id}
      role="row"
      aria-selected={isSelected}
      data-timeline-message-id={turnId}
      className="flex h-8 cursor-default items-center gap-3 rounded-md ps-2 pe-0.5 aria-selected:bg-selection pointer-coarse:h-touch"
      onMouseMove={() => onSelect(turnId)}
      onClick={() => onJump(turnId)}
    >
      <span role="gridcell" className="min-w-14 shrink-0 text-meta text-muted-foreground tabular-nums">
        {formatTimeOfDay(createdAt, timeFormat)}
      </span>
      <span role="gridcell" className="min-w-0 grow truncate">
        <bdi>{query ? highlightSearchMatch(excerptAround(text, query), query) : preview || t('chat.timeline.noTextContent')}</bdi>
      </span>
      {hasActions && (isSelected || isTouch || running) && (
        <span role="gridcell" className="mv-touch-buttons flex shrink-0">
          {button('revert')}
          {button('fork')}
        </span>
      )}
    </div>
  )
})
