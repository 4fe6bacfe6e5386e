import { z } from 'zod'
import type { SpaceEntry, SpaceRemovalRequest } from '../../contract/spaces'
import { translateNow } from '../../i18n/translate-now'
import { callServer } from '../../runtime/call-server'
import { captureRuntime } from '../../runtime/runtime-guard'
import { explainFailure } from '../../sessions/describe-failure'
import { refreshSessionsForDirectories, reloadSessions } from '../../sessions/lists/load-sessions'
import { projectSetupCommandsFor, readProjectSetup, type SetupProject } from '../../sessions/projects/project-setup'
import { useProjectsStore } from '../../sessions/projects/projects-store'
import { isChangedMeanwhile } from '../../ui/dialogs/ask-before-loss'
import { confirmQuestion } from '../../ui/dialogs/confirm-question'
import { toast } from '../../ui/toast'
import { untilTypingPauses } from '../../ui/typing'
import { askToRemoveSpace, describeCommands, removeSpace } from './remove-space'
import { isAsWanted, noteSpaceAction, refreshSpaces, type SpaceAction, useSpacesStore } from './spaces-store'

const isBusy = (spaceId: string) => useSpacesStore.getState().actions.get(spaceId)?.failure === null

/** Without a row of the space in sight, nobody would learn of it. */
function noteFailure({ id, name }: SpaceEntry, action: SpaceAction, error: Error): void {
  const failure = explainFailure(error)
  noteSpaceAction(id, { action, failure })
  if (document.querySelector(`[data-space-row="${id}"]`)) return
  toast.error(translateNow('spaces.actionFailed', { name, action: translateNow(`spaces.actions.${action}`) }), {
    id: `space-action-${id}`,
    description: failure,
    action: { label: translateNow('common.tryAgain'), onClick: () => void runSpaceAction(id, action) },
  })
}

/** The spaces about which there is a question, or will be once it is known what runs there. */
const asked = new Set<string>()

/** Asks first where something would be lost. One action at a time; what fails stands at the space. Never rejects. */
export async function runSpaceAction(spaceId: string, action: SpaceAction): Promise<void> {
  const entry = useSpacesStore.getState().journey?.get(spaceId)
  if (!entry || isBusy(spaceId)) return
  if (action !== 'remove') {
    if (asked.has(spaceId)) return
    asked.add(spaceId)
    const mayGoOn = await isAgreed(entry, action).finally(() => asked.delete(spaceId))
    if (mayGoOn) await carryOut(entry, action)
    return
  }
  // What is still being made has nothing to lose. It may be ready by now, though this window doesn't know yet.
  if (entry.state === 'preparing' && (await isCalledOff(entry))) return
  const runtime = captureRuntime()
  await askToRemoveSpace(spaceId, (state) => carryOut(entry, action, { state })).catch((error: Error) => {
    if (runtime.isCurrent()) noteFailure(entry, action, error)
  })
}

const isCalledOff = (entry: SpaceEntry) =>
  carryOut(entry, 'remove', { state: null }).then(
    () => true,
    () => false,
  )

/** Rejects only when the user has to be asked anew. */
async function carryOut(entry: SpaceEntry, action: SpaceAction, removal: SpaceRemovalRequest = {}): Promise<void> {
  if (isBusy(entry.id)) return
  const runtime = captureRuntime()
  noteSpaceAction(entry.id, { action, failure: null })
  const error = await perform(entry, action, removal).then(
    () => null,
    (error: Error) => error,
  )
  if (!runtime.isCurrent()) return
  await refreshSpaces()
  const isOutdated = isChangedMeanwhile(error)
  // Only the answer may have been lost.
  const isDone = isAsWanted(useSpacesStore.getState().journey?.get(entry.id), action)
  if (error === null || isOutdated || isDone) noteSpaceAction(entry.id, null)
  else noteFailure(entry, action, error)
  if (isOutdated) throw error
  if (action === 'remove') reloadSessions()
  else if (action !== 'setup' && action !== 'stop') void refreshSessionsForDirectories([entry.directory])
}

async function perform(entry: SpaceEntry, action: SpaceAction, removal: SpaceRemovalRequest): Promise<void> {
  const address = `/api/spaces/${entry.id}`
  if (action === 'remove') await removeSpace(entry, removal)
  else if (action === 'setup') {
    const project = useProjectsStore.getState().projects.find(({ path }) => path === entry.projectDirectory)
    if (!project) throw new Error(translateNow('spaces.setup.noProject'))
    const commands = await projectSetupCommandsFor(project, 'space')
    if (commands.length > 0) await callServer(`${address}/setup`, z.null(), { method: 'POST', body: { commands } })
    else toast.warning(translateNow((await wereSkipped(project)) ? 'spaces.setup.skipped' : 'spaces.setup.noCommands'))
  } else {
    await callServer(`${address}/${action.replace('_', '-')}`, z.null(), { method: 'POST' })
  }
}

/** Whether the repository has commands that the user has just refused. */
async function wereSkipped(project: SetupProject): Promise<boolean> {
  const { shared, personal } = await readProjectSetup(project)
  return personal.setupWorktreeMode === 'append' && shared.setupWorktree.length > 0
}

/** Whether an agent may be interrupted, and what runs in terminals. */
async function isAgreed({ id, name, state }: SpaceEntry, action: SpaceAction): Promise<boolean> {
  if (state === 'preparing' || action === 'remove' || action === 'start' || action === 'setup') return true
  const runtime = captureRuntime()
  const commands = action === 'restart_opencode' ? null : await describeCommands(id)
  await untilTypingPauses()
  if (!runtime.isCurrent()) return false
  return confirmQuestion.ask({
    title: translateNow(`spaces.${action}.title`, { name }),
    message: [translateNow(`spaces.${action}.body`), commands].filter(Boolean).join('\n\n'),
    action: translateNow(`spaces.actions.${action}`),
  })
}
