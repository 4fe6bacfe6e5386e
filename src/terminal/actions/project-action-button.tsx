import { useI18n } from '../../i18n/i18n-provider'
import { useUIStore } from '../../shell/ui-store'
import { Button } from '../../ui/button'
import { IconButton } from '../../ui/icon-button'
import { Icon } from '../../ui/icons/icon'
import { useTerminalStore } from '../sessions/terminal-store'
import { type ActionPlace, useActionPlace } from './action-place'
import { useLastActions } from './last-action'
import { runAction, stopAction } from './run-action'
import { RunStateIcon } from './run-state-icon'
import { isActionLive, type ProjectAction, useActionRun, useProjectActions } from './use-project-actions'

/** Starts or stops an action with one click: what runs, else what ran last, else the first. Absent where there are none. */
export function ProjectActionButton() {
  const place = useActionPlace()
  const { actions } = useProjectActions(place)
  const liveId = useTerminalStore(({ folders }) => {
    return folders[place?.directory ?? '']?.tabs.find(({ actionId, status }) => actionId !== null && isActionLive(status))?.actionId
  })
  const lastId = useLastActions(({ ids }) => ids[place?.project.id ?? ''])
  if (!place || !actions || actions === 'failed') return null
  const action = actions.find(({ id }) => id === (liveId ?? lastId)) ?? actions[0]
  return action && <ActionButton place={place} action={action} hasOthers={actions.length > 1} />
}

function ActionButton({ place, action, hasOthers }: { place: ActionPlace; action: ProjectAction; hasOthers: boolean }) {
  const { t } = useI18n()
  const { id, name, command } = action
  const run = useActionRun(place.directory, id)
  const isLive = isActionLive(run?.status)
  return (
    <div className="flex shrink-0 items-center @max-sm:hidden">
      <Button
        variant="ghost"
        size="sm"
        className="max-w-40 px-2"
        title={`${name}: ${command}`}
        aria-label={t(isLive ? 'projectActions.dialog.stopAria' : 'projectActions.dialog.runAria', { name })}
        disabled={run?.status === 'stopping'}
        onClick={() => void (isLive ? stopAction(place, id, t) : runAction(place, action, t))}
      >
        <Icon name={isLive ? 'stop' : 'play'} />
        <span className="truncate @max-lg:hidden">{name}</span>
        <RunStateIcon run={run} />
      </Button>
      {hasOthers && (
        <IconButton
          icon="arrow-down-s"
          label={t('projectActions.button.all')}
          className="w-5"
          tooltipSide="bottom"
          onClick={() => useUIStore.getState().setProjectActionsDialogOpen(true)}
        />
      )}
    </div>
  )
}
