import { join, relative } from 'node:path'
import { chatsProjectId, projectIdForPath } from '../../src/contract/projects'
import { spaceIdOfDirectory } from '../../src/contract/space-folders'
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
  return (
    findProjectPlace(services, projectId) ?? {
      id: projectId,
      path: normalizePath((await waitForProject(services.settings, projectId)).path),
    }
  )
}

/** The project that a folder belongs to, which may be a worktree or an isolated space of it. Null: none that is open. */
export async function findProjectOfFolder(
  { settings, workspace, spaces, worktrees }: Needs & Pick<Services, 'spaces' | 'worktrees'>,
  named: string,
): Promise<ProjectPlace | null> {
  const spaceId = spaceIdOfDirectory(named)
  const folder = spaceId === null ? named : spaces.projectOf(spaceId)
  if (!folder) return null
  if (isSameOrBelow(folder, workspace.chatsRoot)) return { id: chatsProjectId, path: workspace.chatsRoot }
  const projects = readProjects(settings).map(({ path }) => normalizePath(path))
  const path =
    findAround(
      folder,
      projects.map((project) => [project, project]),
    ) ?? (await findBehindLinks(folder, projects, worktrees))
  return path === undefined ? null : { id: projectIdForPath(path), path }
}

type Places = readonly (readonly [project: string, place: string])[]

/** `places`: each project with where it lies. The innermost one counts. */
function findAround(folder: string, places: Places): string | undefined {
  const around = places.filter(([, place]) => isSameOrBelow(folder, place))
  return around.toSorted(([, one], [, other]) => other.length - one.length)[0]?.[0]
}

/** The folder and the projects may be named by way of links. */
async function findBehindLinks(folder: string, projects: readonly string[], worktrees: Services['worktrees']): Promise<string | undefined> {
  const resolve = (path: string) => resolveLinks(path).catch(() => path)
  const [place, ...places] = await Promise.all([folder, ...projects].map(resolve))
  const named = projects.map((project, index) => [project, places[index]!] as const)
  return findAround(place!, named) ?? (await findInOtherCheckout(place!, named, worktrees.madeFor(place!)))
}

/**
 * A worktree lies elsewhere, but belongs to the project with the same place in the checkout that it was made from, or in the main one, or
 * else in another: a bare clone has no main one, and its worktrees are made in terminals.
 */
async function findInOtherCheckout(place: string, projects: Places, madeFor: string | undefined): Promise<string | undefined> {
  const find = (folder: string | undefined) => (folder === undefined ? null : findCheckout(folder).catch(() => null))
  const checkout = await find(place)
  if (!checkout || checkout.ownData === checkout.sharedData) return undefined
  const listed = await rememberWorktrees(checkout).catch(() => [])
  // Any folder may say that it is a worktree. Only the repository itself can tell.
  if (!listed.some(({ path }) => path === checkout.root)) return undefined
  const others = await Promise.all([madeFor, listed[0]!.path, ...projects.map(([, path]) => path)].map(find))
  return others
    .filter((other) => other?.sharedData === checkout.sharedData)
    .map((other) => findAround(join(other!.root, relative(checkout.root, place)), projects))
    .find((project) => project !== undefined)
}
