/*
 * Gathers sessions, requests, news, branches and usage from the stores into one model and sends it
 * to the desktop shell, while this window holds the turn. Changes in the stores only start a
 * timer; when it fires, the model is built afresh, and it is sent if its text differs from the
 * last one. The model sent last is kept in `listed`, and a reply from the menu is checked against
 * it before a permission is answered. Stopping empties the menu first and gives up the turn after
 * that.
 */
import { useGitStore } from '../../git/state/git-store'
import { currentBranchOf, refreshGitState } from '../../git/state/read-branch'
import { isRecord } from '../../lib/is-record'
import { normalizePath, pathBaseName } from '../../lib/paths'
import { getDesktopBridge, invokeDesktopCommand } from '../../runtime/desktop-bridge'
import { onRuntimeEndpointChanged } from '../../runtime/endpoint'
import { readServerName } from '../../runtime/hosts/server-name'
import { captureRuntime } from '../../runtime/runtime-guard'
import { isInChatDirectory } from '../../sessions/directories/chat-directories'
import { useGlobalSessions } from '../../sessions/lists/global-sessions'
import { resolveSessionDirectory } from '../../sync/session-records'
import { findProjectForDirectory } from '../../sessions/projects/find-project'
import { useProjectsStore } from '../../sessions/projects/projects-store'
import { findWorktreeOf } from '../../sessions/worktrees/find-worktree'
import { useSessionUiStore } from '../../sessions/session-ui-store'
import { useUIStore } from '../../shell/ui-store'
import { useSessionNotificationStore } from '../../sync/activity/session-notification-store'
import { useSessionStatusStore } from '../../sync/activity/session-status-store'
import { getChildStoreRegistry } from '../../sync/directories/child-store-registry'
import { respondToPermission } from '../../sessions/sending/answer-requests'
import { usePendingRequestsStore } from '../../sync/requests/pending-requests-store'
import { toast } from '../../ui/toast'
import { translateNow } from '../../i18n/translate-now'
import { buildTrayModel, emptyTray, type TrayModel } from './tray-model'
import { takeTurns } from './tray-turns'
import { followTrayUsage } from './tray-usage'

/** Events come by the hundred, and a menu need not follow each. */
const pause = 400

/** Branches are changed in terminals, too. */
const branchReading = 60_000

/** What git said last, then what is known of folders that this window has not opened. */
function findBranch(directory: string): string {
  // The git store and the worktrees are asked with the normalized path, the registry with the
  // directory as it came. Empty if none of them knows a branch.
  const path = normalizePath(directory)
  return (
    currentBranchOf(useGitStore.getState().directories.get(path)) ??
    getChildStoreRegistry()?.getState(directory)?.vcs?.branch ??
    findWorktreeOf(path)?.branch ??
    ''
  )
}

/**
 * Reads the stores at the moment of the call, so the subscriptions in feedTray need not carry any
 * data.
 */
function readModel(instanceName: string, usage: TrayModel['usage']): TrayModel {
  const { statusById } = useSessionStatusStore.getState()
  const { dockBadgeEnabled, notifyOnSubtasks } = useUIStore.getState()
  const { projects } = useProjectsStore.getState()
  const { availableWorktreesByProject } = useSessionUiStore.getState()
  return buildTrayModel({
    sessions: useGlobalSessions.getState().activeSessions,
    statusOf: (id) => statusById.get(id)?.status.type,
    requests: usePendingRequestsStore.getState().bySession,
    unseen: useSessionNotificationStore.getState().index.session,
    placeOf(session) {
      const directory = resolveSessionDirectory(session) ?? ''
      // For a project the label is its own, or the name of its folder if that is blank. Without a
      // project it is the folder's name, except for chat directories, which get none.
      const project = findProjectForDirectory(projects, availableWorktreesByProject, directory)?.project
      // The folder of a chat without a project has a name that says nothing.
      const label = project
        ? project.label?.trim() || pathBaseName(project.path)
        : isInChatDirectory(directory)
          ? ''
          : pathBaseName(directory)
      return { directory, label, branch: findBranch(directory) }
    },
    hasBadge: dockBadgeEnabled,
    countsSubagents: notifyOnSubtasks,
    instanceName,
    usage,
  })
}

