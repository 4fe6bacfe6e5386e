import { gitSuccessSchema } from '../../contract/git'
import { integrationResultSchema, integrationSchema, type Integration, type IntegrationResult } from '../../contract/git-history'
import { callServer } from '../../runtime/call-server'
import { changeRepository } from '../api/change-repository'

type Branches = { sourceBranch: string; targetBranch: string }

export function getIntegration(directory: string, query: Branches): Promise<Integration> {
  return callServer('/api/git/integration', integrationSchema, { directory, query, failure: 'Failed to compare the branches' })
}

export function integrateCommits(directory: string, body: Branches & { commits: string[] }): Promise<IntegrationResult> {
  return changeRepository('integration', integrationResultSchema, { directory, body, failure: 'Failed to move the commits' })
}

/** `pickDirectory`: the folder in which the cherry-pick waits. */
export function continueIntegration(directory: string, pickDirectory: string): Promise<IntegrationResult> {
  const call = { directory, body: { directory: pickDirectory }, failure: 'Failed to continue' }
  return changeRepository('integration/continue', integrationResultSchema, call)
}

export async function abortIntegration(directory: string, pickDirectory: string): Promise<void> {
  await changeRepository('integration/abort', gitSuccessSchema, { directory, body: { directory: pickDirectory }, failure: 'Failed to abort' })
}
