import { randomInt } from 'node:crypto'
import { rm } from 'node:fs/promises'
import { join, sep } from 'node:path'
import type { ServerEvents } from '../../src/contract/opencode'
import { spaceDirectory, spaceIdOfDirectory } from '../../src/contract/space-folders'
import {
  allowlistDomain, type GrantRequest, type NewSpace, type newSpace, type SpaceEntry, type SpaceFailure, type SpaceLoss,
} from '../../src/contract/spaces'
import { oneAtATimeByKey } from '../../src/lib/in-turn'
import { normalizePath } from '../../src/lib/paths'
import type { z } from 'zod'
import { nameFromFolder, requireCheckout } from '../git/checkout'
import type { JoinedLink } from '../opencode/link/joined-link'
import type { OpenCodeConnection } from '../opencode/link/link'
import { untilAborted } from '../processes/until-aborted'
import { readProjects } from '../projects/known-projects'
import type { OpenCodeEvent, Services } from '../services'
import type { SessionArchive } from '../sessions/session-book'
import { SpaceChats } from './chats/space-chats'
import { commitSpaceFiles, listOthers } from './changes/read-space-state'
import { SpaceRepository } from './changes/space-repository'
import {
  containerOf, copyConfiguration, copyPrograms, copyProject, createContainer, layOutFiles, readContainerState, removeContainer, removeForgotten,
} from './containers'
import { describeSpace, isStranded } from './describe-space'
import type { Engine } from './engine/engine'
import { readMachine } from './engine/machine'
import { type Place, Places } from './places/places'
import { type GrantedProviders, readGrantedProviders } from './providers/granted-providers'
import { stoppedSpace, unknownSpace } from './refusals'
import { RunningSpace } from './running-space'
import { SpaceActivity } from './space-activity'
import { SpaceBook, type SpaceRecord } from './space-book'
import { describeFailure, SpaceError } from './space-error'
import { runSetupCommands } from './setup-commands'
import { SpaceKeys } from './space-keys'

type SpaceNeeds = Pick<Services, 'environment' | 'settings' | 'stream' | 'queues' | 'terminals' | 'log'> & {
  identity: Pick<Services, 'serverId'>
  openCode: JoinedLink
  sessions: Pick<SessionArchive, 'archive' | 'forget'>
}

/** What is done for a space at the moment. */
type Work = { running: RunningSpace; isGateLost: boolean; heardAt: number; providers: GrantedProviders | null }

const hour = 60 * 60_000
/** Questions at once. An agent may try any number of names. */
const mostWanted = 20
const idleCheck = hour / 12
/** In milliseconds. */
const lostCheck = 15_000
const serverEnded = 'The server ended before this space was ready.'

