import type { SessionInfo } from '@opencode/client'
import type { Context } from 'hono'
import { projectVariablesChange, type VariableNames } from '../../src/contract/environment-variables'
import { spaceIdOfDirectory } from '../../src/contract/space-folders'
import { normalizePath } from '../../src/lib/paths'
import { namesOf } from '../config/environment-variables'
import { isSameOrBelow, resolveLinks } from '../files/paths'
import { answerJson } from '../http/answer-json'
import { readBody } from '../http/body'
import { hasWithheldParts } from '../git/worktrees/withheld-parts'
import { HttpFailure } from '../http/failure'
import { askOpenCode, readOpenCodeData, sessionPath } from '../opencode/ask-opencode'
import type { Room, Services } from '../services'
import { readProjects, waitForProject } from './known-projects'
import { findProjectOfFolder } from './project-of-folder'
import { runVariablesCommand } from './variables-command'

type Stores = Pick<Services, 'settings' | 'variables'>

/** What the user has typed comes before what a command has printed. */
function readOf({ variables }: Stores, project: { path: string }): Readonly<Record<string, string>> {
  const path = normalizePath(project.path)
  return { ...variables.readCommand(path)?.variables, ...variables.read(path) }
}

/** What the user has set for the innermost project around the first of these folders that lies in one. */
export async function variablesForFolders(stores: Stores, folders: readonly string[]): Promise<Readonly<Record<string, string>>> {
  const places = await Promise.all(folders.map(resolveLinks))
  const projects = await Promise.all(
    readProjects(stores.settings).map(async (project) => ({ project, place: await resolveLinks(project.path) })),
  )
  projects.sort((one, other) => other.place.length - one.place.length)
  const [innermost] = places.flatMap((folder) => projects.find(({ place }) => isSameOrBelow(folder, place)) ?? [])
  return innermost ? readOf(stores, innermost.project) : {}
}

/** What programs get that work in this folder. Null: a stranger's tests could send it away. */
export async function findVariablesFor(
  services: Stores & Pick<Services, 'workspace' | 'spaces' | 'worktrees'>,
  folder: string,
): Promise<Readonly<Record<string, string>> | null> {
  if (await hasWithheldParts(folder)) return null
  const project = spaceIdOfDirectory(folder) === null ? await findProjectOfFolder(services, folder) : null
  return project ? readOf(services, project) : {}
}

/** The names of all that sessions in these folders get, also where several projects share one. */
export async function listVariablesIn(stores: Stores, folders: readonly string[]): Promise<string[]> {
  const places = await Promise.all(folders.map(resolveLinks))
  const inner = await Promise.all(
    readProjects(stores.settings).map(async (project) => {
      const place = await resolveLinks(project.path)
      return places.some((folder) => isSameOrBelow(place, folder)) ? Object.keys(readOf(stores, project)) : []
    }),
  )
  return [...new Set([...Object.keys(await variablesForFolders(stores, folders)), ...inner.flat()])].sort()
}

/** The variables of a project, and the way they take into its sessions. */
export const projectVariablesRoom: Room = ({ http }, services) => {
  const { settings, variables, openCode, log } = services
  const path = '/api/projects/:projectId/environment'
  const projectOf = async (context: Context) => normalizePath((await waitForProject(settings, context.req.param('projectId') ?? '')).path)

  function answer(project: string): Response {
    const { command = null, status = null } = variables.readCommand(project) ?? {}
    return answerJson({ names: namesOf(variables, project), command, status } satisfies VariableNames)
  }

  http.get(path, async (context) => answer(await projectOf(context)))
  http.patch(path, async (context) => {
    const project = await projectOf(context)
    const change = await readBody(context.req.raw, projectVariablesChange)
    if ('variables' in change) await variables.change(project, change.variables)
    else
      await variables.changeCommand(project, () =>
        change.command === null ? null : { command: change.command, variables: {}, status: null },
      )
    return answer(project)
  })

  http.post(`${path}/run`, async (context) => {
    const project = await projectOf(context)
    const command = variables.readCommand(project)?.command
    if (command === undefined) throw new HttpFailure(409, 'There is no command to run.')
    const result = await runVariablesCommand(project, command, { ...variables.read(null), ...variables.read(project) })
    // The command may have been replaced meanwhile.
    await variables.changeCommand(project, (held) => (held?.command === command ? { ...held, ...result } : held))
    return answer(project)
  })

  /** The sessions that have theirs. OpenCode forgets them when it ends. */
  const equipped = new Map<string, Promise<void>>()
  openCode.onGap(() => equipped.clear())
  /** Sessions that have brought the variables of their former folder along. */
  const moved = new Set<string>()

  async function equip(sessionId: string): Promise<void> {
    const { directory } = (await readOpenCodeData<SessionInfo>(openCode, sessionPath(sessionId), null)).location
    const found = await findVariablesFor(services, directory)
    const own = found ?? {}
    // It gets them with the first prompt after they were allowed.
    if (!found) equipped.delete(sessionId)
    if (Object.keys(own).length === 0 && !moved.has(sessionId)) return
    await askOpenCode(openCode, `${sessionPath(sessionId)}/environment`, { method: 'PUT', body: { variables: own } })
    moved.delete(sessionId)
  }

  function equipOnce(sessionId: string): Promise<void> {
    if (!readProjects(settings).some((project) => Object.keys(readOf(services, project)).length > 0)) return Promise.resolve()
    const known = equipped.get(sessionId)
    if (known) return known
    const run = equip(sessionId).catch((error: unknown) => {
      equipped.delete(sessionId)
      log.warn('projects', 'A session did not get the variables of its project', error)
    })
    equipped.set(sessionId, run)
    return run
  }

  // The agent makes sessions, too, and works in them by itself.
  openCode.onEvent(({ type, data }) => {
    if (typeof data.sessionID !== 'string') return
    if (type === 'session.moved') {
      equipped.delete(data.sessionID)
      moved.add(data.sessionID)
    }
    if (type === 'session.created' || type === 'session.moved') void equipOnce(data.sessionID)
  })
  http.post('/api/session/:id/*', async ({ req }, next) => {
    await equipOnce(req.param('id'))
    return next()
  })
}
