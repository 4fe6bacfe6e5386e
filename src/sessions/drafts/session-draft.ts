import { spaceIdOfDirectory, spaceDirectory } from '../../contract/space-folders'
import { isPathWithin, normalizeCandidatePath, normalizePath } from '../../lib/paths'
import { getRuntimeKey } from '../../runtime/endpoint'
import { isVSCodeWebView } from '../../runtime/platform'
import { registerRuntimeReset } from '../../runtime/switch-reset'
import { findSession } from '../../sync/session-family'
import { chatsProjectId, isChatDirectoryPath, preloadChatDirectories } from '../directories/chat-directories'
import { dropPreparedChatDirectory } from './close-draft'
import { type DraftIdentity, draftIdentity, isDraftWritten } from './composer-drafts'
import { type Handoff, useComposerInputStore } from './composer-input-store'
import { findMainChat } from './content-place'
import { useDirectoryStore } from '../directories/directory-store'
import { isSessionUnplaced } from '../directories/session-directory'
import { findSessionProjectRoot } from '../directories/session-project'
import { useGlobalSessions } from '../lists/global-sessions'
import { useDeletedSpaces } from '../spaces/deleted-spaces'
import { keepDraftChoice, restoreDraftChoice } from './draft-choice'
import { applyDraftDefaults } from './draft-defaults'
import { repairDraftDirectory } from './draft-directory'
import { chooseDraftTarget, type DraftTarget, type DraftWish } from './draft-target'
import { readLastDraftFolder, readLastDraftTarget, writeLastDraftFolder, writeLastDraftTarget } from './last-draft-target'
import { findProjectForDirectory } from '../projects/find-project'
import { type ProjectRecord, useProjectsStore } from '../projects/projects-store'
import { useRealFolders } from '../projects/real-folders'
import { isDraftStarting } from './started-sessions'
import { changeRuntimeMemory, writePersistedSession } from '../session-memory'
import { awaitWorktreeAgain, type AwaitedWorktree } from '../worktrees/awaited-worktree'
import { findProjectAfterWorktree } from '../worktrees/project-after-worktree'
import { emptyDraft, type NewSessionDraft, type PermissionMode, useSessionUiStore } from '../session-ui-store'

type GivenFields = Pick<
  NewSessionDraft,
  | 'draftId'
  | 'pendingWorktreeRequestId'
  | 'bootstrapPendingDirectory'
  | 'preserveDirectoryOverride'
  | 'parentID'
  | 'title'
  | 'targetFolderId'
  | 'projectContextPins'
>
export type DraftOptions = DraftWish & Partial<GivenFields> & { initialPrompt?: Pick<Handoff, 'text' | 'hidden'> }

// ---- opening

let lastDraftId = 0

/** Also for drafts that no window shows. */
export function createDraftId(): number {
  lastDraftId += 1
  return lastDraftId
}

/** Where whatever comes next in the window's folder begins. */
function findNextFolder(): string | null {
  if (isSessionUnplaced()) return null
  const { currentDirectory, isHomeReady } = useDirectoryStore.getState()
  // Of a server that has not said yet where its home is, the window knows no folder.
  if (!isHomeReady && currentDirectory === '/') return null
  const directory = normalizeCandidatePath(currentDirectory)
  const id = spaceIdOfDirectory(directory)
  const space = id === null ? undefined : useDeletedSpaces.getState().spaces[spaceDirectory(id)]
  // The chats of a deleted space can only be read.
  if (space) return normalizeCandidatePath(space.projectDirectory) ?? directory
  // Of a project that is opened by a link, sessions from elsewhere may name the folder itself.
  const { availableWorktreesByProject } = useSessionUiStore.getState()
  const owner = findProjectForDirectory(useProjectsStore.getState().projects, availableWorktreesByProject, directory)
  if (owner?.kind !== 'project' || isPathWithin(directory, owner.scopeDirectory)) return directory
  const real = useRealFolders.getState().folders[owner.scopeDirectory] ?? ''
  return owner.scopeDirectory + directory!.slice(real.length)
}

