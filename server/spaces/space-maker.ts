/*
 * Turns a request into a record in the book and answers at once, while the container is made in
 * the background. The work for a space runs in its turn under its id, through the steps image,
 * create, copy and start, and ends in the state 'running' or 'failed'. A failure in any step takes
 * the same way out, which removes the container and the folder but keeps the record. An abort
 * controller for each space links that work to those who call it off.
 */
import { randomInt } from 'node:crypto'
import { rm } from 'node:fs/promises'
import { sep } from 'node:path'
import type { z } from 'zod'
import { spaceDirectory } from '../../src/contract/space-folders'
import type { NewSpace, newSpace } from '../../src/contract/spaces'
import type { oneAtATimeByKey } from '../../src/lib/in-turn'
import { nameFromFolder, requireCheckout } from '../git/checkout'
import type { JoinedLink } from '../opencode/link/joined-link'
import { untilAborted } from '../processes/until-aborted'
import { readProjects } from '../projects/known-projects'
import type { Services } from '../services'
import { commitSpaceFiles } from './changes/read-space-state'
import { containerOf, copyProject, createContainer, layOutFiles, removeContainer } from './containers'
import { isStranded } from './describe-space'
import type { Places } from './places/places'
import { spacesOff } from './refusals'
import type { RunningSpaces } from './running-spaces'
import type { SpaceBook, SpaceRecord } from './space-book'
import { describeFailure, failAs, SpaceError } from './space-error'
import type { SpaceKeys } from './space-keys'
import type { SpaceSetup } from './space-setup'

type Needs = Pick<Services, 'environment' | 'settings' | 'log'> & { identity: Pick<Services, 'serverId'>; openCode: JoinedLink }
type Parts = {
  book: SpaceBook
  places: Places
  keys: SpaceKeys
  running: RunningSpaces
  setup: SpaceSetup
  inTurn: ReturnType<typeof oneAtATimeByKey>
}

/** In milliseconds. */
const answersKept = 10 * 60_000

/** Makes new spaces, from the request to the first run. */
export class SpaceMaker {
  /** Spaces that are being made, each with what ends that. */
  readonly #making = new Map<string, AbortController>()
  /** The spaces that were asked for lately. */
  readonly #requests = new Map<string, Promise<string>>()

  constructor(
    private readonly needs: Needs,
    private readonly parts: Parts,
  ) {}

