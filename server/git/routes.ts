/*
 * Registers the git calls of the server on one Hono app, and answers those about status, location,
 * worktrees, remotes and network operations itself. A call usually goes from the request's
 * directory to a checkout, then to a reader or a service, and out through `answerJson`. Status,
 * diff and remote readings take their checkout from `checkoutOf`; making, removing or snapshotting
 * worktrees and removing a remote take it from `ownCheckoutOf`. Snapshots and the removal of a
 * remote also wait for their turn in `changeRepository`. Slow answers that depend only on git's
 * own data go through `remember`.
 */
import type { Hono } from 'hono'
import { z } from 'zod'
import {
  projectRepositoriesRequestSchema,
  removeWorktreeRequestSchema,
  type GitLocation,
  type ProjectRepository,
  type WorktreeEntry,
} from '../../src/contract/git'
import {
  cloneRequestSchema,
  networkOperationTargetSchema,
  removeRemoteRequestSchema,
  transferRequestSchema,
} from '../../src/contract/git-network'
import {
  allowWithheldSchema,
  createWorktreeRequestSchema,
  snapshotRequestSchema,
  validateWorktreeRequestSchema,
} from '../../src/contract/git-worktrees'
import { spaceIdOfDirectory } from '../../src/contract/space-folders'
import { findInWorkspace } from '../files/access'
import { readPath, resolveLinks, writePath } from '../files/paths'
import { answerJson } from '../http/answer-json'
import { readBody } from '../http/body'
import { requestDirectory } from '../http/directory'
import { HttpFailure } from '../http/failure'
import type { Room, Services, ServicesWith } from '../services'
import { archiveSessionsIn } from '../sessions/archive-sessions'
import { readRelations } from './branches/branch-relations'
import { enterBranchCalls } from './branches/routes'
import { enterPictureCalls } from './changes/pictures'
import { enterChangeCalls } from './changes/routes'
import { countChangedLines, readIgnoredFiles, readStatus } from './changes/status'
import { type Checkout, findCheckout, nameFromFolder } from './checkout'
import { createFinders, type CheckoutFinders } from './git-calls'
import { findWaitingPick } from './history/integrate'
import { enterHistoryCalls } from './history/routes'
import { findWaitingStash } from './history/waiting-stash'
import { enterIdentityCalls } from './identities/routes'
import { NetworkOperations } from './network/network-operations'
import { describeRemotes } from './network/remote-credentials'
import { listRemoteNames } from './network/remotes'
import { findReadableFolder } from './readable-folder'
import { readRefsStamp, remember } from './remember'
import { changeRepository, readCurrentBranch, rememberWorktrees, submoduleData } from './repository'
import { runChange } from './run/change-checkout'
import { readDiffStat, takeSnapshot } from './worktrees/snapshots'
import { createWorktreeWatch } from './worktrees/watch-worktrees'
import { countOwnCommits, countSubmoduleCommits, readWorktreeState } from './worktrees/worktree-state'

/** Only repositories of the workspace may be changed. */
export const gitRoom: Room<'worktrees' | 'identities' | 'sshKeys' | 'sessions'> = ({ http }, services) => {
  // One set of finders serves all groups, so they find a request's checkout by the same rules.
  const finders = createFinders(services)
  enterReadingCalls(http, services, finders)
  enterWorktreeCalls(http, services, finders)
  enterNetworkCalls(http, services, finders)
  enterChangeCalls(http, finders)
  enterBranchCalls(http, finders, services)
  enterHistoryCalls(http, finders, services)
  enterPictureCalls(http, finders)
  enterIdentityCalls(http, finders, services)
}

