/*
 * Lists the actions of the chat's project in a dialog with a search, and starts or stops the one
 * that is chosen. Whether it is open is kept in the UI store, so that it can be opened from
 * elsewhere, as the action button does. The list has a state of its own for loading, failure and
 * no actions, and below it a row leads to the settings. Choosing any row closes the dialog first;
 * a run then goes on without it.
 */
import { defaultFilter } from 'cmdk'
import { type ReactNode, useState } from 'react'
import { useI18n } from '../../i18n/i18n-provider'
import { useUIStore } from '../../shell/ui-store'
import { Dialog, DialogContent, DialogDescription, DialogTitle } from '../../ui/dialogs/dialog'
import { Icon } from '../../ui/icons/icon'
import { LoadFailure } from '../../ui/load-failure'
import { Command, CommandEmpty, CommandGroup, CommandInput, CommandItem, CommandList, CommandSeparator } from '../../ui/popups/command'
import { Placeholder } from '../../ui/placeholder'
import { isActionLive } from './action-folders'
import { actionIcon } from './action-icons'
import { type ActionPlace, useActionPlace } from './action-place'
import { useLastActions } from './last-action'
import { openActionSettings } from './open-action-settings'
import { RunStateIcon } from './run-state-icon'
import { runAction, stopAction } from './run-action'
import { type ProjectAction, useActionRun, useProjectActions } from './use-project-actions'

/**
 * Can't be mistaken for an action's row: the values of those have a blank between source and id.
 */
const configureValue = '__configure__'

/** Starts and stops the commands of the chat's project. */
export function ProjectActionsDialog() {
  const { t } = useI18n()
  const isOpen = useUIStore((state) => state.isProjectActionsDialogOpen)
  const setOpen = useUIStore((state) => state.setProjectActionsDialogOpen)
  const place = useActionPlace()
  // `inert` keeps clicks and keys from content that may still be visible while it closes, so that
  // a row isn't chosen twice.
  return (
    <Dialog open={isOpen} onOpenChange={(open) => setOpen(open)}>
      <DialogContent
        showCloseButton={false}
        inert={!isOpen}
        layerClassName="items-start p-3 pt-[12vh]"
        className="max-h-full max-w-120 gap-0 overflow-hidden p-0"
      >
        <DialogTitle className="sr-only">{t('projectActions.dialog.title')}</DialogTitle>
        <DialogDescription className="sr-only">{t('projectActions.dialog.description')}</DialogDescription>
        {place ? <Actions place={place} onClose={() => setOpen(false)} /> : <Hint>{t('projectActions.dialog.noProject')}</Hint>}
      </DialogContent>
    </Dialog>
  )
}

/**
 * Rendered only with a place, which its hooks need. `actions` is null while the list loads,
 * "failed" when that went wrong, and otherwise the list, which may be empty.
 */
function Actions({ place, onClose }: { place: ActionPlace; onClose: () => void }) {
  const { t } = useI18n()
  const { actions, reload } = useProjectActions(place)
  const lastId = useLastActions(({ ids }) => ids[place.project.id])
  // Null until the list reports a highlighted row. Until then the action that was used last is
  // highlighted.
  const [chosen, setChosen] = useState<string | null>(null)
  const [search, setSearch] = useState('')
  if (actions === 'failed') {
    return <LoadFailure title={t('projectActions.dialog.failed')} onTryAgain={reload} className="h-auto" />
  }
  // Enter does once more what was done last, unless something else is looked for.
  const last = search === '' ? actions?.find(({ id }) => id === lastId) : undefined
  // The filter gets a row's value, the search and the row's keywords, and compares the search with
  // the keywords alone. With the value included, typing "shared" would find every shared action
  // whatever its name, since their values begin with that word.
  return (
    <Command
      label={t('projectActions.dialog.title')}
      loop
      className="h-auto min-h-0"
      value={chosen ?? (last && valueOf(last))}
      onValueChange={setChosen}
      filter={(_id, text, names = []) => defaultFilter(names.join(' '), text)}
    >
      <CommandInput autoFocus value={search} onValueChange={setSearch} placeholder={t('projectActions.dialog.placeholder')} />
      <CommandList label={t('projectActions.dialog.title')}>
        {actions === null && <Placeholder isBusy className="h-auto" />}
        {actions?.length === 0 && <Hint>{t('projectActions.dialog.none')}</Hint>}
        {actions && actions.length > 0 && (
          <>
            <CommandEmpty>{t('projectActions.dialog.empty')}</CommandEmpty>
            <CommandGroup>
              {actions.map((action) => (
                <ActionItem key={valueOf(action)} place={place} action={action} onClose={onClose} />
              ))}
            </CommandGroup>
            <CommandSeparator />
          </>
        )}
        {actions && (
          <CommandGroup>
            <CommandItem
              value={configureValue}
              keywords={[t('projectActions.dialog.configure')]}
              onSelect={() => {
                // Closed before the jump, so that the dialog doesn't stay open over the settings.
                onClose()
                openActionSettings(place.project.id)
              }}
            >
              <Icon name="settings-3" className="text-muted-foreground" />
              {t('projectActions.dialog.configure')}
            </CommandItem>
          </CommandGroup>
        )}
      </CommandList>
    </Command>
  )
}

/**
 * The source belongs to it so that the same id from two sources still gives two rows: "shared web"
 * is another row than "web" from elsewhere.
 */
const valueOf = ({ source, id }: ProjectAction) => `${source} ${id}`

/**
 * One component for each row, since each follows its own run with a hook and hooks can't be called
 * in a loop over the actions.
 */
function ActionItem({ place, action, onClose }: { place: ActionPlace; action: ProjectAction; onClose: () => void }) {
  const { t } = useI18n()
  const { name, command, source } = action
  const run = useActionRun(place, action)
  const isLive = isActionLive(run?.status)
  // What the row says is what happens, also when the run has ended since.
  const choose = () => {
    // The dialog doesn't wait for the run. The promise can be dropped because both calls report a
    // failure in a toast themselves.
    onClose()
    void (isLive ? stopAction(place, action, t) : runAction(place, action, t))
  }
  // The name is the only keyword, so the command is shown but not searched. While its run is
  // stopping the row can't be chosen.
  return (
    <CommandItem
      value={valueOf(action)}
      keywords={[name]}
      disabled={run?.status === 'stopping'}
      aria-label={t(isLive ? 'projectActions.dialog.stopAria' : 'projectActions.dialog.runAria', { name })}
      onSelect={choose}
    >
      <Icon name={isLive ? 'stop' : actionIcon(action)} className="text-muted-foreground" />
      <bdi className="shrink-0">{name}</bdi>
      <bdi dir="ltr" className="min-w-0 grow truncate font-mono text-meta text-muted-foreground">
        {command}
      </bdi>
      {source === 'shared' && <span className="shrink-0 text-meta text-muted-foreground">{t('projectActions.dialog.shared')}</span>}
      <RunStateIcon run={run} />
    </CommandItem>
  )
}

/**
 * Takes the place of the whole list without a project. With an empty list the row for the settings
 * still follows it.
 */
function Hint({ children }: { children: ReactNode }) {
  return <div className="flex flex-col items-center gap-3 px-4 py-6 text-center text-muted-foreground">{children}</div>
}