  /** Resolves as soon as the space is in the book. Once for each request id, however often a page asks that has lost the answer. */
  async begin({ requestId, ...request }: z.output<typeof newSpace>): Promise<SpaceRecord> {
    const known = requestId === undefined ? undefined : this.#requests.get(requestId)
    if (known) return this.parts.book.require(await known)
    // Nothing is awaited between the lookup above and the entry below, so two requests with the
    // same id that arrive together share one promise. A repeat waits for it and then reads the
    // record as it stands by that time.
    const adding = this.#add(request)
    if (requestId !== undefined) {
      this.#requests.set(requestId, adding)
      // What was refused may be possible a moment later.
      adding.catch(() => this.#requests.delete(requestId))
      // Ten minutes, counted from the request and not from its end. The timer is unreferenced, so
      // it does not keep the process alive.
      setTimeout(() => this.#requests.delete(requestId), answersKept).unref()
    }
    return this.parts.book.require(await adding)
  }

  /**
   * The checks come first, and the grants are resolved while the record is put together: a
   * refusal, such as a variable that the environment lacks, is thrown before the book has an
   * entry.
   */
  async #add(request: Omit<z.output<typeof newSpace>, 'requestId'>): Promise<string> {
    const { book, places, keys, inTurn } = this.parts
    const { projectDirectory, name, network, setupCommands, grants, start } = request
    const { machine } = places.require(request.placeId)
    if (!readProjects(this.needs.settings).some(({ path }) => path === projectDirectory)) {
      throw new SpaceError('project_not_registered', 'This folder is not one of your projects.')
    }
    const { root, pathInRoot } = await nameFromFolder(await requireCheckout(projectDirectory), projectDirectory)
    // Twelve random digits in base 36, one character each (10 gives 'a', 35 gives 'z'), so an id
    // has 14 characters, all lower case.
    const id = `s-${Array.from({ length: 12 }, () => randomInt(36).toString(36)).join('')}`
    const setup =
      setupCommands.length > 0
        ? {
            state: 'queued' as const,
            index: 0,
            total: setupCommands.length,
            command: setupCommands[0]!,
            timedOut: false,
            exitCode: null,
            startedAt: null,
            finishedAt: null,
          }
        : null
    // The directory is joined with '/' whatever the separator of this system: a project in
    // packages/app of its checkout gets the space's directory plus '/packages/app'. For a project
    // at the root the path is empty, and the filter drops the empty part, so no slash trails.
    await book.add({
      id,
      name,
      projectDirectory,
      root,
      machine,
      engine: null,
      network,
      setupCommands,
      setup,
      setupOutput: null,
      start: '',
      base: null,
      inner: [],
      hasOthers: false,
      otherWork: [],
      undo: null,
      writing: null,
      interruption: null,
      wanted: [],
      declined: [],
      directory: [spaceDirectory(id), ...pathInRoot.split(sep).filter(Boolean)].join('/'),
      state: 'preparing',
      step: 'image',
      failure: null,
      grants: grants.map((grant) => keys.give(id, grant)),
      isApplicable: false,
      inBranch: null,
      isLookedThrough: false,
      sessions: [],
    })
    this.needs.openCode.addSpace(id)
    // Registered before the work is queued, so that a space can be called off while it still waits
    // for its turn. #prepare notes its own failures in the book; what reaches the log is an error
    // from its cleaning up or from that note.
    const stop = new AbortController()
    this.#making.set(id, stop)
    void inTurn(id, () => this.#prepare(id, start, stop.signal))
      .catch((error: unknown) => this.needs.log.warn('spaces', 'A space could not be prepared', error))
      .finally(() => this.#making.delete(id))
    return id
  }

  async #prepare(id: string, start: NewSpace['start'], signal: AbortSignal): Promise<void> {
    const { book, places, running, setup } = this.parts
    // After a call-off the work often fails with some error of its own. The reason of the signal
    // takes its place, so the book tells that the space was called off and not, say, that its copy
    // failed.
    const step = async (name: SpaceRecord['step'], code: string, work: () => Promise<void>) => {
      signal.throwIfAborted()
      await book.changeAndTell(id, { step: name })
      await work().catch((error: unknown) => {
        throw failAs(signal.aborted ? signal.reason : error, code)
      })
    }
    const {
      environment,
      identity: { serverId },
    } = this.needs
    try {
      // They may have been switched off since it was asked for.
      if (!book.settings.isEnabled) throw spacesOff()
      const place = places.of(book.require(id).machine)
      const engine = await untilAborted(place.findEngine(), signal)
      await book.change(id, { engine: engine.program })
      const repository = book.repositoryOf(id)
      const project = await requireCheckout(book.require(id).root)
      await step('image', 'image_failed', () => untilAborted(place.image.provide(engine), signal))
      await step('create', 'create_failed', () =>
        createContainer(engine, id, { image: environment.spaceImage, serverId, name: book.require(id).name }),
      )
      // Filled by the copy step and needed by the start step, which lays out the files.
      let submodules: string[] = []
      await step('copy', 'copy_failed', async () => {
        const commit = await repository.create(project, start, { signal })
        await book.change(id, { start: commit })
        submodules = await copyProject(engine, id, { project, repository, commit, start, signal })
      })
      // The base is taken once the files are laid out and before any setup command runs. Later
      // looks compare with its commit: an equal one means nothing to apply, and what the setup
      // commands change counts as a change of the space.
      await step('start', 'start_failed', async () => {
        await engine.run(['start', containerOf(id)])
        await layOutFiles(engine, id, submodules, signal)
        const { commit, inner } = await commitSpaceFiles({ engine, container: containerOf(id), folder: spaceDirectory(id) })
        await book.change(id, { base: { commit, tree: await repository.readTree(book.require(id).start) }, inner })
        await running.open(engine, id, signal)
      })
      // The last look at the signal: the step before may have finished in spite of a call-off. The
      // settings are looked at again too, since making a space can take long enough for its place
      // to be removed from them.
      signal.throwIfAborted()
      if (isStranded(book.require(id), book.settings))
        throw new SpaceError('place_not_found', `${place.machine} was removed from the settings.`)
      await book.changeAndTell(id, { state: 'running', step: 'ready' })
      // Not awaited, so the turn of this space ends while the commands still run. If they fail,
      // the space stays 'running'.
      void setup.run(id).catch(() => {})
    } catch (error) {
      // Both removals below swallow their errors, so that an engine that does not answer cannot
      // keep the failure out of the book.
      await running.leave(id)
      // Nobody has worked there yet, and on a full disk there is no room for a note before this has gone.
      await places
        .engineOf(id)
        .then((engine) => removeContainer(engine, id))
        .catch(() => {})
      await rm(book.folderOf(id), { recursive: true, force: true, maxRetries: 5 }).catch(() => {})
      await book.changeAndTell(id, { state: 'failed', step: 'failed', failure: describeFailure(error, 'create_failed') })
    }
  }

  /** Ends the making of a space, which then counts as failed. Its container and its copy of the project go at once. */
  callOff(id: string, message: string): void {
    // Only gives the signal, and does nothing for a space that is not being made. The cleaning up
    // happens in #prepare once its current work gives way.
    this.#making.get(id)?.abort(new SpaceError('called_off', message))
  }

  /** Resolves when all that was begun has gone. */
  async callOffAll(message: string): Promise<void> {
    await Promise.all(
      [...this.#making.keys()].map((id) => {
        // The empty work queues behind #prepare under the same id, so it gets its turn only after
        // the cleaning up.
        this.callOff(id, message)
        return this.parts.inTurn(id, () => {})
      }),
    )
  }
}
