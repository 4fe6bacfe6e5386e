import { normalizeCandidatePath } from '../../lib/paths'
import type { EditorFolder } from './editor-folders'
import { createProject, type ProjectRecord } from './project-records'

export type EditorProjects = { projects: ProjectRecord[]; activeProjectId: string }

/**
 * The folders of an editor's workspace as projects. The active folder is always among them; known records are taken as they
 * are. Null: there is no folder at all.
 */
export function projectsFromWorkspaceFolders(
  folders: readonly EditorFolder[],
  known: readonly ProjectRecord[],
  active: string | null | undefined,
): EditorProjects | null {
  const names = new Map<string, string>()
  for (const { name, path } of [...folders, { name: '', path: active }]) {
    const folder = normalizeCandidatePath(path)
    if (folder && !names.has(folder)) names.set(folder, name)
  }
  const projects: ProjectRecord[] = []
  for (const [path, name] of names) {
    projects.push(known.find((project) => project.path === path) ?? createProject(path, [...known, ...projects], name))
  }
  const activeProject = projects.find(({ path }) => path === normalizeCandidatePath(active)) ?? projects[0]
  return activeProject ? { projects, activeProjectId: activeProject.id } : null
}