/** Makes, starts, stops and removes the isolated spaces of this server. */
export class SpaceKeeper {
  readonly #work = new Map<string, Work>()
  readonly #keys = new SpaceKeys()
  readonly #inTurn = oneAtATimeByKey()
  /** Spaces that are being made, each with what ends that. */
  readonly #making = new Map<string, AbortController>()
  /** Places in which nobody could look yet for what an earlier server has left. */
  readonly #untidy = new Set<Place>()
  readonly #timers = [
    setInterval(() => void this.#stopIdle(), idleCheck).unref(),
    setInterval(() => void this.#tidyUpLater(), idleCheck).unref(),
    setInterval(() => void this.#lookForLost(), lostCheck).unref(),
  ]
  readonly #chats: SpaceChats
  readonly activity: SpaceActivity
  readonly places: Places
  #isLooking = false

  private constructor(
    readonly needs: SpaceNeeds,
    readonly book: SpaceBook,
  ) {
    this.places = new Places(needs.environment.spaceImage, book)
    this.activity = new SpaceActivity(needs, book)
    this.#chats = new SpaceChats(needs, book)
  }

  static async open(needs: SpaceNeeds): Promise<SpaceKeeper> {
    const keeper = new SpaceKeeper(needs, await SpaceBook.open(needs.environment.dataDirectory))
    await keeper.#takeUp()
    return keeper
  }

  /** What an earlier server was at has ended with it. */
  async #takeUp(): Promise<void> {
    const { book, needs } = this
    for (const { id, state, setup, sessions } of book.spaces) {
      needs.openCode.addSpace(id, sessions as never)
      if (setup?.state === 'running' || setup?.state === 'queued') await book.change(id, { setup: { ...setup, state: 'interrupted' } })
      if (state === 'running' || state === 'unreachable') await book.change(id, { state: 'exited', failure: null })
      if (state !== 'preparing') continue
      await book.change(id, { state: 'failed', step: 'failed', failure: { code: 'create_failed', message: serverEnded } })
      await rm(this.#folderOf(id), { recursive: true, force: true }).catch(() => {})
    }
    for (const { id, sessions } of book.deleted) needs.openCode.addSpace(id, sessions as never)
    needs.openCode.onEvent((event) => this.#hear(event))
    needs.settings.onChange((keys) => keys.has('projects') && void this.#stopOfClosedProjects())
    if (book.settings.isEnabled) for (const place of this.places.list()) void this.#tidyUp(place)
  }

  /** Stops and removes what an earlier server has left in this place. */
  async #tidyUp(place: Place): Promise<void> {
    const { book, needs } = this
    this.#untidy.delete(place)
    try {
      // A space that could not be made has no use for its container.
      await removeForgotten(await place.findEngine(), needs.identity.serverId, () => book.spaces.flatMap(({ id, state }) => (state === 'failed' ? [] : [id])))
      const spaces = book.spaces.filter(({ machine }) => machine === place.machine)
      await Promise.all(spaces.map(({ id }) => this.#inTurn(id, async () => {
        // A start may have come first.
        if (this.#work.has(id) || book.find(id)?.state !== 'exited') return
        const engine = await this.engineOf(id)
        const state = await readContainerState(engine, id)
        if (state === 'running') await this.#stopContainer(engine, id)
        if (state === null) await this.change(id, { state: 'missing' })
      })))
      this.#untidy.delete(place)
    } catch (error) {
      if (this.#untidy.has(place)) return
      this.#untidy.add(place)
      needs.log.warn('spaces', 'Spaces that an earlier server has left could not be looked at', error)
    }
  }

  async #tidyUpLater(): Promise<void> {
    if (!this.isEnabled) return
    await Promise.all(this.places.list().filter((place) => this.#untidy.has(place)).map((place) => this.#tidyUp(place)))
  }

  #hear(event: OpenCodeEvent): void {
    const id = spaceIdOfDirectory(event.location?.directory)
    const work = id === null ? undefined : this.#work.get(id)
    if (!id || !work) return
    work.heardAt = Date.now()
    this.#chats.hear(id, event)
    if (!event.type.startsWith('session.execution.') || event.type === 'session.execution.started') return
    // The agent was ended, and can't be asked any more.
    if (!this.needs.openCode.state(spaceDirectory(id)).ready) return
    void this.noteChanges(id)
    void this.#chats.keepAll(id, this.#listSecrets(id))
  }

  #listSecrets(id: string): string[] {
    return Object.values(this.#work.get(id)?.providers?.keys ?? this.#keys.read(this.require(id)))
  }

  /** The one that has its container. */
  engineOf(id: string): Promise<Engine> {
    return this.places.engineOf(this.require(id))
  }

  get isEnabled(): boolean {
    return this.book.settings.isEnabled
  }

  isDeleted(directory: string): boolean {
    const id = spaceIdOfDirectory(directory)
    return this.book.deleted.some((space) => space.id === id)
  }

  // ---- what there is

  list(): SpaceEntry[] {
    return this.book.spaces.map((space) => this.#describe(space))
  }

  #describe(space: SpaceRecord): SpaceEntry {
    const { isGateLost = false, providers } = this.#work.get(space.id) ?? {}
    return describeSpace(space, {
      projects: readProjects(this.needs.settings), machine: this.book.settings.machine, isGateLost,
      missingKeys: this.#keys.listMissing(space), accessFailures: providers?.failures ?? [],
    })
  }

  require(id: string): SpaceRecord {
    const space = this.book.find(id)
    if (!space) throw unknownSpace()
    return space
  }

  /** Where git and commands work in a space that runs. */
  async requirePlace(id: string): Promise<{ engine: Engine; container: string; folder: string }> {
    this.requireWork(id)
    return { engine: await this.engineOf(id), container: containerOf(id), folder: spaceDirectory(id) }
  }

  requireWork(id: string): Work {
    const work = this.#work.get(id)
    if (!work || this.require(id).state !== 'running') throw stoppedSpace()
    return work
  }

  /** Null for a folder of this machine. */
  async findShell(folder: string, command?: string): Promise<{ file: string; arguments: string[] } | null> {
    const id = spaceIdOfDirectory(folder)
    if (id === null) return null
    const { engine, container } = await this.requirePlace(id)
    const shell = command === undefined ? ['bash', '-l'] : ['bash', '-c', command]
    return engine.commandLine(['exec', '-it', '--workdir', folder, '--env', 'TERM=xterm-256color', container, ...shell], { hasTerminal: true })
  }

  repositoryOf(id: string): SpaceRepository {
    return new SpaceRepository(join(this.#folderOf(id), 'repository'))
  }

  /** What this server keeps of all spaces. */
  get folder(): string {
    return join(this.needs.environment.dataDirectory, 'spaces')
  }

  #folderOf(id: string): string {
    return join(this.folder, id)
  }

  #tell(id: string): void {
    const { step, state, failure } = this.require(id)
    this.needs.stream.publish({ type: 'morvalen:space-progress', properties: { spaceId: id, step, state, failure } satisfies ServerEvents['morvalen:space-progress'] })
  }

  async change(id: string, change: Partial<SpaceRecord>): Promise<void> {
    await this.book.change(id, change)
    this.#tell(id)
  }

  // ---- a new one

  async create(request: z.output<typeof newSpace>): Promise<SpaceEntry> {
    const { projectDirectory, name, network, setupCommands, grants, start } = request
    const { machine } = this.places.require(request.placeId)
    if (!readProjects(this.needs.settings).some(({ path }) => path === projectDirectory)) {
      throw new SpaceError('project_not_registered', 'This folder is not one of your projects.')
    }
    const { root, pathInRoot } = await nameFromFolder(await requireCheckout(projectDirectory), projectDirectory)
    const id = `s-${Array.from({ length: 12 }, () => randomInt(36).toString(36)).join('')}`
    const setup = setupCommands.length > 0 ? {
      state: 'queued' as const, index: 0, total: setupCommands.length, command: setupCommands[0]!, timedOut: false, exitCode: null, startedAt: null, finishedAt: null,
    } : null
    await this.book.add({
      id, name, projectDirectory, root, machine, engine: null, network, setupCommands, setup, setupOutput: null, start: '', base: null, inner: [], hasOthers: false, undo: null, writing: null, interruption: null, wanted: [], declined: [],
      directory: [spaceDirectory(id), ...pathInRoot.split(sep).filter(Boolean)].join('/'),
      state: 'preparing', step: 'image', failure: null, grants: grants.map((grant) => this.#keys.give(id, grant)), isApplicable: false, inBranch: null, isLookedThrough: false, sessions: [],
    })
    this.needs.openCode.addSpace(id)
    const stop = new AbortController()
    this.#making.set(id, stop)
    void this.#inTurn(id, () => this.#prepare(id, start, stop.signal))
      .catch((error: unknown) => this.needs.log.warn('spaces', 'A space could not be prepared', error))
      .finally(() => this.#making.delete(id))
    return this.#describe(this.require(id))
  }

  async #prepare(id: string, start: NewSpace['start'], signal: AbortSignal): Promise<void> {
    const step = async (name: SpaceRecord['step'], code: string, work: () => Promise<void>) => {
      signal.throwIfAborted()
      await this.change(id, { step: name })
      await work().catch((error: unknown) => {
        throw describeError(signal.aborted ? signal.reason : error, code)
      })
    }
    const { environment, identity: { serverId } } = this.needs
    try {
      const place = this.places.of(this.require(id).machine)
      const engine = await untilAborted(place.findEngine(), signal)
      await this.book.change(id, { engine: engine.program })
      const repository = this.repositoryOf(id)
      const project = await requireCheckout(this.require(id).root)
      await step('image', 'image_failed', () => untilAborted(place.image.provide(engine), signal))
      await step('create', 'create_failed', () => createContainer(engine, id, { image: environment.spaceImage, serverId }))
      let submodules: string[] = []
      await step('copy', 'copy_failed', async () => {
        const commit = await repository.create(project, start, { signal })
        await this.book.change(id, { start: commit })
        submodules = await copyProject(engine, id, { project, repository, commit, start, signal })
      })
      await step('start', 'start_failed', async () => {
        await engine.run(['start', containerOf(id)])
        await layOutFiles(engine, id, submodules, signal)
        const { commit, inner } = await commitSpaceFiles({ engine, container: containerOf(id), folder: spaceDirectory(id) })
        await this.book.change(id, { base: { commit, tree: await repository.readTree(this.require(id).start) }, inner })
        await this.#open(engine, id, signal)
      })
      signal.throwIfAborted()
      if (isStranded(this.require(id), this.book.settings)) throw new SpaceError('place_not_found', `${place.machine} was removed from the settings.`)
      await this.change(id, { state: 'running', step: 'ready' })
      void this.runSetup(id).catch(() => {})
    } catch (error) {
      await this.#leave(id)
      // Nobody has worked there yet, and on a full disk there is no room for a note before this has gone.
      await this.engineOf(id).then((engine) => removeContainer(engine, id)).catch(() => {})
      await rm(this.#folderOf(id), { recursive: true, force: true, maxRetries: 5 }).catch(() => {})
      await this.change(id, { state: 'failed', step: 'failed', failure: describeFailure(error, 'create_failed') })
    }
  }

  /** Ends the making of a space, which then counts as failed. Its container and its copy of the project go at once. */
  #callOff(id: string, message: string): void {
    this.#making.get(id)?.abort(new SpaceError('called_off', message))
  }

  // ---- running and standing still

  /** `signal`: ends it before it is done. */
  async #open(engine: Engine, id: string, signal?: AbortSignal): Promise<void> {
    const { environment, log, openCode } = this.needs
    const program = await copyPrograms(engine, id, this.needs)
    const running = new RunningSpace({ engine, container: containerOf(id), folder: this.require(id).directory }, {
      environment, log, program,
      readNetwork: () => this.require(id).network,
      readServices: () => this.#work.get(id)?.providers?.services ?? [],
      onUnlisted: (host) => void this.#noteWanted(id, host).catch((error: unknown) => log.warn('spaces', 'What a space wants to reach could not be noted', error)),
      onGateLost: () => void this.#noteLostGate(id, running),
    })
    signal?.throwIfAborted()
    signal?.addEventListener('abort', () => void running.close())
    this.#work.set(id, { running, isGateLost: false, heardAt: Date.now(), providers: null })
    await running.openGate()
    openCode.connectSpace(id, await this.#startAgent(engine, id, running))
  }

  /** With the keys and providers that it has by now. */
  async #startAgent(engine: Engine, id: string, running: RunningSpace): Promise<OpenCodeConnection> {
    const space = this.require(id)
    const providers = await readGrantedProviders(space, this.#keys.read(space))
    const folder = await copyConfiguration(engine, id, providers.configuration)
    const work = this.#work.get(id)
    if (work) work.providers = providers
    return running.startAgent(providers.keys, folder === null ? {} : { OPENCODE_CONFIG_DIR: folder })
  }

  /** Most often the whole container has ended, without a word to this server, or nobody can tell. */
  async #noteLostGate(id: string, running: RunningSpace): Promise<void> {
    const work = this.#work.get(id)
    if (work?.running !== running) return
    work.isGateLost = true
    await this.#inTurn(id, async () => {
      if (this.#work.get(id) !== work) return
      const found = await this.#readState(id).catch((error: Error) => error)
      // On another machine, programs that have lost this server go on for a while, in the way of new ones.
      const isInPlace = found === 'running' && this.require(id).machine === null
      if (!isInPlace) await this.#close(id)
      if (isInPlace) await this.change(id, {})
      else if (found === 'running') await this.change(id, { state: 'unreachable', failure: null })
      else if (found instanceof Error) await this.change(id, { state: 'unreachable', failure: describeFailure(found, 'place_unavailable') })
      else await this.change(id, { state: found ?? 'missing' })
    })
    void this.#lookForLost()
  }

  async #readState(id: string): ReturnType<typeof readContainerState> {
    return readContainerState(await this.engineOf(id), id)
  }

  /** Starts spaces again whose engine has come back. Their agents have ended meanwhile, as they do without this server. */
  async #lookForLost(): Promise<void> {
    if (this.#isLooking) return
    this.#isLooking = true
    const { book, needs } = this
    const lost = book.spaces.filter((space) => space.state === 'unreachable' && !isStranded(space, book.settings))
    await Promise.all(lost.map(async ({ id }) => {
      const isBack = await this.#readState(id).then(() => true, () => false)
      if (isBack) await this.#startFrom('unreachable', id).catch((error: unknown) => needs.log.warn('spaces', 'A space that was out of reach could not be started', error))
    }))
    this.#isLooking = false
  }

  /** Ends what this server does for it. The container goes on. */
  async #close(id: string): Promise<void> {
    const work = this.#work.get(id)
    if (!work) return
    await this.#chats.keepAll(id, this.#listSecrets(id))
    await this.#leave(id)
  }