function enterReadingCalls(http: Hono, services: Services, { checkoutOf }: CheckoutFinders): void {
  // OpenCode answers these itself, with a git of its own.
  http.on('GET', ['/api/vcs', '/api/vcs/*'], async ({ req }, next) => {
    const directory = requestDirectory(req.raw)
    // The folder that is found is not used. What counts is that a refusal throws, and `next` is
    // then not reached. Requests without a directory, or with the id of a space in its place, pass
    // unchecked.
    if (directory !== null && !spaceIdOfDirectory(directory)) await findReadableFolder(services, req.raw, readPath(directory))
    await next()
  })

  http.get('/api/git/status', async (context) => {
    const checkout = await checkoutOf(context)
    // Not awaited here: the answer, the relations and the waiting pick share this one reading, so
    // the files are compared once. The bindings' revision is part of the remembered question
    // because `remember` notices only changes in git's files, not in the bindings.
    const reading = readStatus(checkout)
    // Whether they are known already is found out while git compares the files.
    const relations = services.bindings
      .read(checkout)
      .then(({ revision, remotes }) =>
        remember(checkout, `relations ${revision}`, async () => readRelations(checkout, await reading, remotes)),
      )
    const [status, known, waiting, waitingPick, refs] = await Promise.all([
      reading,
      relations,
      findWaitingStash(checkout),
      reading.then((read) => findWaitingPick(checkout, read)),
      readRefsStamp(checkout),
    ])
    // With nothing waiting both fields are undefined, and JSON leaves them out.
    const stash = { waitingStash: waiting?.commit, stashHindrance: waiting?.hindrance }
    return answerJson({ ...status, ...known, ...stash, waitingPick, refs })
  })

  http.get('/api/git/line-counts', async (context) => answerJson(await countChangedLines(await checkoutOf(context))))

  http.get('/api/git/ignored', async (context) => answerJson(await readIgnoredFiles(await checkoutOf(context))))

  http.get('/api/git/location', async (context) => answerJson(await readLocation(await checkoutOf(context))))
}

async function readLocation(checkout: Checkout): Promise<GitLocation> {
  const { root } = checkout
  const worktrees = await rememberWorktrees(checkout)
  const [main] = worktrees
  // A listed worktree with an empty branch is detached and gives "HEAD". A root that is not in the
  // list, as can happen with a submodule, has git asked directly. For a worktree /b of a main
  // checkout /a, the answer has /a as `projectDirectory` and /b as `worktreeRoot`.
  const own = worktrees.find(({ path }) => path === root)
  const branch = own ? own.branch || 'HEAD' : await readCurrentBranch(root)
  // A submodule that is laid out nowhere has only the folder of its data.
  const projectDirectory = main && !submoduleData.test(main.path) ? main.path : root
  return { projectDirectory: writePath(projectDirectory), worktreeRoot: writePath(root), branch }
}

