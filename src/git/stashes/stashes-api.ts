import { gitSuccessSchema } from '../../contract/git'
import { createdStashSchema, stashesSchema, type GitStash } from '../../contract/git-history'
import { callServer } from '../../runtime/call-server'
import { changeRepository } from '../api/change-repository'

export async function getStashes(directory: string): Promise<GitStash[]> {
  return (await callServer('/api/git/stashes', stashesSchema, { directory })).stashes
}

/** Answers the commit of the stash, or null when there was nothing to stash. */
export async function createStash(directory: string, message?: string): Promise<string | null> {
  return (await changeRepository('stashes', createdStashSchema, { directory, body: { message: message?.trim() || undefined } })).commit
}

/** "pop" drops the stash when all of it came back. */
export async function changeStash(directory: string, action: 'apply' | 'pop' | 'drop', commit: string): Promise<void> {
  await changeRepository(`stashes/${action}`, gitSuccessSchema, { directory, body: { commit } })
}
