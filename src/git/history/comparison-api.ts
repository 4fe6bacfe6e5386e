import { branchBaseSchema, rangeFilesSchema, type RangeFiles } from '../../contract/git-history'
import { callServer } from '../../runtime/call-server'

/** `bases`: a branch, or all that is known of it here and on its remote. Without a `head` also what isn't committed yet. */
export function getRangeFiles(directory: string, bases: readonly string[], head?: string): Promise<RangeFiles> {
  return callServer('/api/git/range-files', rangeFilesSchema, { directory, query: { base: bases.join(' '), head } })
}

/** The name of the branch that another one was made from, where git remembers. */
export async function fetchBranchCreatedFromBase(directory: string, branch: string): Promise<string | null> {
  return (await callServer('/api/git/branch-base', branchBaseSchema, { directory, query: { branch } })).base
}
