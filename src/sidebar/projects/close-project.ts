/*
 * Closes a project and tells what goes on running in its folders: sessions, terminal commands,
 * spaces and scheduled tasks. What it needs from the stores is read first, and the two server
 * requests are started, before the project is taken off the list. The removal is thus seen at
 * once, while the toast waits for the answers. Its action puts the project back from the values
 * captured at the start, provided that the runtime is still the same.
 */
import { z } from 'zod'
import { formatList } from '../../i18n/format-list'
import { byCount } from '../../i18n/plural-forms'
import { translateNow as t } from '../../i18n/translate-now'
import { isPathWithin, normalizePath } from '../../lib/paths'
import { callServer } from '../../runtime/call-server'
import { captureRuntime } from '../../runtime/runtime-guard'
import { isDraftWritten } from '../../sessions/drafts/composer-drafts'
import { findMainChat } from '../../sessions/drafts/content-place'
import { setNewSessionDraftTarget } from '../../sessions/drafts/session-draft'
import { useMessageQueueStore } from '../../sessions/queue/message-queue-store'
import { listKnownSessions, listSessionsIn } from '../../sessions/lists/session-queries'
import { resolveSessionDirectory } from '../../sync/session-records'
import { findProjectForDirectory } from '../../sessions/projects/find-project'
import { folderInWorktree, listWorktreesOf } from '../../sessions/worktrees/worktree-records'
import { removeProject, setActiveProject } from '../../sessions/projects/open-projects'
import { projectName } from '../../sessions/projects/project-records'
import { useProjectsStore } from '../../sessions/projects/projects-store'
import { useSessionUiStore } from '../../sessions/session-ui-store'
import { useSessionSpaces } from '../../sessions/spaces/session-spaces'
import { useSessionStatusStore } from '../../sync/activity/session-status-store'
import { listTerminalCommands } from '../../terminal/sessions/terminal-calls'
import { toast } from '../../ui/toast'

const undoTime = 8_000

