/*
 * Shows the project's current action as a button that starts it, or stops it while its run is
 * live. The run is looked up by place and action; label, icon and click all follow from it, so
 * they agree with each other. Outside phones a second, narrow button opens the dialog with all
 * actions through the UI store.
 */
import { useI18n } from '../../i18n/i18n-provider'
import { useUIStore } from '../../shell/ui-store'
import { Button } from '../../ui/button'
import { findFirstHalf } from '../../ui/double-click'
import { IconButton } from '../../ui/icon-button'
import { Icon } from '../../ui/icons/icon'
import { isActionLive } from './action-folders'
import { actionIcon } from './action-icons'
import type { ActionPlace } from './action-place'
import { runAction, stopAction } from './run-action'
import { RunStateIcon } from './run-state-icon'
import { useCurrentActions } from './use-current-actions'
import { type ProjectAction, useActionRun } from './use-project-actions'

/** Starts or stops an action with one click. Absent where there are none. */
export function ProjectActionButton() {
  const known = useCurrentActions()
  if (!known) return null
  return <ActionButton place={known.place} action={known.current[0]} />
}

/**
 * A component of its own because its hooks need a known place and action, and hooks may not follow
 * the early return above.
 */
function ActionButton({ place, action }: { place: ActionPlace; action: ProjectAction }) {
  const { t } = useI18n()
  const { name, command } = action
  const isPhone = useUIStore((state) => state.isMobile)
  const run = useActionRun(place, action)
  const isLive = isActionLive(run?.status)
  // Disabled while a run is stopping, so that no second stop is sent. A click for which
  // `findFirstHalf` finds something does nothing; otherwise a double click could start the action
  // and stop it at once.
  return (
    <div className="flex shrink-0 items-center">
      <Button
        variant="ghost"
        size="sm"
        className="max-w-40 px-2 pointer-coarse:h-9 pointer-coarse:min-w-9"
        title={t('common.labelled', { label: name, value: command })}
        aria-label={t(isLive ? 'projectActions.dialog.stopAria' : 'projectActions.dialog.runAria', { name })}
        disabled={run?.status === 'stopping'}
        onClick={(event) => !findFirstHalf(event) && void (isLive ? stopAction(place, action, t) : runAction(place, action, t))}
      >
        <Icon name={isLive ? 'stop' : actionIcon(action)} />
        <bdi className="truncate @max-lg:hidden">{name}</bdi>
        <RunStateIcon run={run} />
      </Button>
      {/* On phones the others stand in the panel of the session's status. */}
      {!isPhone && (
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
