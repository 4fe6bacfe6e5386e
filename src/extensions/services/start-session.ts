import { startWork } from '../../chat/outbox/start-work'
import { spaceIdOfDirectory } from '../../contract/space-folders'
import { translateNow } from '../../i18n/translate-now'
import { normalizePath } from '../../lib/paths'
import { captureRuntime } from '../../runtime/runtime-guard'
import { noteAttention, openSessionFor } from '../../sessions/attention'
import { setCurrentSession } from '../../sessions/current-session'
import { withMorvalenMetadata } from '../../sessions/metadata/morvalen-metadata'
import { createSession } from '../../sessions/operations/create-session'
import { findProjectForDirectory } from '../../sessions/projects/find-project'
import { type ProjectRecord, useProjectsStore } from '../../sessions/projects/projects-store'
import { useSessionUiStore } from '../../sessions/session-ui-store'
import { createWorktreeRequestId } from '../../sessions/worktrees/pending-worktree-requests'
import { openInChat } from '../../shell/show-chat'
import { toast } from '../../ui/toast'
import { ExtensionHostError, type RequestPayload } from '../frames/frame-messages'
import { linkedWorkOf } from './link-item'
import { mostInAMinute } from './most-in-a-minute'

/** Each may cost money. */
const noteStart = mostInAMinute(20, 'start 20 sessions')

type StartedSession = { sessionId: string; directory: string; sent: 'sent' | 'skipped' }

/**
 * Begins a session about an item. With a text it goes the way of all first messages, which waits for its worktree and survives a reload:
 * nothing depends on the frame that has asked.
 */
export async function startExtensionSession(guestId: string, request: RequestPayload<'start-session'>, current: string | null): Promise<StartedSession> {
  const { title, url, text, worktree, projectId, navigation } = request
  const runtime = captureRuntime()
  const attention = noteAttention()
  const { projects } = useProjectsStore.getState()
  const { availableWorktreesByProject } = useSessionUiStore.getState()
  const project = projectId === undefined
    ? findProjectForDirectory(projects, availableWorktreesByProject, current)?.project
    : projects.find(({ id }) => id === projectId)
  const chosen = projectId === undefined ? current : project?.path
  const directory = typeof worktree === 'object' && worktree.kind === 'existing' ? findWorktree(project, worktree.directory) : chosen
  if (!directory) throw new ExtensionHostError('NO_DIRECTORY', 'Project is not registered.')
  noteStart(guestId)
  const created = translateNow('contextPanel.plugin.startSession.created')
  const show = (id: string, folder: string) => {
    if (navigation === 'open') openSessionFor(attention, { id, directory: folder }, created)
    else toast.success(created, { id: `extension-session-${guestId}`, action: { label: translateNow('common.open'), onClick: () => void openInChat(() => setCurrentSession(id, folder)) } })
  }

  const isNew = worktree === true || (typeof worktree === 'object' && worktree.kind === 'new')
  const marks = { linkedWork: linkedWorkOf(guestId, request) }
  if (!text) {
    if (isNew) throw new ExtensionHostError('HOST_REJECTED', 'A session in a worktree of its own needs a text to begin with.')
    const session = await createSession({ title, directory, mode: 'background', metadata: withMorvalenMetadata(undefined, marks) })
    if (!session || !runtime.isCurrent()) throw new ExtensionHostError('DISCONNECTED', 'The connected server changed.')
    show(session.id, session.directory || directory)
    return { sessionId: session.id, directory: session.directory || directory, sent: 'skipped' }
  }

  if (isNew && !project) throw new ExtensionHostError('NO_DIRECTORY', 'Project is not registered.')
  const { name = nameOfBranch(request), baseBranch }: { name?: string; baseBranch?: string } = typeof worktree === 'object' && worktree.kind === 'new' ? worktree : {}
  // A worktree would lie outside of an isolated space.
  const ownWorktree = isNew && project && spaceIdOfDirectory(directory) === null ? {
    requestId: createWorktreeRequestId(), projectId: project.id, from: directory,
    wish: { mode: 'new' as const, preferredName: name, branchName: name, worktreeName: name, startRef: baseBranch },
  } : undefined
  const { sessionId, placed } = startWork({
    place: { directory, title, selectedProjectId: project?.id, ownWorktree, metadata: marks }, choice: null, prompt: { text: `${text}\n\n${url}`, isVerbatim: true },
  })
  const place = await placed
  if (!runtime.isCurrent()) throw new ExtensionHostError('DISCONNECTED', 'The connected server changed.')
  // The user has been told why, and finds the text in a composer.
  if (place === null) throw new ExtensionHostError('HOST_REJECTED', 'Could not start that session.')
  show(sessionId, place)
  return { sessionId, directory: place, sent: 'sent' }
}

function findWorktree(project: ProjectRecord | undefined, directory: string): string {
  if (!project) throw new ExtensionHostError('NO_DIRECTORY', 'Project is not registered.')
  const worktrees = useSessionUiStore.getState().availableWorktreesByProject.get(normalizePath(project.path)) ?? []
  const found = worktrees.find(({ path }) => normalizePath(path) === normalizePath(directory))
  if (!found) throw new ExtensionHostError('NOT_FOUND', 'Worktree does not belong to this project or has not loaded yet.')
  if (found.worktreeStatus && found.worktreeStatus !== 'ready') throw new ExtensionHostError('HOST_REJECTED', 'Worktree is unavailable.')
  return found.path
}

function nameOfBranch({ kind, id }: RequestPayload<'start-session'>): string {
  const plain = id.toLowerCase().replace(/[^a-z0-9]+/g, '-').replace(/^-|-$/g, '').slice(0, 40)
  return `${kind === 'pull' ? 'pull' : 'issue'}-${plain || 'item'}-${Math.random().toString(36).slice(2, 6)}`
}
