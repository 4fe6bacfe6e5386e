/*
 * Draws the current actions of a project as rows whose controls depend on whether a run is live.
 * Without a live run a click starts the action; with one it opens that run, and buttons to stop it
 * and to open its served address come in. The place found with the actions is handed to each row,
 * since looking up, starting, stopping and showing a run all need it.
 */
import { useI18n } from '../../i18n/i18n-provider'
import { useUIStore } from '../../shell/ui-store'
import { isActionLive } from '../../terminal/actions/action-folders'
import { actionIcon } from '../../terminal/actions/action-icons'
import { type ActionPlace, folderOfRuns } from '../../terminal/actions/action-place'
import { runAction, stopAction } from '../../terminal/actions/run-action'
import { openServedPage } from '../../terminal/actions/open-served-page'
import { RunStateIcon } from '../../terminal/actions/run-state-icon'
import { openRun } from '../../terminal/actions/show-run'
import { useCurrentActions } from '../../terminal/actions/use-current-actions'
import { type ProjectAction, useActionRun } from '../../terminal/actions/use-project-actions'
import { IconButton } from '../../ui/icon-button'
import type { IconName } from '../../ui/icons/icon'
import { WorkStatusRow } from '../../kit/panels/panel-parts'

/** The project's commands that run, or the one that is started next, and the way to the others and to new ones. */
export function ProjectActionRows() {
  const known = useCurrentActions()
  if (!known) return null
  const { place, current } = known
  // Only the last row carries the button for the dialog with all actions, so it appears once: with
  // three actions at index 2, with a single one at index 0.
  return current.map((action, index) => {
    return <ActionRow key={action.id} place={place} action={action} leadsToOthers={index === current.length - 1} />
  })
}

/** A click on the name never ends anything: it starts the command, or shows what it prints. */
function ActionRow({ place, action, leadsToOthers }: { place: ActionPlace; action: ProjectAction; leadsToOthers: boolean }) {
  const { t } = useI18n()
  const { name } = action
  const run = useActionRun(place, action)
  // A run that has ended remains in `run` but not in `liveRun`. That lets the row offer a new
  // start and still show how the last run went.
  const liveRun = isActionLive(run?.status) ? run : undefined
  // The state icon changes sides: in front in place of the action's icon while the run is live,
  // among the values otherwise. The address button is drawn only for a live run with an address,
  // which is why its handler can take the address as given.
  return (
    <WorkStatusRow
      icon={actionIcon(action)}
      leading={
        liveRun && (
          <span className="grid size-3.5 place-items-center">
            <RunStateIcon run={liveRun} />
          </span>
        )
      }
      label={name}
      onClick={() => (liveRun ? openRun(folderOfRuns(place, action), liveRun.id) : void runAction(place, action, t))}
      actionLabel={t(liveRun ? 'chat.workStatus.action.showTerminal' : 'projectActions.dialog.runAria', { name })}
      value={
        <>
          {!liveRun && <RunStateIcon run={run} />}
          {liveRun?.address && (
            <RowButton
              icon="global"
              label={t('projectActions.serves', { address: liveRun.address })}
              onClick={() => openServedPage(liveRun.address!, folderOfRuns(place, action))}
            />
          )}
          {liveRun && (
            <RowButton
              icon="stop"
              label={t('projectActions.dialog.stopAria', { name })}
              onClick={() => void stopAction(place, action, t)}
            />
          )}
          {leadsToOthers && (
            <RowButton
              icon="arrow-down-s"
              label={t('projectActions.button.all')}
              onClick={() => useUIStore.getState().setProjectActionsDialogOpen(true)}
            />
          )}
        </>
      }
    />
  )
}

/**
 * Shared by the small buttons at the end of a row. The last one is pulled outwards by a negative
 * margin, whichever it is, and a coarse pointer gets a larger target.
 */
function RowButton(props: { icon: IconName; label: string; onClick: () => void }) {
  return <IconButton {...props} tooltipSide="left" className="relative size-6 last:-me-1 pointer-coarse:size-touch" />
}
