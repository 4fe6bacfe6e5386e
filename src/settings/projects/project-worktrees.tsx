/*
 * Shows the commands for new worktrees, two switches about them and a button to the worktrees
 * page. The setup comes from `useProjectSetup`, and commands and switches alike are written
 * through its `change`. Text that couldn't be saved stays in its `CommandField`, while a switch
 * returns to the stored state. A folder known not to be a git repository gets only a note.
 */
import { useEffect, useId, useState, type ReactNode } from 'react'
import type { ProjectSetup } from '../../contract/project-setup'
import { checkIsGitRepository } from '../../git/api/repository-api'
import { useI18n } from '../../i18n/i18n-provider'
import type { ProjectRecord } from '../../sessions/projects/project-records'
import { useUIStore } from '../../shell/ui-store'
import { leaveForms } from '../../shell/unsaved-forms'
import { Button } from '../../ui/button'
import { Icon } from '../../ui/icons/icon'
import { ToggleSwitch } from '../../ui/toggle-switch'
import { RetryRow } from '../../kit/settings/retry-row'
import { SettingsCard, SettingsCardRow } from '../../kit/settings/settings-card'
import { CommandField } from './command-field'
import { projectCards, worktreeSwitches } from './project-tabs'
import {
  addSetupCommand,
  editSetupCommand,
  listSetupCommands,
  moveSetupCommand,
  removeSetupCommand,
  type SetupCommand,
} from './setup-entries'
import { SetupEntryRow } from './setup-entry-row'
import { SharedTrustRow } from './shared-trust-row'
import { useProjectSetup, type ProjectSetupState } from './use-project-setup'

/** What runs in each new worktree of the project. */
export function ProjectWorktrees({ project, onLeave }: { project: ProjectRecord; onLeave: () => void }) {
  const { t } = useI18n()
  const state = useProjectSetup(project)
  const { setup, hasFailed, reload, change } = state
  const isRepository = useIsRepository(project.path)
  const card = { title: t('settings.projects.worktrees.title'), settingsItem: projectCards.worktrees.id }
  // Asked before the setup, so such a folder shows the note even while the setup is loading or has
  // failed to load.
  if (!isRepository)
    return (
      <SettingsCard {...card}>
        <Note>{t('settings.projects.worktrees.gitOnly')}</Note>
      </SettingsCard>
    )
  // Nothing is shown while the setup is loading; the card with the retry row appears only after a
  // failure.
  if (!setup)
    return (
      hasFailed && (
        <SettingsCard {...card}>
          <RetryRow problem={t('settings.projects.setup.loadFailed')} onRetry={reload} />
        </SettingsCard>
      )
    )
  // Handed to `leaveForms` by the button, because `onLeave` closes the settings along with any
  // form that is still being filled in.
  const openWorktrees = () => {
    onLeave()
    useUIStore.getState().setWorktreesPageProjectId(project.id)
  }
  // Replacing is disabled while there are no shared commands. Both switches write to the personal
  // scope and leave the shared setup alone.
  return (
    <>
      <SettingsCard {...card} description={t('settings.projects.worktrees.description')}>
        <SharedTrustRow project={project} setup={setup} onChanged={reload} />
        <Commands setup={setup} change={change} />
      </SettingsCard>
      <SettingsCard title={t('settings.projects.worktrees.options')}>
        <SwitchRow
          item={worktreeSwitches.replace}
          disabled={setup.shared.setupWorktree.length === 0}
          isOn={setup.personal.setupWorktreeMode === 'replace'}
          onChange={(isOn) => change(() => [{ scope: 'personal', lists: { setupWorktreeMode: isOn ? 'replace' : 'append' } }])}
        />
        <SwitchRow
          item={worktreeSwitches.wait}
          isOn={setup.setupWorktreeWait}
          onChange={(isOn) => change(() => [{ scope: 'personal', lists: { setupWorktreeWait: isOn } }])}
        />
      </SettingsCard>
      <SettingsCard>
        <SettingsCardRow label={t('settings.projects.worktrees.manageTitle')}>
          <Button variant="outline" size="sm" onClick={() => void leaveForms(openWorktrees)}>
            {t('sessions.sidebar.project.actions.manageWorktrees')}
          </Button>
        </SettingsCardRow>
      </SettingsCard>
    </>
  )
}

/** Where git can't tell, it is taken for one. */
function useIsRepository(path: string): boolean {
  // Starts as true, so the commands needn't wait for the check. A failed check changes nothing.
  const [isRepository, setRepository] = useState(true)
  useEffect(() => {
    // Belongs to one run of the effect. When the path changes from A to B, the cleanup turns A's
    // flag off, and a late answer about A can't overwrite the one about B.
    let isCurrent = true
    void checkIsGitRepository(path).then(
      (is) => isCurrent && setRepository(is),
      () => {},
    )
    return () => {
      isCurrent = false
    }
  }, [path])
  return isRepository
}

