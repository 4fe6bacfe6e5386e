import { normalizePath } from '../../lib/paths'
import { onRuntimeEndpointChanged } from '../../runtime/endpoint'
import { createQuestion } from '../../ui/dialogs/question'
import { loadRemotes } from '../network/run-transfer'
import { useGitStore } from '../state/git-store'
import type { SyncTargets } from './sync-plan'
import { rememberTargets } from './use-sync-plan'

export type TargetsRequest = {
  directory: string
  /** The one that was checked out when somebody asked. */
  branch: string
  action: 'push' | 'sync'
  /** The remote that has just refused the branch. */
  refusedBy?: string
}

/** The window has one dialog for it. */
export const targetsQuestion = createQuestion<TargetsRequest, SyncTargets | null>(null)

onRuntimeEndpointChanged(() => targetsQuestion.answer(null))

/** Where the commits of the branch that is checked out go, and for a sync where others come from. Null: the user has changed their mind. */
export async function askForTargets(path: string, request: Omit<TargetsRequest, 'directory' | 'branch'>): Promise<SyncTargets | null> {
  const directory = normalizePath(path)
  const status = useGitStore.getState().directories.get(directory)?.status
  // One may just have been added in a terminal, such as the fork for a branch that was refused.
  await loadRemotes(directory)
  const chosen = status ? await targetsQuestion.ask({ ...request, directory, branch: status.current }) : null
  if (status && chosen) rememberTargets(directory, status, chosen)
  return chosen
}
