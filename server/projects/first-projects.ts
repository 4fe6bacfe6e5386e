import type { ProjectListOutput } from '@opencode/client'
import { stat } from 'node:fs/promises'
import { homedir } from 'node:os'
import { projectIdForPath } from '../../src/contract/projects'
import { isPathWithin, normalizePath } from '../../src/lib/paths'
import { askOpenCode } from '../opencode/ask-opencode'
import { playsDemonstration } from '../opencode/plays-demonstration'
import type { Services } from '../services'
import { changeProjects } from './known-projects'

const most = 8
const longestWait = 10 * 60_000

/**
 * Who has worked with OpenCode in a terminal finds the folders of that work in the list at the first start, and with them its sessions.
 * Later the list is the user's own, also when it is empty.
 */
export async function takeFirstProjects(services: Services): Promise<void> {
  const { environment, openCode, settings } = services
  const isFirstStart = () => settings.read().projects === undefined
  if (!environment.looksForOpenCode || !isFirstStart()) return
  if (!(await openCode.waitUntilReady(longestWait)) || playsDemonstration(services)) return
  const known = await askOpenCode<ProjectListOutput>(openCode, '/api/project')
  const recent = known.filter(({ time }) => !time.archived).toSorted((one, other) => other.time.active - one.time.active)
  const paths: string[] = []
  for (const { canonical } of recent) {
    const path = normalizePath(canonical)
    // Work outside of all projects belongs to a folder, too: the user's own, or that of the whole disk.
    if (!path || isPathWithin(homedir(), path) || paths.includes(path)) continue
    // OpenCode knows these because this server asks about them: the folder that it was started in, and those of chats.
    if (path === normalizePath(environment.workingDirectory) || isPathWithin(path, normalizePath(environment.dataDirectory))) continue
    if (
      await stat(canonical).then(
        (entry) => entry.isDirectory(),
        () => false,
      )
    )
      paths.push(path)
    if (paths.length === most) break
  }
  if (paths.length === 0 || !isFirstStart()) return
  const addedAt = Date.now()
  await changeProjects(
    settings,
    paths.map((path) => ({ type: 'add', project: { id: projectIdForPath(path), path, addedAt } })),
  )
}
