import type { ProjectSetup, SharedConfig } from '../../contract/project-setup'
import { translateNow } from '../../i18n/translate-now'
import type { SetupWrite } from '../../sessions/projects/project-setup'
import type { SetupScope } from './setup-entries'

// Single actions of a project's setup. As with commands, every change is made on the lists as they are by then; what this window
// doesn't know of an action stays.

export type ProjectAction = SharedConfig['projectActions'][number]

/** `isHidden`: a shared one that the user doesn't want to see. */
export type ActionEntry = { scope: SetupScope; action: ProjectAction; isHidden: boolean }

/** One of the user's own takes the place of the shared one with its id. */
export function listActions({ shared, personal }: ProjectSetup): ActionEntry[] {
  const isReplaced = ({ id }: ProjectAction) => personal.projectActions.some((own) => own.id === id)
  return [
    ...shared.projectActions
      .filter((action) => !isReplaced(action))
      .map((action) => {
        return { scope: 'shared' as const, action, isHidden: personal.hiddenSharedActionIds.includes(action.id) }
      }),
    ...personal.projectActions.map((action) => ({ scope: 'personal' as const, action, isHidden: false })),
  ]
}

const write = (scope: SetupScope, projectActions: ProjectAction[]): SetupWrite => ({ scope, lists: { projectActions } })

function place(setup: ProjectSetup, { scope, action }: ActionEntry): number {
  const found = setup[scope].projectActions.findIndex(({ id }) => id === action.id)
  if (found < 0) throw new Error(translateNow('settings.projects.setup.changedMeanwhile'))
  return found
}

const newActionId = () => `action_${Date.now()}_${Math.random().toString(36).slice(2)}`

export const addAction =
  (name: string, command: string) =>
  ({ personal }: ProjectSetup) => {
    return [write('personal', [...personal.projectActions, { id: newActionId(), name, command }])]
  }

export const editAction = (entry: ActionEntry, change: Partial<ProjectAction>) => (setup: ProjectSetup) => {
  const list = setup[entry.scope].projectActions
  const at = place(setup, entry)
  return [write(entry.scope, list.with(at, { ...list[at]!, ...change }))]
}

export const actionPlatforms = ['darwin', 'linux', 'win32'] as const
type Platform = (typeof actionPlatforms)[number]

/** An action that names none is for all. */
export function platformsOf({ platforms }: ProjectAction): readonly Platform[] {
  return platforms?.length ? platforms : actionPlatforms
}

/** On one system more, or less. What would be left without any is offered on all again. */
export const offerAction = (entry: ActionEntry, platform: Platform, isOffered: boolean) => (setup: ProjectSetup) => {
  const present = platformsOf(setup[entry.scope].projectActions[place(setup, entry)]!)
  const next = actionPlatforms.filter((other) => (other === platform ? isOffered : present.includes(other)))
  const isForAll = next.length === 0 || next.length === actionPlatforms.length
  return editAction(entry, { platforms: isForAll ? undefined : next })(setup)
}

export const removeAction = (entry: ActionEntry) => (setup: ProjectSetup) => {
  return [write(entry.scope, setup[entry.scope].projectActions.toSpliced(place(setup, entry), 1))]
}

/**
 * To the other list, where it shows even if it was hidden before. It is added before it is removed: a failure between them must not
 * lose it.
 */
export const moveAction = (entry: ActionEntry) => (setup: ProjectSetup) => {
  const other = entry.scope === 'shared' ? 'personal' : 'shared'
  const moved = setup[entry.scope].projectActions[place(setup, entry)]!
  const present = setup[other].projectActions
  const at = present.findIndex(({ id }) => id === moved.id)
  // What the user shares replaces the one it was made of. Their own is never replaced.
  const action = at < 0 || other === 'shared' ? moved : { ...moved, id: newActionId() }
  const added = at < 0 || other === 'personal' ? [...present, action] : present.with(at, action)
  return [write(other, added), ...removeAction(entry)(setup), ...hideAction(entry, false)(setup)]
}

export const hideAction =
  ({ action }: ActionEntry, isHidden: boolean) =>
  ({ personal }: ProjectSetup): SetupWrite[] => {
    const others = personal.hiddenSharedActionIds.filter((id) => id !== action.id)
    return [{ scope: 'personal', lists: { hiddenSharedActionIds: isHidden ? [...others, action.id] : others } }]
  }
