import { opencodeClient } from '../runtime/opencode/client'
import { useDirectoryStore } from '../sessions/directories/directory-store'
import { useProjectsStore } from '../sessions/projects/projects-store'

/** The folder whose configuration is meant when nobody names one. Null: the user's own. */
export function resolveConfigDirectory(): string | null {
  return useProjectsStore.getState().getActiveProject()?.path.trim() || currentDirectory()
}

/** The folder that the window shows: it comes first when everything is read again. */
export function resolveRefreshDirectory(): string | null {
  return currentDirectory() ?? (useDirectoryStore.getState().currentDirectory || null)
}

/** Left out: the folder above. Null and blank: none. */
export function directoryOrDefault(directory: string | null | undefined): string | null {
  return directory === undefined ? resolveConfigDirectory() : directory?.trim() || null
}

/** The folder that OpenCode's client works in. */
export function currentDirectory(): string | null {
  return opencodeClient.getDirectory()?.trim() || null
}
