/*
 * Brings the work of a space into its project, as a new branch or as changes to the project's
 * files, and takes such changes back. The space's files are first read as a commit and a tree. The
 * book then tells what the project already has: base is the state it was last given, undo the
 * state before that, and writing a change that has begun but is not yet noted as finished. A
 * writing goes through prepared copies, a note in the book, the files and a new base, in that
 * order, so that an interrupted one can be recognised and undone later.
 */
import { randomUUID } from 'node:crypto'
import { readdir, rm } from 'node:fs/promises'
import { join } from 'node:path'
import type { ApplyOutcome, ApplyPreview, ApplyRequest } from '../../../src/contract/spaces'
import { serverTexts } from '../../../src/contract/server-texts'
import { requireCheckout, type Checkout } from '../../git/checkout'
import { changeCheckout } from '../../git/run/change-checkout'
import { refuseIfChanged, stateOf } from '../../http/asked-state'
import { HttpFailure } from '../../http/failure'
import { SpaceError } from '../space-error'
import type { SpaceKeeper } from '../space-keeper'
import { describePaths, findChangedMeanwhile } from './changed-meanwhile'
import { findRefused, storeAsProject } from './filtered-files'
import { makeBranch } from './make-branch'
import { findRisky } from './risky-changes'
import { commitSpaceFiles, hasCommits, listOthers, listUnmerged, nameOtherWork, readSpacePack } from './read-space-state'
import { prepareWriting, readProgress, takeBack, write, type Writing } from './write-changes'

/**
 * The tree comes from storeAsProject and need not be the one that the commit itself holds. Neither
 * nested nor otherWork is carried into the project.
 */
type State = { commit: string; tree: string; nested: string[]; otherWork: string[] }

/** For an agreement to what is about to be done. */
const stateOfWork = ({ commit, otherWork }: Pick<State, 'commit' | 'otherWork'>) => stateOf(commit, otherWork)

/** What was done in a space, on its way into the project. */
export class SpaceChanges {
  constructor(private readonly keeper: SpaceKeeper) {}

  /** What an earlier server had written only in part is taken back, unless somebody has changed these files since. */
  async takeUp(): Promise<void> {
    // Each space is handled by itself, so a failure marks that one as partly written and the
    // others still get their turn.
    for (const { id, writing } of this.keeper.book.spaces) {
      if (!writing) continue
      try {
        // False also means that a writing which had reached all files or none has just been
        // settled in the book.
        if (!(await this.#isInterrupted(id))) continue
        await this.takeBack(id)
        await this.keeper.book.changeAndTell(id, { interruption: 'undone' })
      } catch (error) {
        this.keeper.needs.log.warn('spaces', 'Changes that were written only in part could not be taken back', error)
        await this.keeper.book.changeAndTell(id, { interruption: 'partly' })
      }
    }
  }

  /** The space's files as they are now, brought into the repository beside the project's. */
  async #read(id: string): Promise<State> {
    const place = await this.keeper.running.requirePlace(id)
    const { start, base, inner, undo } = this.keeper.book.require(id)
    if (!base) throw new SpaceError('space_not_running', 'This space is not ready yet.')
    // The commit has fixed dates and a fixed author, so unchanged files give the same id. The
    // comparison with base below rests on that.
    const { commit, ...found } = await commitSpaceFiles(place)
    const nested = listOthers(found, inner)
    const { otherWork } = found
    // Later on the project’s state still has what was thrown away here.
    if (commit === base.commit && !undo) return { ...base, nested, otherWork }
    const repository = this.keeper.book.repositoryOf(id)
    // The pack leaves out whatever start already has, so it is of use only to a repository that
    // holds start.
    const tree = await repository.takeIn(commit, await readSpacePack(place, commit, start), start)
    return {
      commit,
      tree: await storeAsProject(await this.#projectOf(id), repository, { start, tree }),
      nested,
      otherWork,
    }
  }

  async #projectOf(id: string): Promise<Checkout> {
    return requireCheckout(this.keeper.book.require(id).root)
  }

  /** The state of the project once it has these changes. It has them where nobody has worked since, however it stores files by now. */
  async #readWanted(id: string, { commit, tree }: State): Promise<string> {
    // The base is there because #read refuses a space without one, and callers come here with a
    // state from #read.
    const { base, start } = this.keeper.book.require(id)
    if (commit === base!.commit) return base!.tree
    return this.keeper.book.repositoryOf(id).withoutDiscards(start, { last: base!.tree, next: tree })
  }

