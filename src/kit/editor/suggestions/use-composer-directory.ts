import { createContext, useContext } from 'react'
import { useChatScope } from '../../../sessions/chat-scope'
import { useChatDirectory } from '../../../sessions/directories/chat-directory'
import { useDirectoryStore } from '../../../sessions/directories/directory-store'
import { useGlobalSessions } from '../../../sessions/lists/global-sessions'
import { useProjectsStore } from '../../../sessions/projects/projects-store'
import { getAuthoritativeSessionDirectory } from '../../../sessions/directories/session-directory'
import { useSessionUiStore } from '../../../sessions/session-ui-store'
import { folderInWorktree } from '../../../sessions/worktrees/worktree-records'
import { useWorktreeAttachmentStore, worktreeAttachmentDirectory } from '../../../sessions/worktrees/worktree-attachment-store'

/** Given around a field that is about another folder than the chat. */
export const SuggestionDirectoryContext = createContext<string | null>(null)

/** The folder whose commands and skills a field offers. */
export function useSuggestionDirectory(): string | undefined {
  const chatDirectory = useChatDirectory()
  return useContext(SuggestionDirectoryContext) ?? chatDirectory
}

/** The folder that mentioned files are looked for in. Never the one that a chat without a project is about to get. */
export function useComposerDirectory(): string | undefined {
  const given = useContext(SuggestionDirectoryContext)
  const { sessionId } = useChatScope()
  const attached = useWorktreeAttachmentStore((state) => sessionId && worktreeAttachmentDirectory(state.attachments.get(sessionId)))
  const worktree = useSessionUiStore((state) => {
    const tie = sessionId && state.worktreeMetadata.get(sessionId)
    return tie && folderInWorktree(tie)
  })
  const listed = useGlobalSessions(() => sessionId && getAuthoritativeSessionDirectory(sessionId))
  const drafted = useSessionUiStore(({ newSessionDraft: draft }) => {
    return draft.open && (draft.bootstrapPendingDirectory || draft.directoryOverride)
  })
  const project = useProjectsStore(({ projects, activeProjectId }) => projects.find(({ id }) => id === activeProjectId)?.path)
  const current = useDirectoryStore((state) => state.currentDirectory)
  return given || listed || attached || worktree || drafted || project || current || undefined
}
