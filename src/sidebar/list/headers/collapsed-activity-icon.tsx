import { useI18n } from '../../../i18n/i18n-provider'
import { SessionActivityIndicator } from '../../../sessions/lists/session-activity-indicator'
import { useUIStore } from '../../../shell/ui-store'
import { mergeClassNames } from '../../../ui/class-names'
import { Icon } from '../../../ui/icons/icon'
import { Tooltip, TooltipContent, TooltipTrigger } from '../../../ui/popups/tooltip'
import type { SessionNode } from '../../model/session-node'
import { useCollapsedActivityState, type CollapsedActivityState } from '../../use-collapsed-activity-state'

const requestMarks = {
  permission: { icon: 'shield', color: 'text-destructive', labelKey: 'sessions.sidebar.session.status.permissionRequired' },
  form: { icon: 'question', color: 'text-info', labelKey: 'sessions.sidebar.session.status.questionPending' },
} as const

export function CollapsedActivityIcon({ state, className }: { state: CollapsedActivityState; className?: string }) {
  const { t } = useI18n()
  if (state === 'active' || state === 'failed' || state === 'unread') {
    return <SessionActivityIndicator state={state === 'active' ? 'running' : state} className={className} tooltip />
  }
  const { icon, color, labelKey } = requestMarks[state]
  return (
    <Tooltip>
      <TooltipTrigger asChild>
        <span role="img" aria-label={t(labelKey)} className={mergeClassNames('inline-flex shrink-0', color, className)}>
          <Icon name={icon} className="size-3.5" />
        </span>
      </TooltipTrigger>
      <TooltipContent>{t(labelKey)}</TooltipContent>
    </Tooltip>
  )
}

/** For the header of something that is collapsed. */
export function HiddenActivity({ nodes }: { nodes: readonly SessionNode[] }) {
  const includeUnreadSubtasks = useUIStore((state) => state.notifyOnSubtasks)
  const state = useCollapsedActivityState({ nodes, includeUnreadSubtasks })
  return state && <CollapsedActivityIcon state={state} />
}
