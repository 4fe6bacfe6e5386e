import { join, relative } from 'node:path'
import { chatsProjectId, projectIdForPath } from '../../src/contract/projects'
import { normalizePath } from '../../src/lib/paths'
import { isSameOrBelow, resolveLinks } from '../files/paths'
import { findCheckout } from '../git/checkout'
import { rememberWorktrees } from '../git/repository'
import type { Services } from '../services'
import { readProjects, waitForProject } from './known-projects'

export type ProjectPlace = { id: string; path: string }

/** Chats without a project count as one, too. Rejects when there is no such project. */
export async function requireProject({ settings, workspace }: Pick<Services, 'settings' | 'workspace'>, projectId: string): Promise<ProjectPlace> {
  if (projectId === chatsProjectId) return { id: projectId, path: workspace.chatsRoot }
  return { id: projectId, path: normalizePath((await waitForProject(settings, projectId)).path) }
}

/** The project that a folder belongs to, which may be a worktree of it. Null: none that is open. */
export async function findProjectOfFolder({ settings, workspace }: Pick<Services, 'settings' | 'workspace'>, folder: string): Promise<ProjectPlace | null> {
  if (isSameOrBelow(folder, workspace.chatsRoot)) return { id: chatsProjectId, path: workspace.chatsRoot }
  const projects = readProjects(settings).map(({ path }) => normalizePath(path))
  const findAround = (place: string) => {
    return projects.filter((path) => isSameOrBelow(place, path)).toSorted((one, other) => other.length - one.length)[0]
  }
  const path = findAround(folder) ?? findAround((await placeInMainCheckout(folder)) ?? '')
  return path ? { id: projectIdForPath(path), path } : null
}

async function placeInMainCheckout(folder: string): Promise<string | null> {
  const checkout = await findCheckout(folder).catch(() => null)
  if (!checkout || checkout.ownData === checkout.sharedData) return null
  const [main] = await rememberWorktrees(checkout).catch(() => [])
  return main ? join(main.path, relative(checkout.root, await resolveLinks(folder))) : null
}
