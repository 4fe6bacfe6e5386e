import type { SharedConfig } from '../../contract/project-setup'
import { notEnded } from '../../contract/terminal'
import type { Translate } from '../../i18n/translate'
import { captureRuntime } from '../../runtime/runtime-guard'
import { explainFailure } from '../../sessions/describe-failure'
import { getChatDirectory } from '../../sessions/directories/chat-directory'
import { readProjectSetup, reviewSharedProjectTrust } from '../../sessions/projects/project-setup'
import { settleFocus } from '../../shell/awaited-focus'
import { toast } from '../../ui/toast'
import { createTerminal, endTerminal, newTerminalId, stopTerminal, usualSize } from '../sessions/terminal-calls'
import { changeTab, createTab, endOf, findTerminalTab, getFolderTerminals } from '../sessions/terminal-store'
import { type ActionPlace, folderOfRuns } from './action-place'
import { followRun } from './follow-run'
import { noteLastAction } from './last-action'
import { findPreviewCommand, type PreviewCommand } from './preview-command'
import { askForRunFocus, showRun } from './show-run'
import { findRun, type ProjectAction } from './use-project-actions'

/** No project stores the command that was found for it. */
export const foundPreviewId = '__morvalen_auto_discover_preview__'

type StoredAction = SharedConfig['projectActions'][number]

/** Actions whose start waits for an answer. A second click means the same start. */
const starting = new Set<string>()

/** Terminals whose runs were stopped before the server had them. They end as soon as they are there. */
const stoppedStarts = new Set<string>()

/** Runs the action in its own terminal, which is then shown. The place is that of the click, wherever the user goes meanwhile. */
export async function runAction(place: ActionPlace, { id, name }: Pick<ProjectAction, 'id' | 'name'>, t: Translate): Promise<void> {
  const runtime = captureRuntime()
  if (id === foundPreviewId) {
    const preview = await findPreviewCommand(place).catch(() => null)
    if (!runtime.isCurrent()) return
    return preview ? runPreview(place, preview, t) : void toast.error(t('projectActions.toast.gone'))
  }
  const chat = getChatDirectory() ?? place.directory
  const key = `${runtime.runtimeKey}\0${place.directory}\0${id}`
  if (starting.has(key)) return
  starting.add(key)
  noteLastAction(place.project.id, id)
  askForRunFocus()
  try {
    const action = await readAction(place, id)
    if (runtime.isCurrent() && action) return await start({ directory: folderOfRuns(place, action), chat }, action, t)
    settleFocus('terminal')
    if (runtime.isCurrent() && action === undefined) toast.error(t('projectActions.toast.gone'))
  } catch (error) {
    settleFocus('terminal')
    if (runtime.isCurrent()) toast.failure(t('projectActions.toast.notStarted', { name }), error)
  } finally {
    starting.delete(key)
  }
}

/** The button that the user pressed says what runs. */
export async function runPreview(place: ActionPlace, { name, command, actionId, openUrl }: PreviewCommand, t: Translate): Promise<void> {
  if (actionId) return runAction(place, { id: actionId, name }, t)
  const { directory } = place
  const runtime = captureRuntime()
  askForRunFocus()
  try {
    await start({ directory, chat: getChatDirectory() ?? directory }, { id: foundPreviewId, name, command, openUrl }, t)
  } catch (error) {
    settleFocus('terminal')
    if (runtime.isCurrent()) toast.failure(t('projectActions.toast.notStarted', { name }), error)
  }
}

/**
 * As it stands now: the repository may have changed since the list was read. Undefined: there is no such action any more. Null:
 * the user doesn't trust it.
 */
async function readAction({ project }: ActionPlace, id: string): Promise<StoredAction | undefined | null> {
  const setup = await readProjectSetup(project)
  const action = setup.projectActions.find((candidate) => candidate.id === id)
  if (action?.source !== 'shared') return action
  const trusted = await reviewSharedProjectTrust(project, setup)
  return trusted && trusted.projectActions.find((candidate) => candidate.id === id)
}

/** `chat`: the folder of the chat beside which it is shown. */
async function start(where: { directory: string; chat: string }, wanted: StoredAction, t: Translate): Promise<void> {
  const { directory, chat } = where
  const action = { id: wanted.id, name: wanted.name, icon: wanted.icon, command: wanted.command }
  const runtime = captureRuntime()
  const id = newTerminalId()
  const { name, icon } = action
  const earlier = getFolderTerminals(directory).tabs.find((tab) => tab.actionId === action.id)
  const label = earlier?.isNamed ? earlier.label : name
  const fields = {
    label,
    icon,
    actionId: action.id,
    terminalId: id,
    status: 'starting',
    ...notEnded,
    address: undefined,
    isServing: false,
  } as const
  if (earlier) changeTab(directory, earlier.id, fields)
  const tabId = earlier?.id ?? createTab(directory, fields).id
  showRun(directory, tabId, chat)
  try {
    // Where it runs already, the answer is that run.
    const terminal = await createTerminal({ id, cwd: directory, ...usualSize, action })
    if (!runtime.isCurrent()) return
    const isClosed = !getFolderTerminals(directory).tabs.some((tab) => tab.id === tabId)
    if (isClosed) return void (terminal.id === id && (await endTerminal(id)))
    changeTab(directory, tabId, { terminalId: terminal.id, status: terminal.status, ...endOf(terminal) })
    void followRun({ directory, tabId, terminalId: terminal.id, action: wanted }, t)
    if (stoppedStarts.has(id) && terminal.status === 'running') await stopRun(directory, tabId, t)
  } catch (error) {
    if (runtime.isCurrent()) changeTab(directory, tabId, { terminalId: null, status: 'failed', failure: explainFailure(error) })
    throw error
  } finally {
    stoppedStarts.delete(id)
  }
}

/** Interrupts it, as Ctrl+C does, and gives it time to finish what it writes. */
export async function stopAction(place: ActionPlace, action: Pick<ProjectAction, 'id' | 'runIn'>, t: Translate): Promise<void> {
  const directory = folderOfRuns(place, action)
  const tab = findRun(place, action)
  if (!tab?.terminalId) return
  noteLastAction(place.project.id, action.id)
  if (tab.status === 'starting') stoppedStarts.add(tab.terminalId)
  else if (tab.status === 'running') await stopRun(directory, tab.id, t)
}

async function stopRun(directory: string, tabId: string, t: Translate): Promise<void> {
  const runtime = captureRuntime()
  const tab = findTerminalTab(directory, tabId)
  if (!tab?.terminalId) return
  changeTab(directory, tab.id, { status: 'stopping' })
  try {
    await stopTerminal(tab.terminalId)
  } catch (error) {
    if (!runtime.isCurrent()) return
    changeTab(directory, tab.id, { status: 'running' })
    toast.failure(t('projectActions.toast.notStopped', { name: tab.label }), error)
  }
}
