import { useEffect, useLayoutEffect } from 'react'
import type { SessionRecord } from '../../../runtime/opencode/records'
import { isInChatDirectory } from '../../../sessions/directories/chat-directories'
import { onSessionStarted } from '../../../sessions/drafts/started-sessions'
import { findProjectForDirectory } from '../../../sessions/projects/find-project'
import { useProjectsStore } from '../../../sessions/projects/projects-store'
import { useSessionUiStore } from '../../../sessions/session-ui-store'
import type { SidebarRowModel } from '../../model/sidebar-row'
import { unfold } from '../../project-view-store'
import { revealRow } from './row-frames'

/** What the user has just started must not hide in something that they folded away before. */
function unfoldAround({ directory }: Pick<SessionRecord, 'directory'>): void {
  if (isInChatDirectory(directory)) return unfold({ activity: 'chats' })
  const { availableWorktreesByProject } = useSessionUiStore.getState()
  const owner = findProjectForDirectory(useProjectsStore.getState().projects, availableWorktreesByProject, directory)
  if (!owner) return
  const { project, kind, scopeDirectory } = owner
  unfold({ project: project.id, group: kind === 'worktree' ? `${project.id}:worktree:${scopeDirectory}` : undefined })
}

/** Brings the session on screen into sight when it was opened elsewhere. Answers its row, which has to be mounted for that. */
export function useRevealedSession({ selectionEntries }: SidebarRowModel, scrollElement: HTMLElement | null): string | undefined {
  useEffect(() => onSessionStarted(unfoldAround), [])
  const currentId = useSessionUiStore((state) => state.currentSessionId)
  const rowKey = currentId ? selectionEntries.find(({ id }) => id === currentId)?.rowKey : undefined
  useLayoutEffect(() => {
    // Whoever is in the list sees what they press, and it must not move.
    if (rowKey && scrollElement && !scrollElement.matches(':hover, :focus-within')) revealRow(scrollElement, rowKey)
  }, [rowKey, scrollElement])
  return rowKey
}
