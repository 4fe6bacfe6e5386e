import type { ProjectSetup } from '../../contract/project-setup'
import { translateNow } from '../../i18n/translate-now'
import type { SetupWrite } from '../../sessions/projects/project-setup'

// Single commands of a project's setup. The server keeps them in two lists, one of them in the repository. Every change names the
// command as it was shown and is made on the lists as they are by then.

export type SetupScope = SetupWrite['scope']

export type SetupCommand = {
  scope: SetupScope
  /** The place of the command in the list of its scope. */
  index: number
  command: string
  /** As things stand it doesn't run in a new worktree. */
  isSkipped: boolean
}

/** In the order in which they run. */
export function listSetupCommands({ shared, personal, trust }: ProjectSetup): SetupCommand[] {
  const skipsShared = personal.setupWorktreeMode === 'replace' || !trust.trusted
  return [
    ...shared.setupWorktree.map((command, index) => ({ scope: 'shared' as const, index, command, isSkipped: skipsShared })),
    ...personal.setupWorktree.map((command, index) => ({ scope: 'personal' as const, index, command, isSkipped: false })),
  ]
}

const write = (scope: SetupScope, setupWorktree: string[]): SetupWrite => ({ scope, lists: { setupWorktree } })

function place({ setupWorktree: list }: { setupWorktree: string[] }, { index, command }: SetupCommand): number {
  const found = list[index] === command ? index : list.indexOf(command)
  if (found < 0) throw new Error(translateNow('settings.projects.setup.changedMeanwhile'))
  return found
}

export const addSetupCommand = (command: string) => (setup: ProjectSetup) => {
  return [write('personal', [...setup.personal.setupWorktree, command])]
}

export const editSetupCommand = (entry: SetupCommand, command: string) => (setup: ProjectSetup) => {
  const list = setup[entry.scope]
  return [write(entry.scope, list.setupWorktree.with(place(list, entry), command))]
}

export const removeSetupCommand = (entry: SetupCommand) => (setup: ProjectSetup) => {
  const list = setup[entry.scope]
  return [write(entry.scope, list.setupWorktree.toSpliced(place(list, entry), 1))]
}

/** To the other list. It is added before it is removed: a failure between them must not lose it. */
export const moveSetupCommand = (entry: SetupCommand) => (setup: ProjectSetup) => {
  const other = entry.scope === 'shared' ? 'personal' : 'shared'
  const removal = removeSetupCommand(entry)(setup)
  return [write(other, [...setup[other].setupWorktree, entry.command]), ...removal]
}
