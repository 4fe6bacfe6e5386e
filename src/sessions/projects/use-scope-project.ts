/*
 * Gathers what decides the project of a folder from two stores and the chats root, and leaves the
 * decision to `resolveScopeProject`.
 */
import { useMemo } from 'react'
import { useChatsRoot } from '../chat-scope'
import { useProjectsStore } from './projects-store'
import { resolveScopeProject, type ScopeProject } from '../directories/session-scope'
import { useSessionUiStore } from '../session-ui-store'

/** The project whose notes, to-dos and memory belong to the folder. */
export function useScopeProject(directory: string | null | undefined): ScopeProject | null {
  const projects = useProjectsStore((state) => state.projects)
  const activeProjectId = useProjectsStore((state) => state.activeProjectId)
  const worktreesByProject = useSessionUiStore((state) => state.availableWorktreesByProject)
  // The draft's fields are picked one by one: an object built in a selector would be new at each
  // reading and count as a change.
  const chatDraftOpen = useSessionUiStore((state) => state.newSessionDraft.open)
  const chatDraftTarget = useSessionUiStore((state) => state.newSessionDraft.target)
  const chatsRoot = useChatsRoot()
  // Whatever else the decision comes to need must also join the dependencies, or the answer goes
  // stale.
  return useMemo(() => {
    const draft = { chatDraftOpen, chatDraftTarget }
    return resolveScopeProject({ projects, worktreesByProject, directory, activeProjectId, chatsRoot, ...draft })
  }, [projects, worktreesByProject, directory, activeProjectId, chatDraftOpen, chatDraftTarget, chatsRoot])
}
