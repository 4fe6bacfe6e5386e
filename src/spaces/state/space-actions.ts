import { z } from 'zod'
import type { SpaceEntry } from '../../contract/spaces'
import { translateNow } from '../../i18n/translate-now'
import { callServer } from '../../runtime/call-server'
import { captureRuntime } from '../../runtime/runtime-guard'
import { refreshSessionsForDirectories, reloadSessions } from '../../sessions/lists/load-sessions'
import { projectSetupCommandsFor, readProjectSetup, type SetupProject } from '../../sessions/projects/project-setup'
import { useProjectsStore } from '../../sessions/projects/projects-store'
import { confirmQuestion } from '../../ui/dialogs/confirm-question'
import { toast } from '../../ui/toast'
import { askToRemoveSpace, removeSpace } from './remove-space'
import { noteSpaceAction, refreshSpaces, type SpaceAction, useSpacesStore } from './spaces-store'

/** Asks first where something would be lost. One action at a time; what fails stands at the space. Never rejects. */
export async function runSpaceAction(spaceId: string, action: SpaceAction): Promise<void> {
  const { journey, actions } = useSpacesStore.getState()
  const entry = journey?.get(spaceId)
  const isBusy = () => useSpacesStore.getState().actions.get(spaceId)?.failure === null
  if (!entry || actions.get(spaceId)?.failure === null || !(await isAgreed(entry, action)) || isBusy()) return
  const runtime = captureRuntime()
  noteSpaceAction(spaceId, { action, failure: null })
  const failure = await perform(entry, action).then(() => null, (error: Error) => error.message)
  if (!runtime.isCurrent()) return
  await refreshSpaces()
  noteSpaceAction(spaceId, failure === null ? null : { action, failure })
  if (action === 'remove') reloadSessions()
  else if (action !== 'setup' && action !== 'stop') void refreshSessionsForDirectories([entry.directory])
}

async function perform(entry: SpaceEntry, action: SpaceAction): Promise<void> {
  const address = `/api/spaces/${entry.id}`
  const failure = translateNow('common.failure.noAnswer')
  if (action === 'remove') await removeSpace(entry)
  else if (action === 'setup') {
    const project = useProjectsStore.getState().projects.find(({ path }) => path === entry.projectDirectory)
    if (!project) throw new Error(translateNow('spaces.setup.noProject'))
    const commands = await projectSetupCommandsFor(project, 'space')
    if (commands.length > 0) await callServer(`${address}/setup`, z.null(), { method: 'POST', body: { commands }, failure })
    else toast.warning(translateNow((await wereSkipped(project)) ? 'spaces.setup.skipped' : 'spaces.setup.noCommands'))
  } else {
    await callServer(`${address}/${action.replace('_', '-')}`, z.null(), { method: 'POST', failure })
  }
}

/** Whether the repository has commands that the user has just refused. */
async function wereSkipped(project: SetupProject): Promise<boolean> {
  const { shared, personal } = await readProjectSetup(project)
  return personal.setupWorktreeMode === 'append' && shared.setupWorktree.length > 0
}

async function isAgreed(entry: SpaceEntry, action: SpaceAction): Promise<boolean> {
  if (entry.state === 'preparing') return true
  if (action === 'remove') return askToRemoveSpace(entry)
  if (action === 'start' || action === 'setup') return true
  const label = action === 'stop' ? 'spaces.actions.stop' : 'spaces.actions.restart'
  return confirmQuestion.ask({
    title: translateNow('spaces.stop.title', { name: entry.name }), message: translateNow('spaces.stop.body'), action: translateNow(label),
  })
}
