/*
 * Draws the card beside a session's row, with its title, folder, branch, last activity, pull
 * request, linked work and recap. RowFactsCard holds the tooltip and picks its side, RowFacts
 * fills it. Title, project, pull and working state arrive ready in `state`; the rest is worked out
 * here from the row and its session.
 */
import { useI18n } from '../../i18n/i18n-provider'
import { listLinkedWork } from '../../sessions/metadata/linked-work'
import { getSessionAssistSuggestion } from '../../sessions/metadata/session-assist'
import { sessionActivityTime } from '../../sync/session-records'
import { formatRelativeTimeShort } from '../../sessions/lists/time-labels'
import { useUIStore } from '../../shell/ui-store'
import { describePull } from '../../kit/rows/branch-icon'
import { lookOfPull } from '../../shell/branch-pulls'
import { Icon } from '../../ui/icons/icon'
import { Tooltip, TooltipContent, TooltipTrigger } from '../../ui/popups/tooltip'
import type { SessionRow } from '../model/sidebar-row'
import { LinkedWorkLines } from './linked-work-lines'
import { branchOfRow, projectLabelOfRow } from './row-facts'
import type { RowState } from './row-state'

export type RowFactsProps = { row: SessionRow; state: RowState }

/**
 * The tooltip is held open, so the card shows for as long as it is mounted. Its trigger is an
 * empty span stretched over the nearest positioned ancestor, which anchors the card, and
 * `pointer-events-none` lets clicks through to what lies below.
 */
export function RowFactsCard(props: RowFactsProps) {
  const { direction } = useI18n()
  return (
    <Tooltip open>
      <TooltipTrigger render={<span className="pointer-events-none absolute inset-0" />} />
      <TooltipContent
        side={direction === 'rtl' ? 'left' : 'right'}
        align="start"
        sideOffset={8}
        className="flex flex-col gap-1 px-2.5 py-2"
      >
        <RowFacts {...props} />
      </TooltipContent>
    </Tooltip>
  )
}

function RowFacts({ row, state: { title, isWorking, project, pull } }: RowFactsProps) {
  const { t } = useI18n()
  const { session } = row.node
  const projectLabel = projectLabelOfRow(row, project)
  // The store hook has to stand first: behind `!isWorking` it would be skipped on some renders,
  // and React needs the same hooks each time.
  const recap = useUIStore((state) => state.sessionRecapEnabled) && !isWorking && getSessionAssistSuggestion(session)?.recap
  const works = listLinkedWork(session, pull)
  // An entry without text is left out below, so a session with no branch shows two lines at most.
  // The icon names are also the React keys and must stay distinct.
  const lines = [
    ['folder', projectLabel],
    ['git-branch', branchOfRow(row)],
    ['time', formatRelativeTimeShort(sessionActivityTime(session))],
  ] as const
  return (
    <>
      <p className="line-clamp-4 text-ui font-medium wrap-anywhere">
        <bdi>{title}</bdi>
      </p>
      {lines.map(
        ([icon, text]) =>
          text && (
            <p key={icon} className="flex items-center gap-1.5 text-muted-foreground">
              <Icon name={icon} className="size-3.5" />
              <bdi className="truncate">{text}</bdi>
            </p>
          ),
      )}
      {pull && (
        <p className="flex items-center gap-1.5 text-muted-foreground">
          <Icon name={lookOfPull(pull).icon} className={`size-3.5 ${lookOfPull(pull).color}`} />
          <span className="line-clamp-2">
            {describePull(pull, t)} · <bdi>{pull.title}</bdi>
          </span>
        </p>
      )}
      {works.length > 0 && <LinkedWorkLines works={works} />}
      {recap && (
        <p className="mt-1 line-clamp-4 border-t pt-1.5">
          <bdi>{recap}</bdi>
        </p>
      )}
    </>
  )
}
