import type { Context } from 'hono'
import { dirname } from 'node:path'
import { refusal } from './file-failures'
import { outsideFileGrants } from './grants'
import { readPath, resolveLinks } from './paths'
import type { Workspace } from './workspace'

/** Where this path leads, when that lies in the workspace. */
export async function findInWorkspace(workspace: Workspace, path: string): Promise<string> {
  const place = await resolveLinks(path).catch((error) => refuseUnresolved(workspace, path, error))
  if (!(await workspace.contains(place))) throw refusal('outside-workspace')
  return place
}

/** Finds the place of a path that is to be written or deleted. */
export async function findToChange(workspace: Workspace, path: string): Promise<string> {
  const place = await findInWorkspace(workspace, path)
  if (!(await workspace.mayChange(place))) throw refusal('outside-workspace')
  return place
}

/** The file a read call names, with what lets it look outside the workspace. */
export async function findReadableFile(workspace: Workspace, { req: request }: Context): Promise<string> {
  const path = readPath(request.query('path'))
  if (request.query('allowOutsideWorkspace') === 'true') return resolveLinks(path)
  const granted = outsideFileGrants.find(request.query('outsideFileGrant') ?? '')
  if (granted !== null && granted === (await resolveLinks(path).catch(() => null))) return granted
  return findInWorkspace(workspace, path)
}

/** The way to this path is locked or endless. Only inside the workspace may the caller learn that much. */
async function refuseUnresolved(workspace: Workspace, path: string, error: unknown): Promise<never> {
  for (let folder = dirname(path); folder !== dirname(folder); folder = dirname(folder)) {
    if (await workspace.contains(folder)) throw error
  }
  throw refusal('outside-workspace')
}
