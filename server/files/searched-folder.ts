import type { Stats } from 'node:fs'
import { stat } from 'node:fs/promises'
import { homedir } from 'node:os'
import { requestDirectory } from '../http/directory'
import { findInWorkspace } from './access'
import { isMissing, refusal } from './file-failures'
import { readPath } from './paths'
import type { Workspace } from './workspace'

/** The folder a call is about. "~" stands for home. */
export function readDirectory(request: Request): string | null {
  const directory = requestDirectory(request)
  return directory === null ? null : readPath(directory.replace(/^~(?=\/|$)/, () => homedir()))
}

/** The folder of the workspace in which a call searches: the named one, else that of the request, else the current one. */
export async function findSearchedFolder(workspace: Workspace, named: string | Request): Promise<string> {
  const path = typeof named === 'string' ? readPath(named) : (readDirectory(named) ?? workspace.currentDirectory())
  await refuseUnlessFolder(await findInWorkspace(workspace, path))
  return path
}

export async function refuseUnlessFolder(path: string): Promise<Stats> {
  const stats = await stat(path).catch((error) => {
    throw isMissing(error) ? refusal('not-found', 'Directory not found') : error
  })
  if (!stats.isDirectory()) throw refusal('not-directory')
  return stats
}
