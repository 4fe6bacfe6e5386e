import { join, relative } from 'node:path'
import { chatsProjectId, projectIdForPath } from '../../src/contract/projects'
import { normalizePath } from '../../src/lib/paths'
import { isSameOrBelow, resolveLinks } from '../files/paths'
import { findCheckout } from '../git/checkout'
import { rememberWorktrees } from '../git/repository'
import type { Services } from '../services'
import { findProject, readProjects, waitForProject } from './known-projects'

export type ProjectPlace = { id: string; path: string }

type Needs = Pick<Services, 'settings' | 'workspace'>

/** Chats without a project count as one, too. Null: it is not open. */
export function findProjectPlace({ settings, workspace }: Needs, projectId: string): ProjectPlace | null {
  if (projectId === chatsProjectId) return { id: projectId, path: workspace.chatsRoot }
  const project = findProject(settings, projectId)
  return project ? { id: projectId, path: normalizePath(project.path) } : null
}

/** For a call of a window, which may be ahead of its own settings. Rejects when there is no such project. */
export async function requireProject(services: Needs, projectId: string): Promise<ProjectPlace> {
  return findProjectPlace(services, projectId) ?? { id: projectId, path: normalizePath((await waitForProject(services.settings, projectId)).path) }
}

/** The project that a folder belongs to, which may be a worktree of it. Null: none that is open. */
export async function findProjectOfFolder({ settings, workspace }: Needs, folder: string): Promise<ProjectPlace | null> {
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
