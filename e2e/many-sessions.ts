import { mkdir, realpath } from 'node:fs/promises'
import { join } from 'node:path'
import { projectIdForPath } from '../src/contract/projects'
import type { Workspace } from './workspace'

export type FilledProject = { id: string; path: string; sessionIds: string[] }

const topics = ['Retry failed uploads', 'Document the storage layer', 'Rename the region setting', 'Dark mode for the calendar']

/**
 * Gives the server the projects "project-1", "project-2" ... in place of its own, with so many sessions among them. Their titles
 * end in "<project>.<number>"; the highest number is the newest.
 */
export async function fillWorkspace(workspace: Workspace, counts: { projects: number; sessions: number }): Promise<FilledProject[]> {
  const projects = await Promise.all(
    Array.from({ length: counts.projects }, async (_, index) => {
      const folder = join(workspace.home, `project-${index + 1}`)
      await mkdir(folder)
      const path = await realpath(folder)
      const sessionIds: string[] = []
      for (let place = index; place < counts.sessions; place += counts.projects) {
        const title = `${topics[sessionIds.length % topics.length]} ${index + 1}.${sessionIds.length + 1}`
        sessionIds.push(await workspace.agent.createSession({ title, directory: path, model: 'steady' }))
      }
      return { id: projectIdForPath(path), path, sessionIds }
    }),
  )
  await workspace.saveSettings({ projects: projects.map(({ id, path }) => ({ id, path })), activeProjectId: projects[0]?.id })
  return projects
}
