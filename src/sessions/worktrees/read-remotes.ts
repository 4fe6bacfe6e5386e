/*
 * Asks the server for a folder's git remotes and hands back the list from its answer.
 */
import { gitRemotesSchema, type GitRemote } from '../../contract/git-network'
import { callServer } from '../../runtime/call-server'

export async function getGitRemotes(directory: string): Promise<GitRemote[]> {
  return (await callServer('/api/git/remotes', gitRemotesSchema, { directory })).remotes
}