/** For a new session of which nobody says more: it goes where the current one works, and after none into the last project. */
export function wishOfNewSession(): DraftWish {
  const { currentSessionId, availableWorktreesByProject, worktreeDiscoveryByProject } = useSessionUiStore.getState()
  if (currentSessionId === null || isSessionUnplaced()) return {}
  const { projects } = useProjectsStore.getState()
  const directory = findNextFolder()
  const session = useGlobalSessions.getState().entityById.get(currentSessionId) ?? findSession(currentSessionId)
  // On another device the session may have been archived, and its worktree removed.
  const next = session?.time.archived ? findProjectAfterWorktree(directory) : undefined
  if (next) return { follows: next.path }
  if (!session || findProjectForDirectory(projects, availableWorktreesByProject, directory)) return { follows: directory }
  const root = findSessionProjectRoot(session)
  // Only once git has listed the worktrees it is sure that this one is gone.
  if (!root || worktreeDiscoveryByProject.get(root) === 'ready') return { follows: root ?? directory }
  return { follows: directory, selectedProjectId: projects.find(({ path }) => normalizePath(path) === root)?.id }
}

/**
 * Whoever has left half a message in the last new session of the same project goes on with it, though the wish leads to another
 * branch: there the words would seem lost. Not for those who choose the place.
 */
export function unlessHalfWritten(wish: DraftWish): DraftWish {
  const { newSessionDraft, availableWorktreesByProject } = useSessionUiStore.getState()
  const { project, directory } = findDraftTarget(wish)
  const left = !newSessionDraft.open && project ? readLastDraftFolder(project.id) : null
  const isWritten = (folder: string | null) => isDraftWritten(draftIdentity(getRuntimeKey(), folder, null), true)
  if (!project || !isWritten(left) || isWritten(directory)) return wish
  // Nobody is led out of an isolated space, nor into one, by what was written earlier.
  if (spaceIdOfDirectory(left) !== spaceIdOfDirectory(directory)) return wish
  const owner = findProjectForDirectory(useProjectsStore.getState().projects, availableWorktreesByProject, left)
  // A worktree that lay in the project's own folder may have been removed.
  const isThere = owner !== null && (owner.kind !== 'project' || left === normalizeCandidatePath(project.path))
  return isThere && owner.project === project ? { selectedProjectId: project.id, directoryOverride: left } : wish
}

useSessionUiStore.subscribe(({ newSessionDraft: draft }, { newSessionDraft: before }) => {
  const { draftId, open, target, selectedProjectId: projectId, directoryOverride: directory } = draft
  const isMoved = draftId !== before.draftId || projectId !== before.selectedProjectId || directory !== before.directoryOverride
  if (isMoved && open && target === 'project' && projectId && directory) writeLastDraftFolder(projectId, directory)
})

/** Where a draft with this wish would go now. */
export function findDraftTarget(wish: DraftWish): DraftTarget {
  const { projects, activeProjectId } = useProjectsStore.getState()
  const { homeDirectory } = useDirectoryStore.getState()
  return chooseDraftTarget(wish, {
    projects,
    activeProjectId,
    worktrees: useSessionUiStore.getState().availableWorktreesByProject,
    currentDirectory: findNextFolder(),
    lastTarget: readLastDraftTarget(),
    isInEditor: isVSCodeWebView(),
    isChatFolder: (path) => isChatDirectoryPath(path, homeDirectory),
  })
}

/** Names the composer in which a new session with this wish is begun. */
export function identityOfNewSession(wish: DraftWish): DraftIdentity {
  const { target, directory } = findDraftTarget(wish)
  return { runtimeKey: getRuntimeKey(), directory: target === 'chat' ? chatsProjectId : normalizePath(directory), sessionId: null }
}