  async #leave(id: string): Promise<void> {
    const work = this.#work.get(id)
    this.#work.delete(id)
    this.needs.openCode.disconnectSpace(id)
    await work?.running.close()
  }

  async #stopContainer(engine: Engine, id: string): Promise<void> {
    await this.#close(id)
    await engine.run(['stop', '-t', '5', containerOf(id)])
  }

  start(id: string): Promise<void> {
    return this.#startFrom('exited', id)
  }

  #startFrom(before: 'exited' | 'unreachable', id: string): Promise<void> {
    return this.#inTurn(id, async () => {
      const space = this.require(id)
      if (space.state === 'running') return
      if (space.state !== before || isStranded(space, this.book.settings)) throw new SpaceError('space_not_running', 'This space cannot be started.')
      const engine = await this.engineOf(id)
      try {
        // A container that was left halfway, as when the machine is switched off, would not start.
        await engine.try(['stop', '-t', '5', containerOf(id)])
        await engine.run(['start', containerOf(id)])
        await this.#open(engine, id)
      } catch (error) {
        const left = await readContainerState(engine, id).catch(() => undefined)
        if (left === 'running') await this.#stopContainer(engine, id)
        else await this.#close(id)
        await this.change(id, { state: left === null ? 'missing' : 'exited', failure: null })
        throw describeError(error, 'start_failed')
      }
      await this.change(id, { state: 'running', failure: null, isLookedThrough: false })
    })
  }

  async stop(id: string): Promise<void> {
    await this.#halt(id)
    this.#keys.forget(id)
  }

  /** Keeps the keys for another start. */
  #halt(id: string): Promise<void> {
    return this.#inTurn(id, async () => {
      const { state, setup } = this.require(id)
      if (state === 'unreachable') return this.change(id, { state: 'exited', failure: null })
      if (state !== 'running') return
      const engine = await this.engineOf(id)
      // The end of the container would look like a failure of the command.
      if (setup?.state === 'running') await this.book.change(id, { setup: { ...setup, state: 'interrupted' } })
      const isLookedThrough = await this.#lookForChanges(id).then(() => true, () => false)
      await this.#stopContainer(engine, id).catch(async (error: unknown) => {
        // Without this server nothing goes on there, and the next start sees to the container.
        if (await this.#readState(id).then(() => true, () => false)) throw error
      })
      await this.change(id, { state: 'exited', isLookedThrough })
    })
  }

  async restart(id: string): Promise<void> {
    this.requireWork(id)
    await this.#halt(id)
    await this.start(id)
  }

  restartAgent(id: string): Promise<void> {
    return this.#inTurn(id, async () => {
      const { running } = this.requireWork(id)
      this.needs.openCode.disconnectSpace(id)
      this.needs.openCode.connectSpace(id, await this.#startAgent(await this.engineOf(id), id, running))
    })
  }

  /** Its files are lost. Its chats go into the archive, where they can be read; answers how many. One that is being made is called off. */
  remove(id: string, { deleteUnsavedChats }: { deleteUnsavedChats: boolean }): Promise<number> {
    this.#callOff(id, 'The making of this space was called off.')
    return this.#inTurn(id, async () => {
      const { kept, ...unkept } = await this.#chats.keepForArchive(id, { isRunning: this.#work.has(id) })
      if (unkept.failed + unkept.tooLarge.length > 0 && !deleteUnsavedChats) {
        throw new SpaceError('chats_not_saved', 'Not all chats of this space can be kept without it.', unkept)
      }
      await this.#close(id)
      await this.engineOf(id).then((engine) => removeContainer(engine, id)).catch(async (error: unknown) => {
        // Without an engine that answers there is nobody to wait for. A container that is found later is removed then.
        if (await this.#readState(id).then(() => true, () => false)) throw error
      })
      await rm(this.#folderOf(id), { recursive: true, force: true, maxRetries: 5 })
      await this.needs.sessions.archive(kept.map((session) => session.id), Date.now())
      await this.#chats.leave(id, kept)
      this.needs.stream.publish({
        type: 'morvalen:space-stream', properties: { spaceId: id, status: 'disconnected' } satisfies ServerEvents['morvalen:space-stream'],
      })
      this.#keys.forget(id)
      return kept.filter(({ parentID }) => !parentID).length
    })
  }

  // ---- what it may

  /** The agent gets its keys as it starts, so it starts anew, unless it is at work. */
  async giveKey(id: string, request: GrantRequest): Promise<SpaceRecord['grants'][number]> {
    this.requireWork(id)
    if (await this.activity.isAtWork(id)) throw new SpaceError('space_busy', 'An agent is at work in this space. Give it the key when that is done.')
    const grant = this.#keys.give(id, request)
    await this.change(id, { grants: [...this.require(id).grants.filter((known) => known.id !== grant.id), grant] })
    await this.restartAgent(id)
    return grant
  }

  async openDomain(id: string, domain: string): Promise<void> {
    const { network, wanted } = this.require(id)
    this.requireWork(id)
    const isOpen = (host: string) => host === domain || host.endsWith(`.${domain}`)
    await this.change(id, { network: { ...network, domains: [...new Set([...network.domains, domain])] }, wanted: wanted.filter((host) => !isOpen(host)) })
  }

  /** The user is asked once about each domain. */
  #noteWanted(id: string, host: string): Promise<void> {
    return this.#inTurn(`${id} wanted`, async () => {
      const { wanted, declined } = this.require(id)
      const isKnown = wanted.includes(host) || declined.includes(host)
      if (isKnown || wanted.length >= mostWanted || !allowlistDomain.safeParse(host).success) return
      await this.change(id, { wanted: [...wanted, host] })
    })
  }

  async declineDomain(id: string, domain: string): Promise<void> {
    const { wanted, declined } = this.require(id)
    await this.change(id, { wanted: wanted.filter((host) => host !== domain), declined: [...new Set([...declined, domain])] })
  }

  // ---- what happens in it

  async noteChanges(id: string): Promise<void> {
    await this.#lookForChanges(id).catch((error: unknown) => {
      if (this.#work.has(id)) this.needs.log.warn('spaces', 'Nobody knows whether a space has changes', error)
    })
  }

  async #lookForChanges(id: string): Promise<void> {
    const { commit, ...rest } = await commitSpaceFiles(await this.requirePlace(id))
    const { base, inBranch, inner, ...before } = this.require(id)
    const isApplicable = commit !== base?.commit && commit !== inBranch
    const hasOthers = listOthers(rest, inner).length > 0
    if (isApplicable !== before.isApplicable || hasOthers !== before.hasOthers) await this.change(id, { isApplicable, hasOthers })
  }

  /** What would be lost if the space went now. */
  async describeLoss(id: string): Promise<SpaceLoss> {
    const { activity } = this
    const [hasChanges, isAtWork] = await Promise.all([this.#hasChanges(id), this.#work.has(id) && activity.isAtWork(id).catch(() => false)])
    return { hasChanges, isAtWork, queued: activity.countQueued(id) }
  }

  async #hasChanges(id: string): Promise<boolean | null> {
    const { state } = this.require(id)
    if (state === 'failed' || state === 'missing') return false
    const isSure = state === 'running' ? await this.#lookForChanges(id).then(() => true, () => false) : this.require(id).isLookedThrough
    const { isApplicable, hasOthers } = this.require(id)
    return isApplicable || hasOthers || (isSure ? false : null)
  }

  async runSetup(id: string, commands = this.require(id).setupCommands): Promise<void> {
    const place = await this.requirePlace(id)
    if (this.require(id).setup?.state === 'running') throw new SpaceError('space_busy', 'The setup commands of this space are running already.')
    if (commands.length === 0) return
    const folder = this.require(id).directory
    await runSetupCommands({ ...place, folder }, commands, async (setup, setupOutput) => {
      const held = this.book.find(id)
      const isInterrupted = held?.setup?.startedAt === setup.startedAt && held.setup.state !== 'running'
      if (!held || isInterrupted) return false
      await this.book.change(id, { setup, setupOutput })
      this.needs.stream.publish({ type: 'morvalen:space-setup', properties: { spaceId: id } satisfies ServerEvents['morvalen:space-setup'] })
      return true
    })
    await this.noteChanges(id)
  }

  async #stopIdle(): Promise<void> {
    const { enabled, hours } = this.book.settings.idleStop
    if (!enabled) return
    for (const [id, { heardAt }] of this.#work) {
      if (Date.now() - heardAt < hours * hour || !(await this.activity.isIdle(id))) continue
      await this.stop(id).catch((error: unknown) => this.needs.log.warn('spaces', 'An idle space could not be stopped', error))
    }
  }

  /** Nobody sees them any more. Where something goes on, that comes first; typed keys are kept for another start. */
  async #stopOfClosedProjects(): Promise<void> {
    const projects = readProjects(this.needs.settings).map(({ path }) => normalizePath(path))
    for (const id of this.#work.keys()) {
      const { state, projectDirectory } = this.require(id)
      if (state !== 'running' || projects.includes(normalizePath(projectDirectory)) || !(await this.activity.isIdle(id))) continue
      await this.#halt(id).catch((error: unknown) => this.needs.log.warn('spaces', 'A space of a closed project could not be stopped', error))
    }
  }

  // ---- the other machine

  /** "" removes it. Its spaces are stopped, and wait there until it is named again. */
  async changeMachine(text: string): Promise<void> {
    const { book, places } = this
    const machine = readMachine(text)
    if (machine === null && text.trim()) throw new SpaceError('machine_invalid', 'Write it as for ssh: a name from your ssh settings, or user@host.')
    const place = machine === null ? null : places.of(machine)
    await place?.findEngine()
    const { machine: before } = book.settings
    if (machine !== before) {
      const left = book.spaces.filter((space) => before !== null && space.machine === before)
      if (left.some(({ state }) => state === 'preparing')) throw new SpaceError('space_busy', `A space is being made on ${before}. Wait until that is done.`)
      await Promise.all(left.map(({ id }) => this.stop(id)))
      await book.changeSettings({ machine })
      if (place) void this.#tidyUp(place)
    }
  }

  // ---- all of them

  /** Answers those that could not be stopped. */
  async stopAll(reason = 'Isolated spaces were switched off before this one was ready.'): Promise<(SpaceFailure & { id: string; name: string })[]> {
    const isMade = [...this.#making.keys()].map((id) => {
      this.#callOff(id, reason)
      return this.#inTurn(id, () => {})
    })
    await Promise.all(isMade)
    const running = this.book.spaces.filter(({ state }) => state === 'running' || state === 'unreachable')
    const failures = await Promise.all(running.map(async ({ id, name }) => {
      return this.stop(id).then(() => [], (error: unknown) => [{ id, name, ...describeFailure(error, 'engine_failed') }])
    }))
    return failures.flat()
  }

  async close(): Promise<void> {
    this.#timers.forEach(clearInterval)
    await this.stopAll(serverEnded)
  }
}

function describeError(error: unknown, code: string): SpaceError {
  const failure = describeFailure(error, code)
  return new SpaceError(failure.code, failure.message)
}
