import { create } from 'zustand'
import { useProjectsStore, type ProjectRecord, type ProjectsState } from '../../../sessions/projects/projects-store'

// Agents, commands, skills and MCP servers are those of the user and of one project. Which project that is, the settings pages choose
// together, apart from the one that the window works in.

/** The choice counts until the window goes on to another project. */
type Choice = { projectId: string; activeProjectId: string | null }

const useChoice = create<{ choice: Choice | null }>(() => ({ choice: null }))

function findShown({ projects, activeProjectId }: ProjectsState, choice: Choice | null): ProjectRecord | null {
  const chosen = choice?.activeProjectId === activeProjectId ? projects.find(({ id }) => id === choice.projectId) : undefined
  return chosen ?? projects.find(({ id }) => id === activeProjectId) ?? projects[0] ?? null
}

/** The project that the selector shows; null when there is none. */
export function useSettingsProject(): ProjectRecord | null {
  const choice = useChoice((state) => state.choice)
  return useProjectsStore((state) => findShown(state, choice))
}

/** The folder of the project. Null, with no project, means the user's own configuration in all calls of the stores. */
export function useSettingsDirectory(): string | null {
  return useSettingsProject()?.path ?? null
}

/** The folder of the project, for use outside views. */
export function getSettingsDirectory(): string | null {
  return findShown(useProjectsStore.getState(), useChoice.getState().choice)?.path ?? null
}

export function chooseSettingsProject(projectId: string): void {
  useChoice.setState({ choice: { projectId, activeProjectId: useProjectsStore.getState().activeProjectId } })
}
