import { createHash } from 'node:crypto'
import { existsSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import type { z } from 'zod'
import type { AskedState } from '../../../src/contract/asked-state'
import type { CreatedWorktree, RemoveWorktreeRequest, WorktreeBootstrap, WorktreeEntry } from '../../../src/contract/git'
import type {
  CreateWorktreeRequest,
  ValidateWorktreeRequest,
  withheldPartsSchema,
  WorktreeProblem,
} from '../../../src/contract/git-worktrees'
import { isSameOrBelow, resolveLinks, writePath } from '../../files/paths'
import { refuseIfChanged } from '../../http/asked-state'
import { HttpFailure } from '../../http/failure'
import { sessionPath } from '../../opencode/ask-opencode'
import { readSessionsAtWork } from '../../opencode/sessions/sessions-at-work'
import { tryShell } from '../../processes/run-program'
import { listVariablesIn, variablesForFolders } from '../../projects/project-variables'
import type { Services } from '../../services'
import { firstFree } from '../branches/branches'
import { noteCreatedFrom } from '../branches/created-from'
import { noteAllowed, noteBegunFrom, noteStrangeWork } from '../branches/strange-work'
import { type Checkout, findCheckout } from '../checkout'
import { abortPicksFrom, picksFolder } from '../history/integrate'
import { bringLargeFiles } from '../network/hydrate'
import type { Credentials } from '../network/remote-credentials'
import { followRemote, followWhenPushed } from '../network/remotes'
import { remember } from '../remember'
import { changeRepository, findCommit, listWorktrees, rememberWorktrees, type ListedWorktree } from '../repository'
import { isCheckedOut, withoutHooks } from '../run/change-checkout'
import { refuseEndless } from '../run/endless-trees'
import { describeMessages, refusal, runGit, tryGit } from '../run/run-git'
import { findWorktreeProblems } from './check-worktree'
import { findProjectFolder, makeProjectFolder } from './project-folder'
import { reconnectWorktrees } from './reconnect-worktrees'
import { WorktreeBook } from './worktree-book'
import { joinSetupCommands } from './setup-commands'
import { allowPull, findPullParts, markPullRemotes, markWithheld } from './unseen-programs'
import { bringWithheld, hasWithheldParts, listWithheld, readOptionalFilters, withholdParts } from './withheld-parts'
import { chooseSource } from './worktree-source'
import { readWorktreeState } from './worktree-state'

type Surroundings = Pick<Services, 'environment' | 'notices' | 'openCode' | 'settings' | 'variables' | 'log' | 'terminals'> & Credentials

const answersKept = 5 * 60_000

/** What the other rooms know of the worktrees. */
export type WorktreeKeeper = {
  /** `project`: the folder in the checkout that it is made for. */
  create(checkout: Checkout, request: CreateWorktreeRequest, project?: string): Promise<CreatedWorktree>
  /** How far the worktree is that a folder lies in. Null once it is removed. */
  bootstrapOf(folder: string): WorktreeBootstrap | null
  /** The project's folder for which the worktree around this one was made. */
  madeFor(folder: string): string | undefined
  /**
   * With its uncommitted changes. `state`: what the user has seen of them; missing for a worktree that nobody has worked in. Answers
   * whether all of its files are gone.
   */
  remove(checkout: Checkout, path: string, options: RemovalOptions, state?: AskedState): Promise<boolean>
}

type RemovalOptions = Pick<RemoveWorktreeRequest, 'deleteLocalBranch' | 'deleteOwnBranch' | 'onlyIfIdle'>

/** Makes, lists and removes the worktrees of repositories. */
export class Worktrees implements WorktreeKeeper {
  /** By folder, the checkouts and setups that are under way. */
  readonly #setups = new Map<string, { stop: AbortController; ended: Promise<void> }>()
  /** By folder, how far those were that are being removed: to stop a setup is no failure for whoever waits for it. */
  readonly #leaving = new Map<string, WorktreeBootstrap>()
  /** By repository and request. */
  readonly #creations = new Map<string, Promise<CreatedWorktree>>()

  private constructor(
    private readonly services: Surroundings,
    private readonly book: WorktreeBook,
  ) {}

  static async open(services: Surroundings): Promise<Worktrees> {
    const book = await WorktreeBook.open(services.environment.dataDirectory)
    for (const path of book.listWithheld()) {
      await markWithheld(path).catch((error: unknown) => services.log.warn('git', 'A stranger’s worktree could not be marked', error))
    }
    return new Worktrees(services, book)
  }

  /** `pathInRoot`: the place of a folder in the checkout, for its places in the others. */
  async list(checkout: Checkout, pathInRoot = ''): Promise<WorktreeEntry[]> {
    const home = await resolveLinks(join(this.services.environment.dataDirectory, picksFolder))
    await remember(checkout, 'reconnected worktrees', () => reconnectWorktrees(checkout, (path) => this.book.find(path) !== undefined))
    await remember(checkout, 'marked remotes', () => markPullRemotes(this.services, checkout)).catch((error: unknown) =>
      this.services.log.warn('git', 'The remotes of pull requests could not be marked', error),
    )
    return (await rememberWorktrees(checkout))
      .filter(({ path }) => dirname(path) !== home)
      .map((worktree, position) => {
        const path = writePath(worktree.path)
        const bootstrap = this.book.find(worktree.path)
        const worktreeSource = bootstrap ? 'created-for-session' : 'existing'
        const { branch, headState } = worktree
        const worktreeStatus = statusOf(worktree, bootstrap)
        const isBeingSetUp = bootstrap?.setup === 'running' || undefined
        const startCommit = bootstrap?.startCommit
        const provenance = bootstrap?.withheld && { kind: 'contributor-fork' as const }
        // Its files may still be on their way. Or they are gone, but not the sessions that worked there for this project.
        const isEmpty = worktreeStatus === 'missing' || (worktreeStatus === 'pending' && bootstrap?.folder === undefined)
        const folder = isEmpty ? join(worktree.path, pathInRoot) : findProjectFolder(worktree.path, pathInRoot)
        return {
          path,
          name: basename(path),
          branch,
          worktreeRoot: path,
          worktreeStatus,
          headState,
          worktreeSource,
          isMain: position === 0 || undefined,
          isOwn: worktree.path === checkout.root || undefined,
          folder: worktree.isBare ? '' : writePath(folder),
          isForFolder: bootstrap?.project === join(checkout.root, pathInRoot) || undefined,
          isBeingSetUp,
          startCommit,
          provenance,
        }
      })
  }

  /** A worktree that somebody else made has nothing to wait for. */
  bootstrapOf(folder: string): WorktreeBootstrap | null {
    const path = this.book.findAround(folder) ?? folder
    if (!existsSync(path)) return null
    return this.#leaving.get(path) ?? this.book.find(path) ?? { status: 'ready', setup: 'none', lifecycleVersion: 0 }
  }

  madeFor(folder: string): string | undefined {
    return this.book.find(this.book.findAround(folder) ?? '')?.project
  }

  /** Where the project lies in a worktree that this was made for: its sessions work there. */
  projectFolderIn(path: string): string {
    return this.book.find(path)?.folder ?? path
  }

  /** The commit that a worktree began at. */
  startOf(path: string): string | undefined {
    return this.book.find(path)?.startCommit
  }

  /** Once for each request id, however often a page asks that has lost the answer. */
  create(checkout: Checkout, request: CreateWorktreeRequest, project = checkout.root): Promise<CreatedWorktree> {
    const { requestId } = request
    const key = requestId && `${checkout.sharedData}\n${requestId}`
    const creation = (key && this.#creations.get(key)) || this.#createUnlessMade(checkout, request, project)
    if (key && !this.#creations.has(key)) {
      this.#creations.set(key, creation)
      setTimeout(() => this.#creations.delete(key), answersKept).unref()
    }
    return creation
  }

  /** The server may have been stopped before its answer arrived, or in the middle of the work, which is done anew then. */
  async #createUnlessMade(checkout: Checkout, request: CreateWorktreeRequest, project: string): Promise<CreatedWorktree> {
    const path = request.requestId && this.book.findByRequest(request.requestId)
    const worktree = path ? (await listWorktrees(checkout.root)).find((known) => known.path === path && !known.isMissing) : undefined
    const bootstrapStatus = path && this.book.find(path)
    if (!worktree || !bootstrapStatus) return this.#create(checkout, request, project)
    if (bootstrapStatus.status !== 'failed') {
      const folder = writePath(bootstrapStatus.folder ?? path)
      return { name: basename(path), branch: worktree.branch ?? '', path: writePath(path), folder, directoryCreated: true, bootstrapStatus }
    }
    await runGit(checkout.root, ['worktree', 'remove', '--force', '--force', '--', path])
    await this.book.forget(path)
    if (bootstrapStatus.ownBranch) await tryGit(checkout.root, ['branch', '--delete', '--force', '--', bootstrapStatus.ownBranch])
    return this.#create(checkout, request, project)
  }

  async #create(checkout: Checkout, request: CreateWorktreeRequest, project: string): Promise<CreatedWorktree> {
    const { main, path, folder, source } = await changeRepository(checkout, () => this.#add(checkout, request, project))
    this.announce(main, path)
    const stop = new AbortController()
    const { setupCommands = [] } = request
    const setupCommand = source.isWithheld ? undefined : joinSetupCommands(setupCommands)
    if (source.isWithheld) await this.book.change(path, { withheld: { commands: setupCommands } })
    const checkedOut = (source.isWithheld ? withholdParts(path) : Promise.resolve()).then(() =>
      this.#checkOut(path, setupCommand !== undefined, stop.signal),
    )
    const ended = checkedOut
      .then((isFine) => (isFine && setupCommand ? this.#setUp(path, setupCommand, stop.signal) : undefined))
      .catch((error: unknown) => this.book.change(path, { status: 'failed', error: error instanceof Error ? error.message : '' }))
      .catch((error: unknown) => this.services.log.warn('git', 'The state of a worktree could not be saved', error))
      .finally(() => {
        this.#setups.delete(path)
        this.announce(main, path)
      })
    this.#setups.set(path, { stop, ended })
    if (!request.returnAfterDirectoryCreated) await checkedOut.catch(() => ended)
    const bootstrapStatus = this.book.find(path)
    if (!bootstrapStatus) throw new HttpFailure(409, 'The worktree was removed while it was made.', { code: 'gone' })
    const { start: _start, createdFrom: _createdFrom, upstream: _upstream, strangeWork: _work, isWithheld: _isWithheld, ...told } = source
    return { ...told, name: basename(path), path: writePath(path), folder: writePath(folder), directoryCreated: true, bootstrapStatus }
  }

  /** Branch and folder, without files. */
  async #add(checkout: Checkout, request: CreateWorktreeRequest, project: string) {
    const { root } = checkout
    const known = await listWorktrees(root)
    const main = known[0]!.path
    const source = await chooseSource(this.services, checkout, request)
    const { branch, start, createdFrom, upstream } = source
    const name = request.worktreeName && request.worktreeName !== request.branchName ? request.worktreeName : branch
    const path = firstFree(
      await this.#folderFor(main, name),
      (free) => existsSync(free) || known.some((worktree) => worktree.path === free),
    )
    await this.book.begin(path, request.requestId)
    try {
      await refuseEndless(root, start ?? `refs/heads/${branch}`)
      // Git hands on what the checkout leaves out that it is called in.
      const place = (await hasWithheldParts(root)) ? main : root
      await runGit(place, ['worktree', 'add', '--no-checkout', ...(start ? ['--no-track', '-b', branch] : []), '--', path, start ?? branch])
    } catch (error) {
      await this.book.forget(path)
      if (source.branchBackup) await tryGit(root, ['branch', '--move', source.branchBackup, branch])
      throw error
    }
    const folder = await makeProjectFolder(path, root, project)
    await this.book.change(path, {
      startCommit: (await findCommit(path, 'HEAD')) ?? undefined,
      ownBranch: start && branch,
      project,
      folder,
      createdFrom,
    })
    // The branch of a pull request is there already.
    if (upstream) await (request.pull ? followRemote : followWhenPushed)(root, branch, upstream)
    if (createdFrom) await noteCreatedFrom(root, branch, createdFrom)
    if (source.strangeWork) await (request.mode === 'new' ? noteBegunFrom : noteStrangeWork)(root, branch, source.strangeWork)
    return { main, path, folder, source }
  }

  async #folderFor(main: string, name: string): Promise<string> {
    return join(await resolveLinks(join(this.services.environment.dataDirectory, 'worktrees', folderOf(main))), folderNameOf(name))
  }

  findProblems(checkout: Checkout, request: ValidateWorktreeRequest): Promise<WorktreeProblem[]> {
    return findWorktreeProblems(checkout.root, request, (main, name) => this.#folderFor(main, name))
  }

  async #checkOut(path: string, hasSetup: boolean, signal: AbortSignal): Promise<boolean> {
    // What waits for the user's word must not run before it.
    const isWithheld = this.book.find(path)?.withheld !== undefined
    // Nobody has got the submodules of a new worktree yet, and git would fail for all who have it go on into them.
    const options = ['-c', 'submodule.recurse=false', ...(isWithheld ? withoutHooks : [])]
    const settings = isWithheld ? await readOptionalFilters(path) : {}
    const { isFine: hasPassed, messages } = await tryGit(path, [...options, 'checkout', '--force'], { signal, settings })
    const isFine = hasPassed || (await isCheckedOut(path, signal))
    const checkout = isFine && (await findCheckout(path))
    if (checkout) await bringLargeFiles(this.services, checkout, { signal })
    const failed = { status: 'failed', error: describeMessages(messages) } as const
    await this.book.change(path, isFine ? { status: 'ready', setup: hasSetup ? 'running' : 'none' } : failed)
    return isFine
  }

  async readWithheld({ root: path }: Checkout): Promise<z.output<typeof withheldPartsSchema>['withheld']> {
    const { withheld, project } = this.book.find(path) ?? {}
    // One that was moved, or made in a terminal from here, has the marks without an entry in the book.
    if (!withheld && !(await hasWithheldParts(path))) {
      const parts = await findPullParts(path)
      return parts && { of: 'pull', ...parts }
    }
    const places = project === undefined ? (await listWorktrees(path)).map((checkout) => checkout.path) : [project]
    const variables = await listVariablesIn(this.services, places)
    return { of: 'checkout', ...(await listWithheld(path, { commands: withheld?.commands ?? [], variables })) }
  }

  /** The user has read that list, and takes the rest. The setup goes on after the answer. */
  async allowWithheld(checkout: Checkout, digest: string): Promise<void> {
    const { root: path } = checkout
    const known = await this.readWithheld(checkout)
    if (!known) return
    if (known.digest !== digest) throw new HttpFailure(409, 'This has changed meanwhile. Read it again.', { code: 'changed' })
    if (known.of === 'pull') return allowPull(path)
    await noteAllowed(path, 'HEAD')
    await bringWithheld(path)
    const command = joinSetupCommands(known.commands)
    await this.book.change(path, { withheld: undefined, setup: command ? 'running' : 'none' })
    const main = (await listWorktrees(path))[0]!.path
    this.announce(main, path)
    if (!command) return
    const stop = new AbortController()
    const ended = this.#setUp(path, command, stop.signal)
      .catch((error: unknown) => this.services.log.warn('git', 'The setup of a worktree failed', error))
      .finally(() => {
        this.#setups.delete(path)
        this.announce(main, path)
      })
    this.#setups.set(path, { stop, ended })
  }

  /** The commands are those of one project, and run where that lies in the worktree. */
  async #setUp(path: string, command: string, signal: AbortSignal): Promise<void> {
    const { project = (await listWorktrees(path))[0]!.path, folder = path } = this.book.find(path) ?? {}
    const own = { ...this.services.variables.read(null), ...(await variablesForFolders(this.services, [project])) }
    const { isFine, messages } = await tryShell(folder, command, { signal, variables: { ...own, ROOT_PROJECT_PATH: project } })
    await this.book.change(path, isFine ? { setup: 'done' } : { status: 'failed', setup: 'failed', error: describeMessages(messages) })
  }

  remove(
    checkout: Checkout,
    path: string,
    { deleteLocalBranch, deleteOwnBranch, onlyIfIdle }: RemovalOptions,
    state?: AskedState,
  ): Promise<boolean> {
    return changeRepository(checkout, async () => {
      const [main, ...others] = await listWorktrees(checkout.root)
      if (path === main!.path) throw new HttpFailure(400, 'The main checkout of a repository cannot be removed.')
      const worktree = others.find((other) => other.path === path)
      // One that is still whole, as after the project was cloned anew, has not been removed by somebody else.
      const isWhole = existsSync(join(path, '.git'))
      if (!worktree) throw new HttpFailure(404, 'This folder is no worktree of the repository.', isWhole ? {} : { code: 'gone' })
      // Git would take it along, and where its folder is ignored no status has told of its changes.
      const inner = [main!, ...others].find((other) => other !== worktree && !other.isMissing && isSameOrBelow(other.path, path))
      if (inner)
        throw new HttpFailure(409, `Another checkout lies inside this worktree: ${inner.path}. Remove or move that first.`, {
          code: 'checkout-inside',
          folder: inner.path,
        })
      const atWork = await this.#findSessionsAtWork(path)
      if (onlyIfIdle && atWork.length > 0) {
        throw new HttpFailure(409, 'A session is at work in this worktree, so it stays.', { code: 'CHANGED' })
      }
      const setup = this.#setups.get(path)
      const bootstrap = this.book.find(path)
      if (setup && bootstrap) this.#leaving.set(path, bootstrap)
      setup?.stop.abort()
      await Promise.all([setup?.ended, this.#interrupt(atWork), this.services.terminals.closeBelow(path)])
      // Only now that nothing writes in it any more.
      await refuseIfChanged(state, () => readWorktreeState(path))
      const isFolderGone = await removeCheckout(main!.path, path)
      this.announce(main!.path, path)
      const ownBranch = deleteOwnBranch ? this.book.find(path)?.ownBranch : undefined
      await this.book.forget(path)
      if (worktree.branch) await abortPicksFrom({ ...checkout, root: main!.path }, worktree.branch)
      // Git refuses a branch that is checked out elsewhere, and that one is meant to stay.
      if (deleteLocalBranch && worktree.branch) await tryGit(main!.path, ['branch', '--delete', '--force', '--', worktree.branch])
      if (ownBranch && ownBranch !== worktree.branch && (await isHeldElsewhere(main!.path, ownBranch))) {
        await tryGit(main!.path, ['branch', '--delete', '--force', '--', ownBranch])
      }
      return isFolderGone
    }).finally(() => this.#leaving.delete(path))
  }

  /** An agent that is away has no session at work. */
  async #findSessionsAtWork(path: string): Promise<string[]> {
    const sessions = await readSessionsAtWork(this.services.openCode).catch(() => [])
    const places = await Promise.all(sessions.map(({ location }) => resolveLinks(location.directory)))
    return sessions.flatMap(({ id }, position) => (isSameOrBelow(places[position]!, path) ? id : []))
  }

  async #interrupt(sessionIds: readonly string[]): Promise<void> {
    const { openCode } = this.services
    await Promise.allSettled(sessionIds.map((id) => openCode.request(`${sessionPath(id)}/interrupt`, { method: 'POST' })))
  }

  announce(...directories: string[]): void {
    this.services.notices.publish('morvalen:worktree-changed', { directories: directories.map(writePath), at: Date.now() })
  }
}

/** Answers whether its folder is gone. Git also forgets a worktree of which it can't delete every file, and calls that a failure. */
async function removeCheckout(main: string, path: string): Promise<boolean> {
  const checkout = await findCheckout(path).catch(() => null)
  const removal = await tryGit(main, ['worktree', 'remove', '--force', '--', path])
  const isForgotten = checkout?.root === path && !existsSync(checkout.ownData)
  if (!removal.isFine && !isForgotten) throw refusal(removal, describeMessages(removal.messages) || 'Git failed.')
  // Mostly something was still writing there.
  await rm(path, { recursive: true, force: true, maxRetries: 3 }).catch(() => {})
  return !existsSync(path)
}

/** Whether some other branch has all of its commits. */
async function isHeldElsewhere(root: string, branch: string): Promise<boolean> {
  const ref = `refs/heads/${branch}`
  const { output, isFine } = await tryGit(root, ['for-each-ref', '--format=%(refname)', `--contains=${ref}`, 'refs/heads'])
  return isFine && output.split('\n').some((other) => other !== '' && other !== ref)
}

function statusOf({ path, isMissing }: ListedWorktree, bootstrap: WorktreeBootstrap | undefined): WorktreeEntry['worktreeStatus'] {
  if (isMissing) return existsSync(path) ? 'not-a-repo' : 'missing'
  return bootstrap?.status === 'failed' ? 'invalid' : (bootstrap?.status ?? 'ready')
}

/** Projects of the same name keep their worktrees apart. */
function folderOf(main: string): string {
  return `${folderNameOf(basename(main))}-${createHash('sha256').update(main).digest('hex').slice(0, 8)}`
}

function folderNameOf(name: string): string {
  return (
    name
      .replace(/[^\p{L}\p{N}._-]+/gu, '-')
      .replace(/^[.-]+|[.-]+$/g, '')
      .slice(0, 80) || 'worktree'
  )
}