/** Shows the draft of a new session instead of a session. */
export function openNewSessionDraft(options: DraftOptions = {}): void {
  const {
    automatic,
    target: _wishedTarget,
    selectedProjectId: _wishedProject,
    directoryOverride: _wishedFolder,
    follows: _followed,
    initialPrompt,
    ...given
  } = options
  if (!automatic) writePersistedSession(null)
  keepDraftChoice()
  const { newSessionDraft: left } = useSessionUiStore.getState()
  const { target, project, directory, isStray } = findDraftTarget(options)
  if (target === 'chat') preloadChatDirectories()
  if (!isStray) writeLastDraftTarget({ projectId: project?.id ?? null, directory, target })

  const draft: NewSessionDraft = {
    ...emptyDraft,
    draftId: createDraftId(),
    ...given,
    open: true,
    isUnasked: automatic,
    target,
    selectedProjectId: project?.id ?? null,
    directoryOverride: directory,
    bootstrapPendingDirectory: normalizeCandidatePath(given.bootstrapPendingDirectory),
    preserveDirectoryOverride: given.preserveDirectoryOverride === true,
  }
  dropPreparedChatDirectory()
  useSessionUiStore.setState({ newSessionDraft: draft, currentSessionId: null, currentSessionDirectory: null, error: null })
  follower = options.follows ? draft : null
  changeRuntimeMemory({ sessionId: null, directory, draft })
  // What was being written without a project goes along, and its agent stays behind.
  applyDraftDefaults(draft, target === 'project' && left.target === 'chat' ? left : null)
  goToDirectory(directory)
  restoreDraftChoice()
  if (initialPrompt) useComposerInputStore.getState().handOver(findMainChat().identity, { ...initialPrompt, replacesLast: true })
  repairDraftDirectory(draft).catch(() => {})
}

/** The place of a draft whose worktree is still being made. */
export function draftAwaiting({ requestId, projectId, formerDirectory }: AwaitedWorktree) {
  return {
    selectedProjectId: projectId,
    directoryOverride: formerDirectory,
    pendingWorktreeRequestId: requestId,
    preserveDirectoryOverride: true,
    hasLostWorktree: undefined,
  }
}

/** The session on screen was archived, deleted or closed, and nothing has taken its place yet. */
let isSessionGone = false
useSessionUiStore.subscribe(({ currentSessionId, newSessionDraft }, before) => {
  if (currentSessionId || newSessionDraft.open) isSessionGone = false
  else if (before.currentSessionId) isSessionGone = true
})
// What was on screen at another server is not gone, and its folder is none of this one's.
registerRuntimeReset('restored', () => void (isSessionGone = false))

/**
 * A window that starts again, or goes back in its history, goes on where its own new session was: the server names the project that any
 * device has opened last, and the folder on screen is that of what came after.
 */
export function returnToLastDraft(): DraftWish {
  const { projectId, directory } = readLastDraftTarget() ?? {}
  const { projects, setActiveProjectIdOnly } = useProjectsStore.getState()
  const project = projects.find(({ id }) => id === projectId)
  // What is half written for a project that was closed stays in sight.
  if (!project) return isDraftWritten(draftIdentity(getRuntimeKey(), directory, null)) ? { directoryOverride: directory } : {}
  const directoryOverride = readLastDraftFolder(project.id)
  if (!directoryOverride) return {}
  setActiveProjectIdOnly(project.id)
  return { selectedProjectId: project.id, directoryOverride }
}

/** Where nothing is shown, the draft of a new session is. It waits for the projects, among which it chooses its own. */
export function openDraftWhereNothingIs(): void {
  const { currentSessionId, newSessionDraft } = useSessionUiStore.getState()
  const { hasServerSnapshot, projects } = useProjectsStore.getState()
  if (!currentSessionId && !newSessionDraft.open && (hasServerSnapshot || projects.length > 0)) {
    const awaited = awaitWorktreeAgain()
    if (awaited) return openNewSessionDraft({ automatic: true, ...draftAwaiting(awaited) })
    const wish = isSessionGone ? unlessHalfWritten({ follows: useDirectoryStore.getState().currentDirectory }) : returnToLastDraft()
    openNewSessionDraft({ automatic: true, ...wish })
  }
}