/** Takes a project off the list. What runs in its folders goes on unseen, so the user hears of it and has a way back. */
export async function closeProject(projectId: string): Promise<void> {
  const runtime = captureRuntime()
  // These are the values before the removal. `openAgain` takes the old position, the manual order
  // and the active project from them.
  const { projects, manualProjectOrder, activeProjectId } = useProjectsStore.getState()
  const project = projects.find(({ id }) => id === projectId)
  if (!project) return
  const root = normalizePath(project.path)
  const spaces = useSessionSpaces.getState().spaces.filter(({ projectDirectory, isRunning, isInTheMaking }) => {
    return (isRunning || isInTheMaking) && normalizePath(projectDirectory) === root
  })
  // The position in this list matters: `listed` is later read with the index of a space's
  // directory.
  const folders = [...listFolders(root), ...spaces.map(({ directory }) => directory)]
  // The draft is noted as it was before the removal, so that the undo can tell whether it has
  // moved to another project since.
  const { availableWorktreesByProject, newSessionDraft: draft } = useSessionUiStore.getState()
  // Holds one entry per session, so two sessions in the same folder count as two.
  const atWork = listFoldersAtWork().filter((directory) => {
    return findProjectForDirectory(projects, availableWorktreesByProject, directory)?.project.id === projectId
  })
  const sessionCount = atWork.length
  const { queues } = useMessageQueueStore.getState()
  // A set of the space objects themselves, so that a space which is also found through its
  // commands further down is named once.
  const busySpaces = new Set(
    spaces.filter(({ directory: space, isInTheMaking }) => {
      // A queued message would still start work in the space, even if no session is active now.
      const isAwaited = listSessionsIn(space).some(({ id }) => queues[id]?.messages.length)
      return isInTheMaking || isAwaited || atWork.some((directory) => isPathWithin(directory, space))
    }),
  )
  // `Promise.all` keeps the order of `folders`. The catch sits on the single call, so a folder
  // that cannot be listed counts as having no commands and does not spoil the others.
  const listing = Promise.all(folders.map((below) => listTerminalCommands({ below }).catch(() => [])))
  const tasks = countScheduledTasks(projectId)
  removeProject(projectId)

  const openAgain = () => {
    if (!runtime.isCurrent()) return
    const now = useProjectsStore.getState()
    if (now.projects.some(({ id }) => id === projectId)) return
    // -1 if the project had no place in the manual order, which is then left as it is now.
    const place = manualProjectOrder.indexOf(projectId)
    // Works on the current list, so projects opened or closed in the meantime are kept. If the
    // list has become shorter than the old index, `toSpliced` appends at the end.
    now.editProjects((list) => list.toSpliced(projects.indexOf(project), 0, project), {
      manualProjectOrder: place < 0 ? now.manualProjectOrder : now.manualProjectOrder.toSpliced(place, 0, projectId),
    })
    if (activeProjectId === projectId) setActiveProject(projectId)
    // Without a word in it, the new session has left the project. What was written since is for another one.
    const { open, draftId, selectedProjectId } = useSessionUiStore.getState().newSessionDraft
    // True if the same draft is still open, belonged to this project and now points to another
    // one.
    const hasLeft = open && draftId === draft.draftId && draft.selectedProjectId === projectId && selectedProjectId !== projectId
    if (hasLeft && !isDraftWritten(findMainChat().identity))
      setNewSessionDraftTarget({ projectId, directoryOverride: draft.directoryOverride })
  }
  const listed = await listing
  const commands = listed.flat()
  // The server stops the others by itself.
  for (const space of spaces) if (listed[folders.indexOf(space.directory)]!.length > 0) busySpaces.add(space)
  const taskCount = await tasks
  // The answers may arrive after a change of runtime, where neither the notice nor its undo would
  // fit.
  if (!runtime.isCurrent()) return
  const texts = 'sessions.sidebar.project.closed'
  // Parts with a count of zero are `false` and drop out. A project with nothing running gets the
  // bare title.
  const description = [
    sessionCount > 0 && t(`${texts}.${byCount(sessionCount, 'sessionSingle', 'sessionPlural')}`, { count: sessionCount }),
    commands.length > 0 && t(`${texts}.commands`, { commands: formatList(commands) }),
    busySpaces.size > 0 && t(`${texts}.spaces`, { names: formatList([...busySpaces].map(({ name }) => name)) }),
    taskCount > 0 && t(`${texts}.tasks`),
  ]
    .filter(Boolean)
    .join(' ')
  toast.success(t(`${texts}.title`, { project: projectName(project) }), {
    description,
    duration: undoTime,
    action: { label: t(`${texts}.openAgain`), onClick: openAgain },
  })
}

const scheduledTasks = z.object({ tasks: z.array(z.object({ enabled: z.boolean() })) })

/** Counts the tasks that would run by themselves. */
async function countScheduledTasks(projectId: string): Promise<number> {
  // A failed request counts as no tasks. As the promise does not reject, it can be left waiting
  // while the listing is awaited.
  const call = callServer(`/api/projects/${encodeURIComponent(projectId)}/scheduled-tasks`, scheduledTasks)
  return call.then(
    ({ tasks }) => tasks.filter(({ enabled }) => enabled).length,
    () => 0,
  )
}

/** The project's own, and its places in worktrees that lie elsewhere. */
function listFolders(root: string): string[] {
  // Worktrees inside the root are left out, because the listing below the root covers them and
  // their commands would be named twice.
  const worktrees = listWorktreesOf(useSessionUiStore.getState().availableWorktreesByProject, root)
  return [root, ...worktrees.map(folderInWorktree).filter((path) => !isPathWithin(path, root))]
}

/** One for each session. */
function listFoldersAtWork(): (string | null)[] {
  // Sub-sessions are skipped, so a session with three busy children adds one if it is active
  // itself.
  const { activeSessionIds } = useSessionStatusStore.getState()
  return listKnownSessions()
    .filter(({ id, parentID }) => activeSessionIds.has(id) && !parentID)
    .map(resolveSessionDirectory)
}
