import { createContext, useContext, type ReactNode } from 'react'
import { formatList } from '../../i18n/format-list'
import { useI18n } from '../../i18n/i18n-provider'
import type { SessionRecord } from '../../runtime/opencode/records'
import { ProjectIcon } from '../../sessions/projects/project-icon'
import { listLinkedWork, workIcons } from '../../sessions/metadata/linked-work'
import { readMultiRunMembership } from '../../sessions/attempts/membership'
import { readMorvalenMetadata } from '../../sync/morvalen-metadata'
import { sessionActivityTime } from '../../sync/session-records'
import { SessionTurnDuration } from '../../sessions/lists/session-turn-duration'
import { formatRelativeTimeCompact } from '../../sessions/lists/time-labels'
import { useSessionSpace } from '../../sessions/spaces/session-spaces'
import { Icon } from '../../ui/icons/icon'
import { ProviderLogo } from '../../ui/icons/provider-logo'
import { BranchIcon } from '../../kit/rows/branch-icon'
import { useWantedBranchPull } from '../../shell/branch-pulls'
import { lateView } from '../../ui/late-view'
import { useMinuteClock } from '../../ui/use-ticker'
import { isCompactContext, type SessionRow } from '../model/sidebar-row'
import { branchOfRow, directoryOfRow, projectLabelOfRow, worktreeNameOfRow } from './row-facts'
import type { RowState, SessionStatus } from './row-state'
import { Mark, RequestLabel, StatusGlyph } from './session-status'

const LinkedWorkMark = lateView(() => import('./linked-work-lines').then((module) => module.LinkedWorkMark))
const SessionGoalMark = lateView(() => import('./session-goal-mark').then((module) => module.SessionGoalMark))

type RowProps = { row: SessionRow; state: RowState }

const ClockContext = createContext(0)

/** One clock for the ages of all rows in it. */
export function RowClock({ children }: { children: ReactNode }) {
  return <ClockContext value={useMinuteClock()}>{children}</ClockContext>
}

/** What stands at the end of the title's line. `hasMark`: also the session's state, which has no room before the title. */
export function RowMarks({ row, state, id, hasMark }: RowProps & { id: string; hasMark: boolean }) {
  const { t } = useI18n()
  const now = useContext(ClockContext)
  // Two lines have more room for it, and projects show their sessions plainly.
  const isCompact = isCompactContext(row.renderContext)
  const works = isCompact ? listLinkedWork(row.node.session, state.pull) : []
  const providerId = isCompact && row.node.session.model?.providerID
  return (
    <span id={id} className="mv-row-marks ms-auto flex shrink-0 items-center gap-1 text-micro text-faint-foreground tabular-nums">
      {hasMark && <StatusGlyph mark={state.mark} />}
      {readMorvalenMetadata(row.node.session).goal && <SessionGoalMark session={row.node.session} />}
      {works[0] && <Mark icon={workIcons[works[0].kind]} label={formatList(works.map(({ label }) => label))} />}
      {state.showsPin && <Mark icon="pushpin" label={t('sessions.sidebar.session.status.pinned')} />}
      {state.runsAction && <Mark icon="pulse" label={t('sessions.sidebar.projectAction.active')} className="text-info" />}
      {state.looksDone && <Mark icon="check" label={t('sessions.sidebar.session.work.doneSuggested')} className="text-success" />}
      {state.mark === 'failed' && <span className="mv-row-call text-error">{t('sessions.sidebar.session.status.failed')}</span>}
      {state.mark === 'unread' && row.node.session.outcome === 'interrupted' && <span>{t('sessions.sidebar.session.status.stopped')}</span>}
      {/* How long ago something happened says little while nothing happens without the user. */}
      {state.mark === 'asking' ? <RequestLabel status={state} /> : drawSessionTime(row.node.session, state, now)}
      {providerId && <ProviderLogo providerId={providerId} asBackground className="size-3 opacity-45" />}
    </span>
  )
}

/** How long ago something last happened in what the row stands for. */
export function RowAge({ time }: { time: number }) {
  const now = useContext(ClockContext)
  return (
    <bdi className="mv-row-marks shrink-0 text-micro font-normal text-faint-foreground tabular-nums">
      {formatRelativeTimeCompact(time || now, now)}
    </bdi>
  )
}

/** For this long after a turn its length says more than its age. */
const freshTurn = 5 * 60_000

/** How long the session works, or has worked just now; else how old it is. */
export function drawSessionTime(session: SessionRecord, { mark, isWorking, isTimed }: SessionStatus, now: number): ReactNode {
  const time = sessionActivityTime(session)
  const showsDuration = isWorking || (mark === 'unread' && isTimed && now - (session.time.idle ?? time) < freshTurn)
  if (showsDuration) return <SessionTurnDuration sessionId={session.id} running={isWorking} />
  return <bdi>{formatRelativeTimeCompact(time || now, now)}</bdi>
}

/** Where the session works, and with whose model. */
export function SecondLine({ row, state }: RowProps) {
  const { project } = state
  const projectLabel = projectLabelOfRow(row, project)
  const branch = branchOfRow(row)
  const space = useSessionSpace(directoryOfRow(row))
  useWantedBranchPull(directoryOfRow(row), branch)
  const providerId = row.node.session.model?.providerID
  const works = listLinkedWork(row.node.session, state.pull)
  const isOfRun = readMultiRunMembership(row.node.session) !== null
  // The project's name is for folders without a branch: it doesn't show for a moment only to give way to one.
  const place = space?.name ?? branch ?? worktreeNameOfRow(row) ?? (state.awaitsGit ? '' : projectLabel)
  return (
    <span className="flex h-4 items-center gap-1 text-micro text-faint-foreground">
      {project && row.renderContext === 'timeline-mixed' && (
        <ProjectIcon project={project} label={projectLabel} className="me-0.5 size-3.5" />
      )}
      {space && <Icon name="box-3" className="size-3" />}
      {branch && !space && <BranchIcon pull={state.pull} className="size-3" />}
      {isOfRun ? (
        // The branches of one run begin alike: they are cut at their start.
        <span dir="rtl" className="truncate">
          <bdi dir="ltr">{place}</bdi>
        </span>
      ) : (
        <bdi className="truncate">{place}</bdi>
      )}
      <span className="grow" />
      {works.length > 0 && <LinkedWorkMark works={works} canOpen={state.isSelected === undefined} />}
      {providerId && <ProviderLogo providerId={providerId} asBackground className="size-3 opacity-45" />}
    </span>
  )
}
