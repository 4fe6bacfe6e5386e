import { spaceIdOfDirectory } from '../../contract/space-folders'
import { normalizeCandidatePath } from '../../lib/paths'
import { chatsProjectId } from '../directories/chat-directories'
import { findProjectForDirectory } from '../projects/find-project'
import type { LastDraftTarget } from './last-draft-target'
import type { ProjectRecord } from '../projects/projects-store'
import type { NewSessionDraft } from '../session-ui-store'
import type { WorktreesByProject } from '../worktrees/worktree-records'

/** What whoever opens a draft says of its place. */
export type DraftWish = {
  /** The application opens the draft by itself. */
  automatic?: boolean
  target?: NewSessionDraft['target']
  selectedProjectId?: string | null
  directoryOverride?: string | null
  /** The folder of the session that the draft comes after, or whose place it takes. */
  follows?: string | null
}

export type DraftSurroundings = {
  projects: readonly ProjectRecord[]
  activeProjectId: string | null
  worktrees: WorktreesByProject
  /** The folder that the window shows. */
  currentDirectory: string | null
  lastTarget: LastDraftTarget | null
  /** The window belongs to an editor, which knows only its own folders. */
  isInEditor: boolean
  isChatFolder(path: string | null): boolean
}

export type DraftTarget = {
  target: NewSessionDraft['target']
  project: ProjectRecord | null
  directory: string | null
  /** Nobody chose the chat: the folder on screen belongs to nothing, or there is no project. That is nothing to remember. */
  isStray: boolean
}

/** Where a new session goes when nobody says it, or not all of it. */
export function chooseDraftTarget(wish: DraftWish, surroundings: DraftSurroundings): DraftTarget {
  const { projects, activeProjectId, worktrees, isChatFolder } = surroundings
  const active = projects.find(({ id }) => id === activeProjectId)
  // On a device that is new here the user goes on where they were on another one.
  const lastTarget = surroundings.lastTarget ?? (active ? { projectId: active.id, directory: active.path, target: 'project' } : null)
  const ownerOf = (directory: string | null) => findProjectForDirectory(projects, worktrees, directory)?.project ?? null
  const unlessChat = (directory: string | null | undefined) => {
    const folder = normalizeCandidatePath(directory)
    return isChatFolder(folder) ? null : folder
  }
  const requested = unlessChat(wish.directoryOverride)
  const current = unlessChat(surroundings.currentDirectory)
  const remembered = projects.find(({ id }) => id === lastTarget?.projectId) ?? ownerOf(lastTarget?.directory ?? null)
  const isOpenWish = !wish.target && wish.directoryOverride === undefined && !wish.selectedProjectId
  const isStray = isOpenWish && !wish.automatic && current !== null && !ownerOf(current)

  const wished = projects.find(({ id }) => id === wish.selectedProjectId) ?? null
  const followed = surroundings.isInEditor ? null : normalizeCandidatePath(wish.follows)
  if (followed) {
    const project = isChatFolder(followed) ? null : (wished ?? ownerOf(followed))
    if (project) return { target: 'project', project, directory: followed, isStray: false }
    if (spaceIdOfDirectory(followed)) return unlisted(followed)
    return { target: 'chat', project: null, directory: null, isStray: !isChatFolder(followed) }
  }

  if (isStray && spaceIdOfDirectory(current)) return unlisted(current)

  const target = chooseKind()
  if (target === 'chat') return { target, project: null, directory: null, isStray: isStray || projects.length === 0 }
  const project = wished ?? chooseProject()
  const directory = requested ?? wished?.path ?? current ?? unlessChat(lastTarget?.directory) ?? project?.path
  return { target, project, directory: normalizeCandidatePath(directory), isStray: false }

  /** An isolated space that this window has not heard of yet. A chat in its place would work on the user's own machine. */
  function unlisted(directory: string | null): DraftTarget {
    return { target: 'project', project: null, directory, isStray: true }
  }

  function chooseKind(): NewSessionDraft['target'] {
    if (surroundings.isInEditor) return 'project'
    if (wish.target) return wish.target
    if (wish.selectedProjectId) return wish.selectedProjectId === chatsProjectId ? 'chat' : 'project'
    // Null asks for a project, too: for whichever is at hand.
    if (wish.directoryOverride !== undefined && (requested || !normalizeCandidatePath(wish.directoryOverride))) return 'project'
    return isOpenWish && lastTarget?.target === 'project' && remembered && !isStray ? 'project' : 'chat'
  }

  function chooseProject(): ProjectRecord | null {
    if (requested) return ownerOf(requested)
    if (current) return ownerOf(current)
    return remembered ?? active ?? (activeProjectId === null ? (projects[0] ?? null) : null)
  }
}
