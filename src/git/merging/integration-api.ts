/*
 * Calls the server about carrying commits from a source branch to a target branch. The query goes
 * straight to `callServer`; what changes something goes through `changeRepository`. A cherry-pick
 * that waits in a folder of its own is continued or aborted with that folder in the body, while
 * the outer `directory` tells which repository is addressed.
 */
import { gitSuccessSchema } from '../../contract/git'
import { integrationResultSchema, integrationSchema, type Integration, type IntegrationResult } from '../../contract/git-history'
import { callServer } from '../../runtime/call-server'
import { changeRepository } from '../api/change-repository'

type Branches = { sourceBranch: string; targetBranch: string }

export function getIntegration(directory: string, query: Branches): Promise<Integration> {
  return callServer('/api/git/integration', integrationSchema, { directory, query })
}

export function integrateCommits(directory: string, body: Branches & { commits: string[] }): Promise<IntegrationResult> {
  return changeRepository('integration', integrationResultSchema, { directory, body })
}

/** `pickDirectory`: the folder in which the cherry-pick waits. */
export function continueIntegration(directory: string, pickDirectory: string): Promise<IntegrationResult> {
  return changeRepository('integration/continue', integrationResultSchema, { directory, body: { directory: pickDirectory } })
}

/**
 * Both folders are plain strings, so mixing up their order would still compile.
 */
export async function abortIntegration(directory: string, pickDirectory: string): Promise<void> {
  await changeRepository('integration/abort', gitSuccessSchema, { directory, body: { directory: pickDirectory } })
}