/** A draft whose place nobody chose: it is where a session was that it came after. As it was then. */
let follower: NewSessionDraft | null = null

// It doesn't stay behind in a worktree whose last session goes. What was written for an isolated space goes nowhere else by itself.
useGlobalSessions.subscribe(({ activeSessions, hasLoaded }, before) => {
  if (!follower || !hasLoaded || activeSessions === before.activeSessions) return
  const { open, draftId, directoryOverride: directory, preserveDirectoryOverride } = useSessionUiStore.getState().newSessionDraft
  const isThere = open && draftId === follower.draftId && directory === follower.directoryOverride
  const project = isThere && !preserveDirectoryOverride && !spaceIdOfDirectory(directory) && findProjectAfterWorktree(directory)
  if (project) setNewSessionDraftTarget({ projectId: project.id, directoryOverride: project.path })
})

// Nor in a project that was closed: another one would be named above it. What is written already stays with its folder.
useProjectsStore.subscribe(({ hasServerSnapshot, projects, activeProjectId }, before) => {
  const { open, target, selectedProjectId, directoryOverride, pendingWorktreeRequestId } = useSessionUiStore.getState().newSessionDraft
  if (projects === before.projects || !hasServerSnapshot || !open || target !== 'project' || pendingWorktreeRequestId) return
  const isIn = (list: readonly ProjectRecord[]) => list.some(({ id }) => id === selectedProjectId)
  if (!isIn(before.projects) || isIn(projects) || isDraftWritten(draftIdentity(getRuntimeKey(), directoryOverride, null))) return
  const next = projects.find(({ id }) => id === activeProjectId) ?? projects[0]
  if (next) setNewSessionDraftTarget({ projectId: next.id, directoryOverride: next.path })
  // Nobody has chosen that: once there is a project again, new sessions begin in it.
  else overrideNewSessionDraftTarget({ target: 'chat', selectedProjectId: chatsProjectId, directoryOverride: null })
})

function goToDirectory(directory: string | null | undefined): void {
  const { currentDirectory, setDirectory } = useDirectoryStore.getState()
  if (directory && directory !== currentDirectory) setDirectory(directory)
}

/**
 * What was sent keeps its place while its session is being made: whatever is chosen from then on is for the next message, as are the
 * words and the model that are there already.
 */
export function beginNextDraft(): void {
  const { open, draftId: formerDraftId, target, selectedProjectId, directoryOverride } = useSessionUiStore.getState().newSessionDraft
  if (!open || !isDraftStarting((sent) => sent.draftId === formerDraftId)) return
  const place = { target, selectedProjectId, directoryOverride }
  useSessionUiStore.setState({ newSessionDraft: { ...emptyDraft, ...place, open, draftId: createDraftId(), formerDraftId } })
}

// ---- changing

/** The window still shows this opening of the draft. */
export function isDraftShown({ draftId }: Pick<NewSessionDraft, 'draftId'>): boolean {
  const { newSessionDraft: shown } = useSessionUiStore.getState()
  return shown.open && shown.draftId === draftId
}

export function changeDraft(change: Partial<NewSessionDraft>): void {
  useSessionUiStore.setState(({ newSessionDraft }) => ({ newSessionDraft: { ...newSessionDraft, ...change } }))
}

export function changeOpenDraft(change: Partial<NewSessionDraft>): void {
  if (useSessionUiStore.getState().newSessionDraft.open) changeDraft(change)
}

type TargetChoice = { projectId?: string | null; selectedProjectId?: string | null; directoryOverride?: string | null }

