/*
 * Serves the HTTP routes that change the list of projects and that read and change the setup of a
 * single project. A setup has two halves: the shared one is read from the repository, the personal
 * one is kept in `openOwnSetups` under the project's normalized path, and `combine` merges them
 * into the answer. Trust is a hash of the shared commands that is stored in the personal half, so
 * it lapses by itself as soon as those commands differ.
 */
import type { Context } from 'hono'
import { personalConfigChange, sharedConfigChange, trustRequest, type ProjectSetup } from '../../src/contract/project-setup'
import { projectsChangesRequest } from '../../src/contract/projects'
import { normalizePath } from '../../src/lib/paths'
import { inTurn } from '../config/editing/text-file'
import { answerJson } from '../http/answer-json'
import { readBody } from '../http/body'
import { HttpFailure } from '../http/failure'
import type { Room } from '../services'
import { takeFirstProjects } from './first-projects'
import { changeProjects, waitForProject } from './known-projects'
import { openOwnSetups, type OwnSetup } from './own-setups'
import { changeSharedConfig, commandsOf, hashOfCommands, readSharedConfig } from './shared-config'

/**
 * Used for a project without an entry, both when it is read and as the base of its first change.
 */
const untouched: OwnSetup = {
  projectActions: [],
  hiddenSharedActionIds: [],
  setupWorktree: [],
  setupWorktreeMode: 'append',
  draftStarters: [],
  setupWorktreeWait: false,
  trustedHash: null,
}

/** What windows change in the list of projects. The list itself comes with the settings. */
export const projectListRoom: Room = ({ http }, services) => {
  const { settings, log } = services
  // Not awaited: the route below is registered at once, and a failure is only logged.
  takeFirstProjects(services).catch((error: unknown) =>
    log.warn('projects', 'The projects that OpenCode knows could not be taken over', error),
  )
  http.post('/api/projects/changes', async (context) => {
    const { changes } = await readBody(context.req.raw, projectsChangesRequest)
    await changeProjects(settings, changes)
    return answerJson({ success: true })
  })
}

/** What projects prepare for new sessions and worktrees, and whether the user trusts what came with the repository. */
export const projectSetupRoom: Room = ({ http }, services) => {
  const { settings, notices, log } = services
  const path = '/api/projects/:projectId/config'
  openOwnSetups(services).catch((error) => log.warn('projects', 'The setup of the projects could not be read', error))

  // The own setups are keyed by this normalized path, so every route has to get its project from
  // here.
  const projectOf = async (context: Context) => normalizePath((await waitForProject(settings, context.req.param('projectId') ?? '')).path)
  const readOwn = async (project: string) => (await openOwnSetups(services)).value[project] ?? untouched
  const answerSetup = async (project: string) => answerJson(combine(await readSharedConfig(project), await readOwn(project)))

  async function changeOwn(project: string, change: Partial<OwnSetup>): Promise<void> {
    // Replaces only the fields named in `change`: `{ trustedHash: null }` leaves the user's own
    // actions and the other projects as they are.
    await (await openOwnSetups(services)).change((all) => ({ ...all, [project]: { ...(all[project] ?? untouched), ...change } }))
  }

  http.get(path, async (context) => answerSetup(await projectOf(context)))

  http.put(path, async (context) => {
    // The project comes from the address. `projectPath` is taken out, or it would be stored as a
    // part of the setup.
    const { projectPath: _projectPath, ...change } = await readBody(context.req.raw, personalConfigChange)
    await changeOwn(await projectOf(context), change)
    notices.publish('morvalen:project-setup-changed', {})
    return answerSetup(await projectOf(context))
  })

  http.put(`${path}/shared`, async (context) => {
    const project = await projectOf(context)
    const change = await readBody(context.req.raw, sharedConfigChange)
    return inTurn(async () => {
      // Without any command before and without any trust, both sides are null and count as equal.
      const { before, after } = await changeSharedConfig(project, change)
      // The user's own commands need no question. But to change one of them is not to have read those beside it.
      const wasTrusted = hashOfCommands(before) === (await readOwn(project)).trustedHash
      const held = commandsOf(before)
      // Untrusted [a] changed to [a, b] stays untrusted, since nobody has approved a. Changed to
      // [b] it becomes trusted, as all that is left comes from this request.
      if (wasTrusted || !commandsOf(after).some((command) => held.includes(command))) {
        await changeOwn(project, { trustedHash: hashOfCommands(after) })
      }
      notices.publish('morvalen:project-setup-changed', {})
      return answerJson(after)
    })
  })

  http.post(`${path}/trust`, async (context) => {
    const project = await projectOf(context)
    const { hash } = await readBody(context.req.raw, trustRequest)
    // The request names the hash of the commands that it approves. If the file holds others by
    // now, nothing is stored, so that nobody trusts commands unseen.
    if (hash !== hashOfCommands(await readSharedConfig(project))) throw new HttpFailure(409, 'The shared commands have changed meanwhile.')
    await changeOwn(project, { trustedHash: hash })
    return answerSetup(project)
  })

  http.delete(`${path}/trust`, async (context) => {
    await changeOwn(await projectOf(context), { trustedHash: null })
    return answerSetup(await projectOf(context))
  })
}

function combine(shared: ProjectSetup['shared'], { setupWorktreeWait, trustedHash, ...personal }: OwnSetup): ProjectSetup {
  const hash = hashOfCommands(shared)
  // `source` is set after the spread, so an item can't claim another origin by a field of its own.
  const both = <Item>(theirs: Item[], mine: Item[]) => [
    ...theirs.map((item) => ({ ...item, source: 'shared' as const })),
    ...mine.map((item) => ({ ...item, source: 'personal' as const })),
  ]
  // The user's own copy of an action stands for the one it was made of, which another branch may still have.
  const replaced = [...personal.hiddenSharedActionIds, ...personal.projectActions.map(({ id }) => id)]
  // With shared actions a, b and c, a hidden and b copied by the user, only c stays, followed by
  // the user's own b.
  const shownActions = shared.projectActions.filter(({ id }) => !replaced.includes(id))
  return {
    shared,
    personal,
    setupWorktreeWait,
    trust: { hash, trusted: hash !== null && hash === trustedHash },
    projectActions: both(shownActions, personal.projectActions).filter(({ platforms }) => {
      // A missing or empty list means every platform. What counts is the platform of the server,
      // not that of the window.
      return !platforms?.length || platforms.some((platform) => platform === process.platform)
    }),
    draftStarters: both(shared.draftStarters, personal.draftStarters),
  }
}
