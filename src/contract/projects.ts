import { z } from 'zod'
import { toBase64Url } from '../lib/base64url'
import { normalizePath } from '../lib/paths'
import { projectRecord } from './settings'

// The calls below /api/projects/{projectId}.

/**
 * The id under which windows and server speak of the project in this folder. The path must be normalised. Only letters,
 * digits, "-" and "_": it goes into addresses and file names as it is.
 */
export function projectIdForPath(path: string): string {
  return toBase64Url(new TextEncoder().encode(path))
}

/** The project under which chats without a project are grouped. */
export const chatsProjectId = 'morvalen:chats'

/** Types that a user may choose as icon. */
export const projectIconTypes = ['image/png', 'image/jpeg', 'image/svg+xml'] as const
export type ProjectIconType = (typeof projectIconTypes)[number]

export const maxProjectIconBytes = 5 * 1024 * 1024

/** PUT .../icon: an image of one of the types above, as base64. */
export const projectIconRequest = z.object({ dataUrl: z.string() })

/** POST .../icon/discover: looks for an icon in the project. `force`: also when the user has chosen one. */
export const discoverProjectIconRequest = z.object({ force: z.boolean() })

/** What every change of an icon answers. `settings` is the whole settings record. */
export const projectIconAnswer = z.object({
  settings: z.record(z.string(), z.unknown()).optional(),
  /** The user's own icon was left alone. */
  skipped: z.boolean().optional(),
  /** Why no icon was found. */
  reason: z.string().optional(),
})
export type ProjectIconAnswer = z.output<typeof projectIconAnswer>

// ---- the list of projects

const fields = z.record(z.string(), z.unknown())

/** Several windows change the list at the same time, so none of them writes all of it. A project that is gone is left alone. */
const projectsChangeSchema = z.discriminatedUnion('type', [
  z.object({ type: z.literal('add'), project: projectRecord }),
  z.object({ type: z.literal('edit'), id: z.string(), set: fields, unset: z.array(z.string()) }),
  z.object({ type: z.literal('remove'), id: z.string() }),
  z.object({ type: z.literal('sort'), ids: z.array(z.string()) }),
  z.object({ type: z.literal('activate'), id: z.string().nullable() }),
])
export type ProjectsChange = z.output<typeof projectsChangeSchema>

/** POST /api/projects/changes. They are made in their order, and making one again changes nothing. */
export const projectsChangesRequest = z.object({ changes: z.array(projectsChangeSchema) })

type ProjectsState<Project> = { projects: readonly Project[]; activeProjectId: string | null }

export function applyProjectsChanges<Project extends { path: string }>(
  state: ProjectsState<Project>,
  changes: readonly ProjectsChange[],
): ProjectsState<Project> {
  return changes.reduce(applyChange, state)
}

function applyChange<Project extends { path: string }>(
  { projects, activeProjectId }: ProjectsState<Project>,
  change: ProjectsChange,
): ProjectsState<Project> {
  const idOf = ({ path }: { path: string }) => projectIdForPath(normalizePath(path))
  switch (change.type) {
    case 'add': {
      const isKnown = projects.some((project) => idOf(project) === idOf(change.project))
      return { projects: isKnown ? projects : [...projects, change.project as unknown as Project], activeProjectId }
    }
    case 'edit': {
      const edit = (project: Project) => {
        const kept = Object.entries(project).filter(([field]) => !change.unset.includes(field))
        return { ...Object.fromEntries(kept), ...change.set, path: project.path } as Project
      }
      return { projects: projects.map((project) => (idOf(project) === change.id ? edit(project) : project)), activeProjectId }
    }
    case 'remove': {
      const left = projects.filter((project) => idOf(project) !== change.id)
      return { projects: left, activeProjectId: activeProjectId !== change.id ? activeProjectId : left[0] ? idOf(left[0]) : null }
    }
    case 'sort': {
      // Projects that this window did not know of keep their places.
      const sorted = change.ids.flatMap((id) => projects.find((project) => idOf(project) === id) ?? [])
      const places = new Set(sorted)
      const next = sorted.values()
      return { projects: projects.map((project) => (places.has(project) ? next.next().value! : project)), activeProjectId }
    }
    case 'activate': {
      const isThere = change.id === null || projects.some((project) => idOf(project) === change.id)
      return { projects, activeProjectId: isThere ? change.id : activeProjectId }
    }
  }
}
