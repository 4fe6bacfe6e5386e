import { useI18n } from '../../i18n/i18n-provider'
import type { SessionRecord } from '../../runtime/opencode/records'
import { ProjectIcon } from '../../sessions/project-icon'
import { sessionActivityTime } from '../../sessions/session-records'
import { SessionTurnDuration } from '../../sessions/session-turn-duration'
import { isSessionSuggestedDone } from '../../sessions/session-work'
import { formatRelativeTimeCompact } from '../../sessions/time-labels'
import { useSessionDisplayModeStore } from '../../shell/session-display-mode-store'
import { useLastTurnDuration } from '../../sync/turn-activity-store'
import { Icon } from '../../ui/icon'
import { ProviderLogo } from '../../ui/provider-logo'
import { useMinuteClock } from '../../ui/use-ticker'
import { isTwoLineContext, type SessionRow } from '../model/sidebar-row'
import { branchOfRow, useProjectOfRow, useWorkTracking } from './row-facts'
import { Mark, RequestBadges, type SessionStatus } from './session-status'

type RowProps = { row: SessionRow; status: SessionStatus }

/** What stands at the end of the title's line. */
export function RowMarks({ row, status, id }: RowProps & { id: string }) {
  const { t } = useI18n()
  const { session } = row.node
  const isMixed = row.renderContext === 'mixed-compact' || row.renderContext === 'timeline-mixed'
  // There the header above says it.
  const isAmongPinned = useSessionDisplayModeStore((display) => isMixed && display.showPinnedSection)
  const isBusy = status.mark === 'moving' || status.mark === 'renaming'
  const looksDone = useWorkTracking(row) && !status.isWorking && isSessionSuggestedDone(session)
  return (
    <span id={id} className="mv-row-marks flex shrink-0 items-center gap-1 text-micro text-faint-foreground tabular-nums">
      {!isTwoLineContext(row.renderContext) && <RequestBadges status={status} />}
      {row.pinned && !isBusy && !isAmongPinned && <Mark icon="pushpin" label={t('sessions.sidebar.session.status.pinned')} />}
      {looksDone && <Mark icon="check" label={t('sessions.sidebar.session.work.doneSuggested')} className="text-success" />}
      <RowTime session={session} status={status} />
    </span>
  )
}

/** So long after a turn its length says more than its age. */
const freshTurn = 5 * 60_000

function RowTime({ session, status: { mark, isWorking } }: { session: SessionRecord; status: SessionStatus }) {
  // The time is worded in the language of the moment.
  useI18n()
  const now = useMinuteClock()
  const time = sessionActivityTime(session)
  const isTimed = useLastTurnDuration(session.id) !== undefined
  const showsDuration = isWorking || (mark === 'unread' && isTimed && now - (session.time.idle ?? time) < freshTurn)
  if (showsDuration) return <SessionTurnDuration sessionId={session.id} running={isWorking} />
  return <bdi>{formatRelativeTimeCompact(time || now, now)}</bdi>
}

/** Where the session works, and with whose model. */
export function SecondLine({ row, status }: RowProps) {
  const { project, projectLabel } = useProjectOfRow(row)
  const branch = branchOfRow(row)
  const providerId = row.node.session.model?.providerID
  return (
    <span className="flex h-4 items-center gap-1 text-micro text-faint-foreground">
      {project && row.renderContext === 'timeline-mixed' && (
        <ProjectIcon project={project} label={projectLabel} className="me-0.5 size-3.5" />
      )}
      {branch && <Icon name="git-branch" className="size-3" />}
      <bdi className="truncate">{branch ?? projectLabel}</bdi>
      <span className="grow" />
      <RequestBadges status={status} />
      {providerId && <ProviderLogo providerId={providerId} alt="" className="size-3 opacity-45" />}
    </span>
  )
}
