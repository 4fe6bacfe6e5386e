import type { Context, Hono } from 'hono'
import {
  createWorktreeRequestSchema, projectRepositoriesRequestSchema, removeWorktreeRequestSchema, type ProjectRepository,
  type ProjectRepositoryField,
} from '../../src/contract/git'
import { cloneRequestSchema, networkOperationTargetSchema } from '../../src/contract/git-network'
import { findInWorkspace } from '../files/access'
import { answerJson } from '../files/calls'
import { readPath, resolveLinks, writePath } from '../files/paths'
import { readBody } from '../http/body'
import { requestDirectory } from '../http/directory'
import { HttpFailure } from '../http/failure'
import type { Room, Services } from '../services'
import { readBranches } from './branches'
import { NetworkOperations } from './network-operations'
import { findCheckout, listWorktrees, readCurrentBranch, requireCheckout } from './repository'
import { readIgnoredFiles, readStatus } from './status'
import { createWorktreeWatch } from './watch-worktrees'
import { WorktreeBook } from './worktree-book'
import { Worktrees } from './worktrees'

/** Repositories anywhere may be read, as folders may be listed; only those of the workspace may be changed. */
export const gitRoom: Room = ({ http }, services) => {
  enterReadingCalls(http)
  enterWorktreeCalls(http, services)
  enterNetworkCalls(http, services)
}

const directoryOf = (context: Context) => readPath(requestDirectory(context.req.raw))
const checkoutOf = (context: Context) => requireCheckout(directoryOf(context))

function enterReadingCalls(http: Hono): void {
  http.get('/api/git/status', async (context) => {
    return answerJson(await readStatus(await checkoutOf(context), context.req.query('mode') === 'light' ? 'light' : 'full'))
  })

  http.get('/api/git/ignored', async (context) => answerJson(await readIgnoredFiles(await checkoutOf(context))))

  http.get('/api/git/branches', async (context) => {
    return answerJson(await readBranches((await checkoutOf(context)).root, { onlyLocal: context.req.query('remote') === 'local' }))
  })

  http.get('/api/git/location', async (context) => {
    const { root } = await checkoutOf(context)
    const [[main], branch] = await Promise.all([listWorktrees(root), readCurrentBranch(root)])
    // For a submodule git names the folder of its data as the main checkout.
    const projectDirectory = main && !/[/\\]\.git[/\\]modules[/\\]/.test(main.path) ? main.path : root
    return answerJson({ projectDirectory: writePath(projectDirectory), worktreeRoot: writePath(root), branch })
  })

  http.post('/api/git/project-repositories', async (context) => {
    const { field, directories } = await readBody(context.req.raw, projectRepositoriesRequestSchema)
    const projects: ProjectRepository[] = []
    const waiting = directories.entries()
    await Promise.all(Array.from({ length: 4 }, async () => {
      for (const [position, directory] of waiting) projects[position] = await describeProject(directory, field)
    }))
    return answerJson({ projects })
  })
}

async function describeProject(directory: string, field: ProjectRepositoryField): Promise<ProjectRepository> {
  try {
    const checkout = await findCheckout(readPath(directory))
    if (!checkout || field === 'repo') return { directory, isGitRepository: checkout !== null }
    const status = await readStatus(checkout, 'full').catch(() => null)
    return { directory, isGitRepository: true, ...(status ? { status } : { errors: ['status'] }) }
  } catch (error) {
    return { directory, error: (error as Error).message }
  }
}

function enterWorktreeCalls(http: Hono, services: Services): void {
  const opening = WorktreeBook.open(services.environment.dataDirectory).then((book) => new Worktrees(services, book))
  opening.catch((error) => services.log.warn('git', 'The list of worktrees could not be read', error))
  const watch = createWorktreeWatch((main) => void opening.then((worktrees) => worktrees.announce(main)))
  const ownCheckoutOf = async (context: Context) => requireCheckout(await findInWorkspace(services.workspace, directoryOf(context)))

  http.get('/api/git/worktrees', async (context) => {
    const checkout = await checkoutOf(context)
    const worktrees = await (await opening).list(checkout)
    watch(checkout.sharedData, worktrees[0]?.path ?? checkout.root)
    return answerJson({ worktrees })
  })

  http.get('/api/git/worktrees/bootstrap', async (context) => {
    return answerJson({ bootstrap: (await opening).bootstrapOf(await resolveLinks(directoryOf(context))) })
  })

  http.post('/api/git/worktrees', async (context) => {
    const request = await readBody(context.req.raw, createWorktreeRequestSchema)
    const startCommand = request.startCommand?.trim() || undefined
    return answerJson(await (await opening).create(await ownCheckoutOf(context), { ...request, startCommand }))
  })

  http.delete('/api/git/worktrees', async (context) => {
    const { directory, deleteLocalBranch } = await readBody(context.req.raw, removeWorktreeRequestSchema)
    await (await opening).remove(await ownCheckoutOf(context), await resolveLinks(readPath(directory)), deleteLocalBranch)
    return answerJson({ success: true })
  })
}

function enterNetworkCalls(http: Hono, services: Services): void {
  const opening = NetworkOperations.open(services)
  opening.catch((error) => services.log.warn('git', 'The network operations could not be read', error))
  const path = '/api/git/network-operations'

  http.post(path, async (context) => answerJson(await (await opening).plan(await readBody(context.req.raw, networkOperationTargetSchema))))
  http.get(`${path}/:id`, async (context) => answerJson((await opening).read(context.req.param('id'))))
  http.post(`${path}/:id/execute`, async (context) => answerJson(await (await opening).execute(context.req.param('id'))))
  http.post(`${path}/:id/cancel`, async (context) => answerJson(await (await opening).cancel(context.req.param('id'))))

  // Planned and executed in one, for callers that show no progress.
  http.post('/api/fs/clone', async (context) => {
    const place = await readBody(context.req.raw, cloneRequestSchema)
    const operations = await opening
    const { operationId } = await operations.plan({ operation: 'clone', ...place, transportMode: 'system', unverifiedConfirmed: true })
    const { error } = await operations.execute(operationId)
    if (error) throw new HttpFailure(502, error.message, { code: error.code })
    return answerJson({ success: true, path: writePath(readPath(place.destinationPath.trim())) })
  })
}