function enterWorktreeCalls(
  http: Hono,
  services: ServicesWith<'worktrees' | 'sessions'>,
  { checkoutOf, ownCheckoutOf }: CheckoutFinders,
): void {
  const { worktrees } = services
  const watch = createWorktreeWatch((...directories) => worktrees.announce(...directories))

  async function readWorktrees(checkout: Checkout, pathInRoot?: string): Promise<WorktreeEntry[]> {
    // The watch gets a function, not this value, so it sees the correction below. Until the list
    // is read the checkout's own root stands in, and it stays if the list is empty.
    let main = checkout.root
    // First of all: nobody would tell of a worktree that is made while the list is read.
    watch(checkout.sharedData, () => main)
    const entries = await worktrees.list(checkout, pathInRoot)
    main = entries[0]?.path ?? main
    return entries
  }
  async function describeProject(request: Request, directory: string): Promise<ProjectRepository> {
    try {
      const folder = await findReadableFolder(services, request, readPath(directory))
      // A folder outside any repository is no error: the answer then has only its real place and
      // no `repository`.
      const [checkout, realFolder] = await Promise.all([findCheckout(folder), resolveLinks(folder).then(writePath)])
      if (!checkout) return { directory, realFolder }
      const named = await nameFromFolder(checkout, readPath(directory))
      const [location, entries] = await Promise.all([readLocation(checkout), readWorktrees(checkout, named.pathInRoot)])
      return {
        directory,
        realFolder,
        repository: { ...location, worktrees: entries, worktreeRoot: writePath(named.root), pathInWorktree: writePath(named.pathInRoot) },
      }
    } catch (error) {
      // One folder that fails becomes an entry with its message, so the other projects of the same
      // request still get their answers.
      return { directory, error: (error as Error).message }
    }
  }

  http.get('/api/git/worktrees', async (context) => answerJson({ worktrees: await readWorktrees(await checkoutOf(context)) }))

  http.post('/api/git/project-repositories', async (context) => {
    const { directories } = await readBody(context.req.raw, projectRepositoriesRequestSchema)
    const projects: ProjectRepository[] = []
    // Both loops below draw from this one iterator, so each directory is taken once. With three
    // directories the loops start on 0 and 1, and whichever is done first takes 2. Writing by
    // position keeps the order of the request.
    const waiting = directories.entries()
    // Each starts some processes, and a window that opens asks about all of its projects.
    await Promise.all(
      Array.from({ length: 2 }, async () => {
        for (const [position, directory] of waiting) projects[position] = await describeProject(context.req.raw, directory)
      }),
    )
    return answerJson({ projects })
  })

  http.get('/api/git/worktrees/bootstrap', async (context) => {
    // Asked by the resolved folder alone, without looking for a checkout there.
    return answerJson({ bootstrap: worktrees.bootstrapOf(await resolveLinks(readPath(requestDirectory(context.req.raw)))) })
  })

  http.get('/api/git/worktrees/state', async (context) => {
    const { root } = await checkoutOf(context)
    const [state, ownCommits, submoduleCommits] = await Promise.all([
      readWorktreeState(root),
      countOwnCommits(root),
      countSubmoduleCommits(root),
    ])
    return answerJson({ state, ownCommits, submoduleCommits })
  })

  http.post('/api/git/worktrees', async (context) => {
    const request = await readBody(context.req.raw, createWorktreeRequestSchema)
    // Passed beside the checkout, since the request may name a folder deeper than the checkout's
    // root.
    const project = await resolveLinks(readPath(requestDirectory(context.req.raw)))
    return answerJson(await worktrees.create(await ownCheckoutOf(context), request, project))
  })

  http.get('/api/git/worktrees/withheld', async (context) =>
    answerJson({ withheld: await worktrees.readWithheld(await checkoutOf(context)) }),
  )
  http.post('/api/git/worktrees/withheld', async (context) => {
    const { digest } = await readBody(context.req.raw, allowWithheldSchema)
    const checkout = await ownCheckoutOf(context)
    // Must be finished before the folders are released: one that is read again too early would
    // still be without them. The set below releases a folder once when the project lies at the
    // root itself.
    await worktrees.allowWithheld(checkout, digest)
    // What OpenCode has read there so far was without them.
    for (const folder of new Set([checkout.root, worktrees.projectFolderIn(checkout.root)])) await services.folders.release(folder)
    return answerJson({ success: true })
  })

  // Shared by the diff and the snapshot, so that both count from the same start.
  const startOf = ({ root }: Checkout) => worktrees.startOf(root)

  http.get('/api/git/worktrees/diff-stat', async (context) => {
    const checkout = await checkoutOf(context)
    return answerJson({ stat: await readDiffStat(checkout, startOf(checkout)) })
  })

  http.post('/api/git/worktrees/snapshot', async (context) => {
    const { ref } = await readBody(context.req.raw, snapshotRequestSchema)
    const checkout = await ownCheckoutOf(context)
    // `startOf` is called inside the turn, so the start is the one that holds after earlier
    // changes of the repository, not the one from when the request came in.
    return answerJson(await changeRepository(checkout, () => takeSnapshot(checkout, ref, startOf(checkout))))
  })

  http.post('/api/git/worktrees/validate', async (context) => {
    const request = await readBody(context.req.raw, validateWorktreeRequestSchema)
    return answerJson({ errors: await worktrees.findProblems(await ownCheckoutOf(context), request) })
  })

  http.delete('/api/git/worktrees', async (context) => {
    const { directory, state, sessions = [], ...options } = await readBody(context.req.raw, removeWorktreeRequestSchema)
    // Resolved before the removal, because links can no longer be followed once the folder is
    // gone. The sessions are archived under this same path.
    const path = await resolveLinks(readPath(directory))
    const isGone = await worktrees.remove(await ownCheckoutOf(context), path, options, state)
    // The worktree is already removed at this point, so a failure here is only logged and the call
    // still succeeds. If the removal itself throws, no session is touched.
    await archiveSessionsIn(services, path, sessions).catch((error: unknown) =>
      services.log.warn('git', 'The sessions of a removed worktree could not be archived', error),
    )
    // `hasLeftFiles` is true or absent, never false: a removed folder gives `false || undefined`.
    return answerJson({ success: true, hasLeftFiles: !isGone || undefined })
  })
}

