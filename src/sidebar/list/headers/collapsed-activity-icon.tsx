/*
 * Shows on a collapsed header what goes on among the sessions below it. `HiddenActivity` reduces
 * the nodes to one state, and `CollapsedActivityIcon` draws that as the usual activity indicator
 * or as a question mark for a request that waits.
 */
import { useI18n } from '../../../i18n/i18n-provider'
import { SessionActivityIndicator } from '../../../sessions/lists/session-activity-indicator'
import { useUIStore } from '../../../shell/ui-store'
import { mergeClassNames } from '../../../ui/class-names'
import { Icon } from '../../../ui/icons/icon'
import { Tooltip, TooltipContent, TooltipTrigger } from '../../../ui/popups/tooltip'
import type { SessionNode } from '../../model/session-node'
import { useCollapsedActivityState, type CollapsedActivityState } from '../../use-collapsed-activity-state'

const requestLabels = {
  permission: 'sessions.sidebar.session.status.permissionRequired',
  form: 'sessions.sidebar.session.status.questionPending',
} as const

export function CollapsedActivityIcon({ state, className }: { state: CollapsedActivityState; className?: string }) {
  const { t } = useI18n()
  // What remains after this branch has to be a key of `requestLabels`. A new state that is handled
  // in neither place fails to compile at the lookup.
  if (state === 'active' || state === 'failed' || state === 'unread') {
    return <SessionActivityIndicator state={state === 'active' ? 'running' : state} className={className} tooltip />
  }
  const label = t(requestLabels[state])
  return (
    <Tooltip>
      <TooltipTrigger asChild>
        <span role="img" aria-label={label} className={mergeClassNames('inline-flex shrink-0 text-warning', className)}>
          <Icon name="question" className="size-3.5" />
        </span>
      </TooltipTrigger>
      <TooltipContent>{label}</TooltipContent>
    </Tooltip>
  )
}

/** For the header of something that is collapsed. */
export function HiddenActivity({ nodes }: { nodes: readonly SessionNode[] }) {
  // Unread subtasks count only if the user wants to be notified of them.
  const includeUnreadSubtasks = useUIStore((state) => state.notifyOnSubtasks)
  const state = useCollapsedActivityState({ nodes, includeUnreadSubtasks })
  // Without a state nothing is drawn.
  return state && <CollapsedActivityIcon state={state} />
}