/** The user chose where the session goes. */
export function setNewSessionDraftTarget({ projectId, selectedProjectId, directoryOverride }: TargetChoice): void {
  const previous = useSessionUiStore.getState().newSessionDraft
  const isChat = (projectId ?? selectedProjectId) === chatsProjectId
  if (isChat && isVSCodeWebView()) return
  const isBlank = previous.open && !isDraftWritten(findMainChat().identity)
  if (!isChat) dropPreparedChatDirectory()
  const directory = directoryOverride === undefined ? previous.directoryOverride : normalizeCandidatePath(directoryOverride)
  const draft: NewSessionDraft = {
    ...previous,
    target: isChat ? 'chat' : 'project',
    preparedChatDirectory: isChat ? previous.preparedChatDirectory : null,
    selectedProjectId: projectId ?? selectedProjectId ?? previous.selectedProjectId,
    directoryOverride: isChat ? null : directory,
    hasLostWorktree: undefined,
  }
  useSessionUiStore.setState({ newSessionDraft: draft })
  applyDraftDefaults(draft, previous)
  writeLastDraftTarget({
    projectId: isChat ? null : draft.selectedProjectId,
    directory: draft.directoryOverride,
    target: draft.target,
  })
  goToDirectory(directory)
  // Half a message may wait there.
  if (isBlank) restoreDraftChoice()
}

/** Puts any fields into the draft; no choice to remember. */
export function overrideNewSessionDraftTarget(patch: Partial<NewSessionDraft>): void {
  const previous = useSessionUiStore.getState().newSessionDraft
  const draft = { ...previous, ...patch }
  useSessionUiStore.setState({ newSessionDraft: draft })
  applyDraftDefaults(draft, previous)
  goToDirectory(patch.directoryOverride)
}

type ResolvedWorktree = {
  projectId?: string
  bootstrapPendingDirectory?: string | null
  preserveDirectoryOverride?: boolean
  hasLostWorktree?: boolean
}

/** The worktree that the draft waits for is there, or has failed. */
export function resolvePendingDraftWorktreeTarget(
  requestId: string,
  directory: string | null,
  { projectId, bootstrapPendingDirectory, preserveDirectoryOverride = true, hasLostWorktree }: ResolvedWorktree = {},
): void {
  const { newSessionDraft: draft } = useSessionUiStore.getState()
  if (!draft.open || draft.pendingWorktreeRequestId !== requestId) return
  const pending = bootstrapPendingDirectory === undefined ? draft.bootstrapPendingDirectory : bootstrapPendingDirectory
  changeDraft({
    selectedProjectId: projectId ?? draft.selectedProjectId,
    directoryOverride: normalizeCandidatePath(directory),
    pendingWorktreeRequestId: null,
    bootstrapPendingDirectory: normalizeCandidatePath(pending),
    preserveDirectoryOverride,
    hasLostWorktree,
  })
}

export function setDraftBootstrapPendingDirectory(directory: string | null): void {
  changeOpenDraft({ bootstrapPendingDirectory: normalizeCandidatePath(directory) })
}

export function setDraftPreserveDirectoryOverride(preserveDirectoryOverride: boolean): void {
  changeOpenDraft({ preserveDirectoryOverride })
}

/** The user agrees to the folder that the draft went back to. */
export function acceptDraftDirectory(): void {
  changeOpenDraft({ hasLostWorktree: undefined })
}

export function setDraftPermissionMode(permissionMode: PermissionMode | undefined): void {
  changeOpenDraft({ permissionMode })
}

export function setDraftProjectContextPin(kind: 'note' | 'plan', id: string, isPinned: boolean): void {
  const { projectContextPins: pins = { notes: [], plans: [] } } = useSessionUiStore.getState().newSessionDraft
  const list = kind === 'note' ? 'notes' : 'plans'
  const changed = isPinned ? [...new Set([...pins[list], id])] : pins[list].filter((pinned) => pinned !== id)
  changeOpenDraft({ projectContextPins: { ...pins, [list]: changed } })
}
