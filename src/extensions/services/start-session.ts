/*
 * Starts a session for an extension, in a project's folder, a listed worktree or a new worktree,
 * and links it to the item from the beginning. `startExtensionSession` first settles project and
 * folder and counts the start. Without a text it waits for the folder and creates an empty session
 * itself; with one it leaves the work to `startWork` and waits for the placing and then the
 * sending. Both ways end in showing the session and describing its place, and both give up if the
 * server has changed during the wait.
 */
import { startWork } from '../../chat/outbox/start-work'
import { awaitProjectFolder } from '../../chat/sending/session-from-draft'
import { spaceIdOfDirectory } from '../../contract/space-folders'
import { translateNow } from '../../i18n/translate-now'
import { normalizePath, pathBaseName } from '../../lib/paths'
import { getRuntimeKey } from '../../runtime/endpoint'
import { captureRuntime } from '../../runtime/runtime-guard'
import { noteAttention, openSessionFor } from '../../sessions/attention'
import { withMorvalenMetadata } from '../../sync/morvalen-metadata'
import { createSession } from '../../sessions/operations/create-session'
import { findProjectForDirectory } from '../../sessions/projects/find-project'
import { type ProjectRecord, useProjectsStore } from '../../sessions/projects/projects-store'
import { emptyDraft, useSessionUiStore } from '../../sessions/session-ui-store'
import { createWorktreeRequestId } from '../../sessions/worktrees/pending-worktree-requests'
import { folderInWorktree, listWorktreesOf } from '../../sessions/worktrees/worktree-records'
import { showChat } from '../../shell/show-chat'
import { openSession } from '../../sync/toasts'
import { toast } from '../../ui/toast'
import { ExtensionHostError, type RequestPayload } from '../frames/frame-messages'
import { awaitSending, type Sending } from './composer'
import { linkedWorkOf } from './link-item'
import { mostInAMinute } from './most-in-a-minute'
import { describeWorktree } from './workspace-snapshots'

/** Each may cost money. */
const noteStart = mostInAMinute(20, 'start 20 sessions')

type StartedSession = {
  /** Null: there is only the worktree. */
  sessionId: string | null
  /**
   * Where the session works; it may differ from the folder asked for when a worktree was made.
   */
  directory: string
  worktree?: object
  /** Lists show that the session is about the item. */
  linked: boolean
  /**
   * Skipped when there was no text to send.
   */
  sent: Sending | 'skipped'
  failure?: 'session-create-failed'
}

/**
 * Begins a session about an item. With a text it goes the way of all first messages, which waits for its worktree and survives a reload:
 * nothing depends on the frame that has asked. `onShown`: the session is on screen now.
 */