/** Keeps the menu beside the clock current, and does what is chosen there. Answers how to stop. */
export function feedTray(): () => void {
  // The text of the last model, to leave out updates that change nothing. Empty means that the
  // next one goes out in any case.
  let sent = ''
  // What the menu offers on behalf of this window, and so what it may be asked to carry out.
  let listed: TrayModel = emptyTray
  let timer: ReturnType<typeof setTimeout> | undefined
  let isOurs = false
  // Folders whose branch has been asked for once. Later readings are left to the interval.
  const read = new Set<string>()
  const readBranches = (sessions: TrayModel['sessions']) => {
    // Several sessions often share a folder, and one reading does for them.
    for (const directory of new Set(sessions.map((session) => session.directory))) {
      read.add(directory)
      void refreshGitState(directory)
    }
  }
  const send = (model: TrayModel) => {
    const text = JSON.stringify(model)
    if (text === sent) return
    sent = text
    // Set before the shell has confirmed, so a quick reply already finds its approval.
    listed = model
    invokeDesktopCommand('desktop_tray_update', model).catch(() => {
      // Sent again with the next change, whatever that is.
      sent = ''
    })
  }
  const update = () => {
    // Cleared first, also when it is not our turn: otherwise `schedule` would never start a timer
    // again.
    timer = undefined
    if (!isOurs) return
    send(readModel(instanceName, usage.read()))
    // Comes after `send`, which has just renewed `listed`. A change in the git store leads back
    // here through `schedule`, so without the filter a reading could set off the next one without
    // end.
    readBranches(listed.sessions.filter(({ directory }) => !read.has(directory)))
  }
  const schedule = () => {
    // Joins a timer that runs and does not push it back. Changes at 0, 100 and 390 ms give one
    // update at 400 ms, and a steady stream can't hold the menu up.
    timer ??= setTimeout(update, pause)
  }
  const usage = followTrayUsage(schedule)
  const leave = () => isOurs && send(emptyTray)
  // May call back at once, before `instanceName` below is initialized. That works because
  // `schedule` only sets a timer and reads nothing yet.
  const turns = takeTurns((isNowOurs) => {
    isOurs = isNowOurs
    // Another window may have filled it, or emptied it as it closed. Only who offers something carries it out.
    sent = ''
    listed = emptyTray
    schedule()
  })
  // A window that already has the focus gets no event for it.
  if (globalThis.document?.hasFocus()) turns.take()
  const reading = setInterval(() => isOurs && readBranches(listed.sessions), branchReading)
  let instanceName = ''
  const readName = async () => {
    const runtime = captureRuntime()
    // A name that can't be read counts as empty.
    const name = await readServerName().catch(() => '')
    // The server may have been switched while the name was on its way, and then it belongs to the
    // former one.
    if (!runtime.isCurrent() || name === instanceName) return
    instanceName = name
    schedule()
  }
  void readName()

  const stops: (() => void)[] = [
    useGlobalSessions,
    useSessionStatusStore,
    usePendingRequestsStore,
    useSessionNotificationStore,
    useProjectsStore,
    useGitStore,
  ].map((store) => store.subscribe(schedule))
  stops.push(
    useSessionUiStore.subscribe(({ availableWorktreesByProject }, before) => {
      // This store holds more than the menu needs, so only a change of the worktrees counts.
      if (availableWorktreesByProject !== before.availableWorktreesByProject) schedule()
    }),
  )
  stops.push(
    useUIStore.subscribe((state, before) => {
      // Of the settings only these two reach the model, and both bear on the number on the dock.
      if (state.dockBadgeEnabled !== before.dockBadgeEnabled || state.notifyOnSubtasks !== before.notifyOnSubtasks) schedule()
    }),
  )
  stops.push(
    onRuntimeEndpointChanged(() => {
      schedule()
      void readName()
    }),
  )
  // `listed` is read when the reply arrives, not when listening starts. Without a bridge
  // `listening` stays undefined, and a failed listen gives nothing to stop.
  const listening = getDesktopBridge()
    ?.listen('morvalen:tray-reply', ({ payload }) => void answer(payload, listed))
    .catch(() => undefined)
  // What the menu offers of a closed window nobody could carry out.
  window.addEventListener('pagehide', leave)
  window.addEventListener('focus', turns.take)
  schedule()
  return () => {
    // An update still waiting would fill the menu again after it has been emptied.
    clearTimeout(timer)
    clearInterval(reading)
    for (const stop of stops) stop()
    usage.stop()
    window.removeEventListener('pagehide', leave)
    window.removeEventListener('focus', turns.take)
    void listening?.then((stop) => stop?.())
    // Before `turns.stop`, so the menu is emptied while the turn is still ours. The other way
    // round, this could wipe what the next window has just sent.
    leave()
    turns.stop()
  }
}

/** Only what this window has offered: another one may work with another server. */
async function answer(payload: unknown, { approvals }: TrayModel): Promise<void> {
  // The payload comes from outside with no type, so its shape is checked here and its values are
  // compared below.
  if (!isRecord(payload) || payload.type !== 'respond-permission') return
  const { id, sessionId, response } = payload
  // Entries of the kind "form" are never answered from here, even if the ids match.
  const asked = approvals.find((approval) => approval.kind === 'permission' && approval.id === id && approval.sessionId === sessionId)
  // "once" and "reject" are open to a listed permission, "always" only if it was offered with
  // `canSave`.
  if (!asked || (response !== 'once' && response !== 'reject' && !(response === 'always' && asked.canSave))) return
  try {
    await respondToPermission(asked.sessionId, asked.id, response)
  } catch (error) {
    toast.failure(translateNow('miniChat.tray.answerFailed'), error)
  }
}
