import type { ForProject } from '../../../../config/catalogues/for-project'
import type { ProjectRecord } from '../../../../sessions/projects/project-records'
import { useProjectsStore } from '../../../../sessions/projects/projects-store'
import { chooseSettingsProject } from '../settings-directory'

/** Where a new item will be kept. */
export type NewItemPlace<Own extends string> = {
  scope: Own | 'project'
  /** The project that is or can be chosen. */
  project: ProjectRecord | null
  /** Whose names, agents and models count for it. */
  directory: string | null
}

type PlacedDraft = ForProject & { scope?: string }

/** A draft stays with the project that was chosen for it, whichever one is shown by now. When that is closed, it is the user's own. */
export function findNewItemPlace<Own extends string>(
  draft: PlacedDraft | null,
  own: Own,
  shown: ProjectRecord | null,
  projects: readonly ProjectRecord[],
): NewItemPlace<Own> {
  const chosen = draft?.scope === 'project' ? projects.find(({ path }) => path === draft.projectPath) : undefined
  const project = chosen ?? shown
  return { scope: chosen ? 'project' : own, project, directory: project?.path ?? null }
}

/** `own`: what the store calls the user's own configuration. `shown`: the project that the page shows. */
export function useNewItemPlace<Own extends string>(draft: PlacedDraft | null, own: Own, shown: ProjectRecord | null): NewItemPlace<Own> {
  return findNewItemPlace(
    draft,
    own,
    shown,
    useProjectsStore((state) => state.projects),
  )
}

/** At the press of "Create": the settings go to the project that gets the item, so that it is found in the list. */
export function showNewItemPlace({ scope, project }: NewItemPlace<string>): void {
  if (scope === 'project' && project) chooseSettingsProject(project.id)
}