function Note({ children }: { children: ReactNode }) {
  return <p className="px-3.5 py-2.5 text-ui text-muted-foreground">{children}</p>
}

type SwitchRowProps = {
  item: (typeof worktreeSwitches)[keyof typeof worktreeSwitches]
  isOn: boolean
  disabled?: boolean
  onChange: (isOn: boolean) => Promise<boolean>
}

/**
 * The switch moves at once and doesn't wait for the save.
 */
function SwitchRow({ item, isOn, disabled = false, onChange }: SwitchRowProps) {
  const { t } = useI18n()
  const labelId = useId()
  // The user's choice while it is being saved. Null the rest of the time, when `isOn` counts.
  const [chosen, setChosen] = useState<boolean | null>(null)
  const choose = async (next: boolean) => {
    setChosen(next)
    await onChange(next)
    // Cleared whatever the answer was. If the stored value is false and turning it on fails,
    // `chosen ?? isOn` goes from true back to false.
    setChosen(null)
  }
  return (
    <SettingsCardRow label={t(item.titleKey)} labelId={labelId} settingsItem={item.id} isMuted={disabled}>
      <ToggleSwitch aria-labelledby={labelId} checked={chosen ?? isOn} disabled={disabled} onCheckedChange={(next) => void choose(next)} />
    </SettingsCardRow>
  )
}

type CommandsProps = Pick<ProjectSetupState, 'change'> & { setup: ProjectSetup }

function Commands({ setup, change }: CommandsProps) {
  const { t } = useI18n()
  const [isAdding, setAdding] = useState(false)
  // Shared and personal commands stand in one list, and positions count from 1 through both.
  const commands = listSetupCommands(setup)
  const add = async (text: string) => {
    // Empty text counts as done without a save, so Escape or leaving the empty field just closes
    // it. If the save fails, the field stays open with its text.
    const isDone = text === '' || (await change(addSetupCommand(text)))
    if (isDone) setAdding(false)
    return isDone
  }
  return (
    <>
      {commands.length === 0 && !isAdding && <Note>{t('settings.projects.worktrees.none')}</Note>}
      {commands.map((entry, index) => {
        // What is being typed belongs to the command, wherever it stands by then.
        const before = commands.slice(0, index).filter(({ scope, command }) => scope === entry.scope && command === entry.command)
        // The key counts equal commands of the same scope further up. Two shared `npm install` get
        // `shared 0 npm install` and `shared 1 npm install`. With the index as key, removing a
        // command would hand its draft to the next one.
        return (
          <CommandRow
            key={`${entry.scope} ${before.length} ${entry.command}`}
            entry={entry}
            position={index + 1}
            setup={setup}
            change={change}
          />
        )
      })}
      {isAdding ? (
        <div className="flex px-1.5 py-2">
          <CommandField
            value=""
            aria-label={t('settings.projects.worktrees.add')}
            placeholder="npm install"
            autoFocus
            canBeEmpty
            onCommit={add}
          />
        </div>
      ) : (
        <div className="px-2 py-1.5">
          <Button variant="ghost" size="sm" className="px-1.5" onClick={() => setAdding(true)}>
            <Icon name="add" />
            {t('settings.projects.worktrees.add')}
          </Button>
        </div>
      )}
    </>
  )
}

/**
 * `position` is only for the labels; edits, moves and removals go by `entry`. A skipped command
 * can still be edited and is marked by a note and a paler text. Saving a new text changes the
 * row's key, so the row is then mounted anew.
 */
function CommandRow({ entry, position, setup, change }: CommandsProps & { entry: SetupCommand; position: number }) {
  const { t } = useI18n()
  return (
    <SetupEntryRow
      scope={entry.scope}
      summary={entry.command}
      note={entry.isSkipped && t('settings.projects.worktrees.skipped')}
      menuLabel={t('settings.projects.worktrees.commandMenuAria', { position })}
      canShare={setup.shared.status !== 'invalid'}
      onMove={() => change(moveSetupCommand(entry))}
      onRemove={() => change(removeSetupCommand(entry))}
    >
      <CommandField
        value={entry.command}
        aria-label={t('settings.projects.worktrees.commandAria', { position })}
        className={entry.isSkipped ? 'text-muted-foreground' : undefined}
        onCommit={(text) => change(editSetupCommand(entry, text))}
      />
    </SetupEntryRow>
  )
}