function enterNetworkCalls(http: Hono, services: Services, { checkoutOf, ownCheckoutOf }: CheckoutFinders): void {
  // Opened once, when the routes are entered, and awaited by each call that needs it.
  const opening = NetworkOperations.open(services)
  // Without this handler a failed start would be an unhandled rejection. The calls that await
  // `opening` still get the error.
  opening.catch((error) => services.log.warn('git', 'The network operations could not be read', error))
  const path = '/api/git/network-operations'

  http.get('/api/git/remotes', async (context) => {
    const checkout = await checkoutOf(context)
    // Where there are none, windows ask again and again until there is one.
    const names = await remember(checkout, 'remotes', () => listRemoteNames(checkout.root))
    return answerJson({ remotes: names.length > 0 ? await describeRemotes(services, checkout) : [] })
  })
  http.delete('/api/git/remotes', async (context) => {
    const { remote } = await readBody(context.req.raw, removeRemoteRequestSchema)
    const checkout = await ownCheckoutOf(context)
    // After `--` git takes a name that begins with a dash as a name, not as an option.
    await changeRepository(checkout, () => runChange(checkout.root, ['remote', 'remove', '--', remote]))
    return answerJson({ success: true })
  })

  http.post(path, async (context) => {
    // The two kinds are told apart below by `target`. Only a transfer needs a checkout in the
    // workspace to begin from; the other requests are planned from their body alone.
    const request = await readBody(context.req.raw, z.union([networkOperationTargetSchema, transferRequestSchema]))
    const operations = await opening
    return answerJson(
      await ('target' in request ? operations.planTransfer(await ownCheckoutOf(context), request) : operations.plan(request)),
    )
  })
  http.get(path, async (context) => {
    const place = await findInWorkspace(services.workspace, readPath(requestDirectory(context.req.raw)))
    // Chats ask about folders of any kind, and about a worktree until they hear that it was removed.
    const checkout = await findCheckout(place).catch((error: unknown) => {
      // Only a folder that is gone counts as having no operation. Other failures go on to the
      // caller, who would otherwise take them for an idle repository.
      if (error instanceof HttpFailure && error.fields.code === 'folder-gone') return null
      throw error
    })
    if (!checkout) return answerJson({ operation: null })
    return answerJson({ operation: await (await opening).currentTransfer(checkout) })
  })
  http.get(`${path}/:id`, async (context) => answerJson((await opening).read(context.req.param('id'))))
  http.delete(`${path}/:id`, async (context) => {
    await (await opening).close(context.req.param('id'))
    return answerJson({ success: true })
  })
  http.post(`${path}/:id/execute`, async (context) => answerJson(await (await opening).execute(context.req.param('id'))))
  http.post(`${path}/:id/cancel`, async (context) => answerJson(await (await opening).cancel(context.req.param('id'))))

  // Planned and executed in one, for callers that show no progress.
  http.post('/api/fs/clone', async (context) => {
    const place = await readBody(context.req.raw, cloneRequestSchema)
    const operations = await opening
    const { operationId } = await operations.plan({ operation: 'clone', ...place, transportMode: 'system', unverifiedConfirmed: true })
    // A clone that fails is reported in the result, not thrown, so it has to be turned into a
    // failure here to keep the call from answering with success.
    const { error } = await operations.execute(operationId)
    if (error) throw new HttpFailure(502, error.message, { code: error.code })
    return answerJson({ success: true, path: writePath(readPath(place.destinationPath.trim())) })
  })
}