  async preview(id: string): Promise<ApplyPreview> {
    // This comes first because it may finish or forget a writing, which changes the base and undo
    // that are read below.
    const isInterrupted = await this.#isInterrupted(id)
    const state = await this.#read(id)
    const { start, base, undo, writing } = this.keeper.book.require(id)
    const repository = this.keeper.book.repositoryOf(id)
    // Counted from the start of the space, while sinceLast counts from what the project was last
    // given. If five files were changed, three of them applied and the other two changed
    // afterwards, all has five paths and sinceLast two.
    const all = await repository.compare(start, state.tree)
    const sinceLast = await repository.compare(base!.tree, await this.#readWanted(id, state))
    const project = await this.#projectOf(id)
    // After an interruption the project holds some files of the unfinished writing, which would
    // look like somebody's work. The route is closed then anyway.
    const changedMeanwhile = isInterrupted ? [] : await findChangedMeanwhile(project, sinceLast)
    const refused = await findRefused(
      project,
      all.map(({ path }) => path),
    )
    const { startedByItself, outerLinks } = await findRisky(project, repository, all)
    const place = await this.keeper.running.requirePlace(id)
    // newPaths is null as long as nothing was applied but something could be. Three paths since
    // the base give null without an undo and 3 with one, and no paths give 0 either way.
    return {
      changesRoute: isInterrupted || changedMeanwhile.length > 0 ? 'closed' : 'open',
      changedPaths: all.length,
      changedBytes: await repository.countBytes(all),
      lastApplied: (isInterrupted ? writing : undo)?.at ?? null,
      isInterrupted,
      newPaths: undo || sinceLast.length === 0 ? sinceLast.length : null,
      newPathsUndecided: false,
      startedByItself: describePaths(startedByItself),
      outerLinks: describePaths(outerLinks),
      nestedRepositories: describePaths(state.nested),
      otherWork: describePaths(nameOtherWork(state.otherWork)),
      hasCommits: await hasCommits(place),
      unmerged: describePaths(await listUnmerged(place)),
      changedMeanwhile: describePaths(changedMeanwhile.filter((path) => !refused.includes(path))),
      filtered: describePaths(refused),
      state: stateOfWork(state),
    }
  }

  async apply(id: string, request: ApplyRequest): Promise<ApplyOutcome> {
    const state = await this.#read(id)
    // The user agreed to the state shown in the preview, and the agent may have gone on working
    // since.
    await refuseIfChanged(request.state, async () => stateOfWork(state))
    const applied =
      request.as === 'branch' ? await this.#applyAsBranch(id, state, request.branch.trim()) : await this.#applyAsChanges(id, state)
    if (!request.removeAfterwards || applied.status === 'nothing_to_apply') return { applied }
    // A removal that fails is reported beside the outcome, since the changes have arrived already.
    return { applied, ...(await this.#remove(id, state)) }
  }

  async #applyAsBranch(id: string, { commit, tree }: State, branch: string): Promise<ApplyOutcome['applied']> {
    const { start, name } = this.keeper.book.require(id)
    const repository = this.keeper.book.repositoryOf(id)
    // Compared with the start and not with base: a branch holds all the work of the space,
    // including what was already applied as changes.
    if ((await repository.readTree(start)) === tree) return { status: 'nothing_to_apply' }
    await makeBranch(await this.#projectOf(id), repository, { branch, tree, start, name })
    // The base stays as it is, because the project's own files have not changed.
    await this.keeper.book.change(id, { inBranch: commit, isApplicable: false })
    return { status: 'applied', branch }
  }

  /** In the space's turn: what is kept for the way back would go with a space that is deleted meanwhile. */
  #applyAsChanges(id: string, to: State): Promise<ApplyOutcome['applied']> {
    return this.keeper.inTurn(id, () => this.#writeChanges(id, to))
  }

  async #writeChanges(id: string, to: State): Promise<ApplyOutcome['applied']> {
    if (await this.#isInterrupted(id))
      throw new SpaceError('changes_partly_applied', 'The last writing was interrupted. Take it back first.')
    const project = await this.#projectOf(id)
    return changeCheckout(project, async () => {
      // Read only here, because #isInterrupted may just have noted a finished writing and moved
      // the base.
      const { base } = this.keeper.book.require(id)
      const repository = this.keeper.book.repositoryOf(id)
      const tree = await this.#readWanted(id, to)
      if (base!.tree === tree) return { status: 'nothing_to_apply' }
      // No writing is noted at this point, so only the copies that belong to undo are still
      // needed.
      await this.#removeCopies(id)
      // The id also names the folder of the copies, which is how a later server finds them from
      // the book alone.
      const note = { id: randomUUID(), at: new Date().toISOString(), to: { commit: to.commit, tree } }
      const writing = await prepareWriting(project, repository, {
        from: base!.tree,
        to: tree,
        folder: this.#folderOf(id, note.id),
      })
      // Whenever the server ends from here on, the next one can take back what was written.
      await this.keeper.book.change(id, { writing: note })
      // A writing that stopped halfway keeps its note and copies, for they are the way back. After
      // any other failure both are dropped.
      await write(writing).catch(async (error: unknown) => {
        // Whoever began it may not be there any more.
        if (error instanceof SpaceError && error.code === 'changes_partly_applied')
          await this.keeper.book.changeAndTell(id, { interruption: 'partly' })
        else await this.#forgetWriting(id, note.id)
        throw error
      })
      await this.#noteWritten(id)
      return { status: 'applied', appliedPaths: writing.paths.length }
    })
  }

  #folderOf(id: string, writing: string): string {
    return join(this.keeper.book.repositoryOf(id).folder, 'written', writing)
  }

  /** Of writings that ended before they were noted. */
  async #removeCopies(id: string): Promise<void> {
    const kept = this.keeper.book.require(id).undo?.id
    // Before the first writing there is no such folder, which counts as empty.
    const names = await readdir(this.#folderOf(id, '')).catch(() => [])
    await Promise.all(names.filter((name) => name !== kept).map((name) => rm(this.#folderOf(id, name), { recursive: true, force: true })))
  }

  async #forgetWriting(id: string, writing: string): Promise<void> {
    // The book comes before the folder. If the server ends in between, a stray folder remains for
    // #removeCopies, and not a note whose copies are gone.
    await this.keeper.book.changeAndTell(id, { writing: null, interruption: null })
    await rm(this.#folderOf(id, writing), { recursive: true, force: true })
  }

  /**
   * Moves the book one step on: with base A and a writing to B, base becomes B and undo keeps A
   * under the id of the writing. There is one step back only, so the copies of the earlier undo
   * are deleted last.
   */
  async #noteWritten(id: string): Promise<void> {
    const { base, undo, writing } = this.keeper.book.require(id)
    await this.keeper.book.changeAndTell(id, {
      base: writing!.to,
      undo: { id: writing!.id, at: writing!.at, base: base! },
      writing: null,
      interruption: null,
      isApplicable: false,
    })
    if (undo?.id) await rm(this.#folderOf(id, undo.id), { recursive: true, force: true })
  }

  /** Whether only a part of the changes has reached the project. What ended between two steps is brought to its end here. */
  async #isInterrupted(id: string): Promise<boolean> {
    if (!this.keeper.book.require(id).writing) return false
    const project = await this.#projectOf(id)
    return changeCheckout(project, async () => {
      // Asked again inside changeCheckout, as the writing may have been settled while this call
      // waited.
      const { base, writing } = this.keeper.book.require(id)
      if (!writing) return false
      const progress = await readProgress(
        await this.#describeWriting(project, id, { writing: writing.id, from: base!.tree, to: writing.to.tree }),
      )
      // The server may have ended after the last file but before the note, or after the note but
      // before the first file. Only what lies between is an interruption.
      if (progress === 'all') await this.#noteWritten(id)
      if (progress === 'none') await this.#forgetWriting(id, writing.id)
      return progress === 'some'
    })
  }

  async #describeWriting(
    project: Checkout,
    id: string,
    { writing, from, to }: { writing: string; from: string; to: string },
  ): Promise<Writing> {
    // The paths follow from the two trees, so the book has to keep no list of them.
    const changes = await this.keeper.book.repositoryOf(id).compare(from, to)
    return { project, paths: changes.map(({ path }) => path), folder: this.#folderOf(id, writing) }
  }

  /** Gives the project's files back what they were before the last writing. Refuses where they have changed since. */
  takeBack(id: string): Promise<{ paths: number }> {
    return this.keeper.inTurn(id, () => this.#takeBack(id))
  }

  async #takeBack(id: string): Promise<{ paths: number }> {
    const project = await this.#projectOf(id)
    return changeCheckout(project, async () => {
      const { base, undo, writing } = this.keeper.book.require(id)
      if (!base || !(undo ?? writing)) throw new SpaceError('nothing_to_apply', 'There is nothing that could be taken back.')
      // The base moves only when a writing is finished. An interrupted one therefore leads from
      // base to its own goal, and a finished one from the base in undo to the present base.
      const last = writing
        ? { writing: writing.id, from: base.tree, to: writing.to.tree }
        : { writing: undo!.id, from: undo!.base.tree, to: base.tree }
      const written = await this.#describeWriting(project, id, last)
      // This is the function from write-changes, not the method. If it throws, the book stays as
      // it was and the way back remains.
      await takeBack(written)
      // For an interrupted writing the base never moved, and an earlier undo stays valid, so that
      // it can still be taken back afterwards.
      if (!writing) await this.keeper.book.change(id, { base: undo!.base, undo: null, isApplicable: true })
      await this.#forgetWriting(id, last.writing)
      return { paths: written.paths.length }
    })
  }

  /** Not when something would go with it that nobody has elsewhere. */
  async #remove(id: string, state: State): Promise<Partial<ApplyOutcome>> {
    // Failures are returned and not thrown, so that the caller still learns what was applied.
    const failure = (message: string) => ({ removal: { chats: { archived: 0 }, failures: [{ code: 'space_busy', message }] } })
    const unsure = (error: Error) => failure(`The space stays. ${error.message}`)
    const changed = failure(serverTexts['server.space.changed'])
    if (state.nested.length > 0) return failure(serverTexts['server.space.hasRepositories'])
    try {
      // Read before the checks and handed to remove at the end, so it describes the space as it
      // was when they began.
      const known = await this.keeper.losses.readState(id)
      if (this.keeper.activity.countQueued(id) > 0) return failure(serverTexts['server.space.messagesWait'])
      if (await this.keeper.activity.isAtWork(id)) return failure(serverTexts['server.space.agentWorks'])
      // The files are read once more, because whatever was written after the changes were applied
      // would be lost with the space.
      const now = await commitSpaceFiles(await this.keeper.running.requirePlace(id))
      if (stateOfWork(now) !== stateOfWork(state)) return changed
      // Chats that could not be saved make this fail with chats_not_saved, and their details are
      // returned below as kept.
      const archived = await this.keeper.remove(id, { deleteUnsavedChats: false, state: known })
      return { removal: { chats: { archived }, failures: [] } }
    } catch (error) {
      // Another window has removed it meanwhile.
      if (!this.keeper.book.find(id)) return { removal: { chats: { archived: 0 }, failures: [] } }
      if (error instanceof HttpFailure && error.fields.code === 'CHANGED') return changed
      // The changes have been brought over in any case.
      if (!(error instanceof SpaceError) || error.code !== 'chats_not_saved') return unsure(error as Error)
      return { kept: error.fields.details as NonNullable<ApplyOutcome['kept']> }
    }
  }
}
