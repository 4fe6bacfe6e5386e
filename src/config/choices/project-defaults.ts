import { normalizeCandidatePath } from '../../lib/paths'
import { isInChatDirectory } from '../../sessions/directories/chat-directories'
import { findProjectForDirectory } from '../../sessions/projects/find-project'
import { useProjectsStore } from '../../sessions/projects/projects-store'
import { useSessionUiStore } from '../../sessions/session-ui-store'
import { useConfigStore } from '../config-store'
import type { ProjectDefaults } from './default-selection'

function findProject(directory: string) {
  const { availableWorktreesByProject } = useSessionUiStore.getState()
  return findProjectForDirectory(useProjectsStore.getState().projects, availableWorktreesByProject, directory)?.project
}

/** A window can start in the folder: it belongs to a project, or to the chats without one. */
export function isConfigDirectory(directory: string): boolean {
  return findProject(directory) !== undefined || isInChatDirectory(directory)
}

/** Agent, model and variant that the project of a folder prefers. */
export function getProjectDefaults(directory: string | null | undefined): ProjectDefaults {
  const path = normalizeCandidatePath(directory)
  if (!path || isChatDraft(path)) return {}
  const { defaultAgent, defaultModel, defaultVariant } = findProject(path) ?? {}
  return {
    projectDefaultAgent: defaultAgent?.trim() || undefined,
    projectDefaultModel: defaultModel?.trim() || undefined,
    projectDefaultVariant: defaultVariant?.trim() || undefined,
  }
}

/** A chat without a project is being begun while the window still shows the folder of one. */
function isChatDraft(path: string): boolean {
  const { currentSessionId, newSessionDraft } = useSessionUiStore.getState()
  const isBegun = !currentSessionId && newSessionDraft.open && newSessionDraft.target === 'chat'
  return isBegun && path === useConfigStore.getState().activeDirectoryKey
}
