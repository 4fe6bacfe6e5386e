import type { ApplyOutcome, ApplyPreview, ApplyRequest } from '../../../src/contract/spaces'
import { requireCheckout, type Checkout } from '../../git/checkout'
import { refuseIfChanged, stateOf } from '../../http/asked-state'
import { SpaceError } from '../space-error'
import type { SpaceKeeper } from '../space-keeper'
import { makeBranch } from './make-branch'
import { commitSpaceFiles, listUnmerged, readSpacePack } from './read-space-state'
import { describePaths, findChangedMeanwhile, writeChanges } from './write-changes'

type State = { commit: string; tree: string; nested: string[] }

/** What was done in a space, on its way into the project. */
export class SpaceChanges {
  constructor(private readonly keeper: SpaceKeeper) {}

  /** The space's files as they are now, brought into the repository beside the project's. */
  async #read(id: string): Promise<State> {
    const place = await this.keeper.requirePlace(id)
    const { start, base } = this.keeper.require(id)
    if (!base) throw new SpaceError('space_not_running', 'This space is not ready yet.')
    const { commit, leftOut } = await commitSpaceFiles(place)
    if (commit === base.commit) return { ...base, nested: leftOut }
    const { tree, nested } = await this.keeper.repositoryOf(id).takeIn(commit, await readSpacePack(place, commit, start), start)
    return { commit, tree, nested: [...nested, ...leftOut] }
  }

  async #projectOf(id: string): Promise<Checkout> {
    return requireCheckout(this.keeper.require(id).root)
  }

  async preview(id: string): Promise<ApplyPreview> {
    const state = await this.#read(id)
    const { start, base, undo } = this.keeper.require(id)
    const repository = this.keeper.repositoryOf(id)
    const [all, sinceLast] = await Promise.all([repository.compare(start, state.tree), repository.compare(base!.tree, state.tree)])
    const changedMeanwhile = await findChangedMeanwhile(await this.#projectOf(id), sinceLast)
    return {
      changesRoute: changedMeanwhile.length > 0 ? 'closed' : 'open',
      changedPaths: all.length,
      changedBytes: await repository.countBytes(all),
      lastApplied: undo?.at ?? null,
      newPaths: undo ? sinceLast.length : null,
      newPathsUndecided: false,
      nestedRepositories: describePaths(state.nested),
      unmerged: describePaths(await listUnmerged(await this.keeper.requirePlace(id))),
      changedMeanwhile: describePaths(changedMeanwhile),
      state: stateOf(state.commit),
    }
  }

  async apply(id: string, request: ApplyRequest): Promise<ApplyOutcome> {
    const state = await this.#read(id)
    await refuseIfChanged(request.state, async () => stateOf(state.commit))
    const applied = request.as === 'branch' ? await this.#applyAsBranch(id, state, request.branch.trim()) : await this.#applyAsChanges(id, state)
    if (!request.removeAfterwards || applied.status === 'nothing_to_apply') return { applied }
    return { applied, ...(await this.#remove(id, state)) }
  }

  async #applyAsBranch(id: string, { tree }: State, branch: string): Promise<ApplyOutcome['applied']> {
    const { start, name } = this.keeper.require(id)
    const repository = this.keeper.repositoryOf(id)
    if ((await repository.readTree(start)) === tree) return { status: 'nothing_to_apply' }
    await makeBranch(await this.#projectOf(id), repository, { branch, tree, start, name })
    return { status: 'applied', branch }
  }

  async #applyAsChanges(id: string, { commit, tree }: State): Promise<ApplyOutcome['applied']> {
    const base = this.keeper.require(id).base!
    if (base.tree === tree) return { status: 'nothing_to_apply' }
    const appliedPaths = await writeChanges(await this.#projectOf(id), this.keeper.repositoryOf(id), base.tree, tree)
    const undo = { at: new Date().toISOString(), base }
    await this.keeper.book.change(id, { base: { commit, tree }, undo, isApplicable: false })
    return { status: 'applied', appliedPaths }
  }

  /** Gives the project's files back what they were before the last writing. Refuses where they have changed since. */
  async takeBack(id: string): Promise<{ paths: number }> {
    const { base, undo } = this.keeper.require(id)
    if (!base || !undo) throw new SpaceError('nothing_to_apply', 'There is nothing that could be taken back.')
    const paths = await writeChanges(await this.#projectOf(id), this.keeper.repositoryOf(id), base.tree, undo.base.tree)
    await this.keeper.book.change(id, { base: undo.base, undo: null, isApplicable: true })
    return { paths }
  }

  /** Not when something would go with it that nobody has elsewhere. */
  async #remove(id: string, state: State): Promise<Partial<ApplyOutcome>> {
    const failure = (message: string) => ({ removal: { chats: { archived: 0 }, failures: [{ code: 'space_busy', message }] } })
    if (state.nested.length > 0) return failure('The space stays, because it holds repositories of their own that were not brought over.')
    const { commit } = await commitSpaceFiles(await this.keeper.requirePlace(id))
    if (commit !== state.commit) return failure('The space stays, because something was changed there meanwhile.')
    try {
      await this.keeper.remove(id, { deleteUnsavedChats: false })
      return { removal: { chats: { archived: 0 }, failures: [] } }
    } catch (error) {
      if (!(error instanceof SpaceError) || error.code !== 'chats_not_saved') throw error
      return { kept: error.fields.details as NonNullable<ApplyOutcome['kept']> }
    }
  }
}
