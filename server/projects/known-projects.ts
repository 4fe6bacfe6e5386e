import { applyProjectsChanges, projectIdForPath, type ProjectsChange } from '../../src/contract/projects'
import { readSetting } from '../../src/contract/settings'
import { normalizePath } from '../../src/lib/paths'
import { HttpFailure } from '../http/failure'
import type { SettingsFile } from '../settings/settings-file'

// The projects that the settings name.

export const readProjects = (settings: SettingsFile) => readSetting(settings.read(), 'projects') ?? []

/** Ids follow from paths; what is stored as id is not looked at. */
const idOf = ({ path }: { path: string }) => projectIdForPath(normalizePath(path))

export function findProject(settings: SettingsFile, projectId: string) {
  const project = readProjects(settings).find((known) => idOf(known) === projectId)
  return project && { ...project, id: projectId }
}

export function changeProjects(settings: SettingsFile, changes: readonly ProjectsChange[]): Promise<void> {
  return settings.change((stored) => {
    const before = { projects: readSetting(stored, 'projects') ?? [], activeProjectId: readSetting(stored, 'activeProjectId') ?? null }
    return applyProjectsChanges(before, changes)
  })
}

const settingsDelay = 2_000

/** A project that a window has just added comes with its next settings, a moment later. */
export async function waitForProject(settings: SettingsFile, projectId: string) {
  if (!findProject(settings, projectId)) {
    await new Promise<void>((resolve) => {
      const timer = setTimeout(finish, settingsDelay)
      const forget = settings.onChange(() => {
        if (findProject(settings, projectId)) finish()
      })
      function finish() {
        clearTimeout(timer)
        forget()
        resolve()
      }
    })
  }
  const project = findProject(settings, projectId)
  if (!project) throw new HttpFailure(404, 'There is no such project.', { code: 'gone' })
  return project
}