export async function startExtensionSession(
  guestId: string,
  request: RequestPayload<'start-session'>,
  current: string | null,
  onShown?: () => void,
): Promise<StartedSession> {
  const { title, url, text, worktree, projectId, navigation } = request
  // This and the attention are noted before any wait, as both are compared later with what holds
  // then.
  const runtime = captureRuntime()
  const attention = noteAttention()
  const { projects } = useProjectsStore.getState()
  const { availableWorktreesByProject } = useSessionUiStore.getState()
  const project =
    projectId === undefined
      ? findProjectForDirectory(projects, availableWorktreesByProject, current)?.project
      : projects.find(({ id }) => id === projectId)
  // An unknown `projectId` leaves this undefined and is refused below; the current folder does not
  // step in for it.
  const chosen = projectId === undefined ? current : project?.path
  const isExisting = typeof worktree === 'object' && worktree.kind === 'existing'
  const directory = isExisting ? findWorktree(project, worktree.directory) : chosen
  if (!directory) throw new ExtensionHostError('NO_DIRECTORY', 'Project is not registered.')
  // Plain `true` means a new worktree with a made up name and no given base branch.
  const isNew = worktree === true || (typeof worktree === 'object' && worktree.kind === 'new')
  if (isNew && !project) throw new ExtensionHostError('NO_DIRECTORY', 'Project is not registered.')
  // Counted after the checks, so a request refused above uses up none of the 20, and before
  // anything is created.
  noteStart(guestId)
  const created = translateNow('contextPanel.plugin.startSession.created')
  const show = (id: string, folder: string) => {
    if (navigation !== 'open') {
      return void toast.success(created, {
        id: `extension-session-${guestId}`,
        action: { label: translateNow('common.open'), onClick: () => openSession(id, folder, runtime.runtimeKey) },
      })
    }
    // If the user has moved on since the request, the chat is not brought to the front and
    // `onShown` is not called.
    if (!attention.hasMoved()) {
      showChat()
      onShown?.()
    }
    openSessionFor(attention, { id, directory: folder }, created)
  }

  // Only a name that is left out gets a made up one. The same name serves for branch and worktree.
  const { name = nameOfBranch(request), baseBranch }: { name?: string; baseBranch?: string } =
    typeof worktree === 'object' && worktree.kind === 'new' ? worktree : {}
  // A worktree would lie outside of an isolated space.
  const ownWorktree =
    isNew && project && spaceIdOfDirectory(directory) === null
      ? {
          requestId: createWorktreeRequestId(),
          projectId: project.id,
          from: directory,
          wish: { mode: 'new' as const, preferredName: name, branchName: name, worktreeName: name, startRef: baseBranch },
        }
      : undefined
  // The link is part of the metadata at creation, so no second update is needed and `linked` is
  // true for each session that exists.
  const place = { selectedProjectId: project?.id ?? null, ownWorktree, title, metadata: { linkedWork: linkedWorkOf(guestId, request) } }
  const describePlace = (folder: string) => ({
    directory: folder,
    ...((isExisting || ownWorktree) && { worktree: describeWorktreeAt(project, folder) }),
  })
  if (!text) {
    // A null folder falls back to the one chosen above.
    const folder = (await awaitProjectFolder({ ...emptyDraft, ...place, directoryOverride: directory }, getRuntimeKey())) ?? directory
    const session = await createSession({
      title,
      directory: folder,
      mode: 'background',
      metadata: withMorvalenMetadata(undefined, place.metadata),
    }).catch((error: unknown) => {
      // With a worktree of its own the request has already left something behind, so the failure
      // is returned together with the folder. Otherwise nothing was made and the error goes on.
      if (!ownWorktree) throw error
      return undefined
    })
    if (session === undefined)
      return { sessionId: null, ...describePlace(folder), linked: false, sent: 'skipped', failure: 'session-create-failed' }
    // No session without an error is treated like a changed server.
    if (!session || !runtime.isCurrent()) throw disconnected()
    show(session.id, session.directory || folder)
    return { sessionId: session.id, ...describePlace(session.directory || folder), linked: true, sent: 'skipped' }
  }

  const { sessionId, placed, ended } = startWork({
    place: { directory, ...place },
    choice: null,
    prompt: { text: `${text}\n\n${url}`, isVerbatim: true },
  })
  // Settles once the folder is known, which may be long before the message is sent.
  const folder = await placed
  if (!runtime.isCurrent()) throw disconnected()
  // The user has been told why, and finds the text in a composer.
  if (folder === null) throw new ExtensionHostError('HOST_REJECTED', 'Could not start that session.')
  // Shown before the sending is awaited, so the user need not wait for it.
  show(sessionId, folder)
  return { sessionId, ...describePlace(folder), linked: true, sent: await awaitSending(ended) }
}

const disconnected = () => new ExtensionHostError('DISCONNECTED', 'The connected server changed.')

/**
 * Reads the store anew at each call, since the list may have grown while a worktree was being
 * made.
 */
function listWorktrees(project: ProjectRecord | undefined) {
  return listWorktreesOf(useSessionUiStore.getState().availableWorktreesByProject, project?.path)
}

/** A worktree that was made a moment ago may not be listed yet. */
function describeWorktreeAt(project: ProjectRecord | undefined, directory: string): object {
  const listed = listWorktrees(project).find((worktree) => folderInWorktree(worktree) === normalizePath(directory))
  return listed ? describeWorktree(listed) : { directory, name: pathBaseName(directory), status: 'pending' }
}

function findWorktree(project: ProjectRecord | undefined, directory: string): string {
  if (!project) throw new ExtensionHostError('NO_DIRECTORY', 'Project is not registered.')
  // Only the folder asked for is normalized here, so the listed one has to be in that form already
  // to match.
  const found = listWorktrees(project).find((worktree) => folderInWorktree(worktree) === normalizePath(directory))
  if (!found) throw new ExtensionHostError('NOT_FOUND', 'Worktree does not belong to this project or has not loaded yet.')
  // What is still being set up, the session waits for.
  if (found.worktreeStatus && found.worktreeStatus !== 'ready' && found.worktreeStatus !== 'pending')
    throw new ExtensionHostError('HOST_REJECTED', 'Worktree is unavailable.')
  // A worktree without a status gets here as well as a ready or pending one.
  return folderInWorktree(found)
}

function nameOfBranch({ kind, id }: RequestPayload<'start-session'>): string {
  // `Acme/Lamps#42` becomes `acme-lamps-42`. Each run of other characters turns into one hyphen,
  // so removing one at either end is enough. An id without Latin letters or digits comes out
  // empty, and `item` takes its place.
  const plain = id
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, '-')
    .replace(/^-|-$/g, '')
    .slice(0, 40)
  // The random end makes it unlikely that two sessions about the same item ask for the same
  // branch: `issue-acme-lamps-42-x7k2`.
  return `${kind === 'pull' ? 'pull' : 'issue'}-${plain || 'item'}-${Math.random().toString(36).slice(2, 6)}`
}
