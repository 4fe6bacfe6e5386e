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
import { readProjects } from '../projects/known-projects'
import type { OpenCodeEvent, Services } from '../services'
import type { SessionArchive } from '../sessions/session-book'
import { SpaceChats } from './chats/space-chats'
import { commitSpaceFiles } from './changes/read-space-state'
import { SpaceRepository } from './changes/space-repository'
import {
  containerOf, copyPrograms, copyProject, createContainer, layOutFiles, readContainerState, removeContainer, removeForgotten,
} from './containers'
import { describeSpace, placeId } from './describe-space'
import { Engine } from './engine/engine'
import { PlaceImage } from './place-image'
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
type Work = { running: RunningSpace; isGateLost: boolean; heardAt: number }

const hour = 60 * 60_000
/** Questions at once. An agent may try any number of names. */
const mostWanted = 20
const idleCheck = hour / 12

/** Makes, starts, stops and removes the isolated spaces of this server. */
export class SpaceKeeper {
  readonly #work = new Map<string, Work>()
  readonly #keys = new SpaceKeys()
  readonly #inTurn = oneAtATimeByKey()
  readonly #idleTimer = setInterval(() => void this.#stopIdle(), idleCheck).unref()
  readonly #chats: SpaceChats
  readonly activity: SpaceActivity
  readonly image: PlaceImage
  #engine: Promise<Engine> | null = null

  private constructor(
    readonly needs: SpaceNeeds,
    readonly book: SpaceBook,
  ) {
    this.image = new PlaceImage(needs.environment.spaceImage, book)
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
      if (state === 'running') await book.change(id, { state: 'exited' })
      if (state !== 'preparing') continue
      await book.change(id, { state: 'failed', step: 'failed', failure: { code: 'create_failed', message: 'The server ended before this space was ready.' } })
    }
    for (const { id, sessions } of book.deleted) needs.openCode.addSpace(id, sessions as never)
    needs.openCode.onEvent((event) => this.#hear(event))
    needs.settings.onChange((keys) => keys.has('projects') && void this.#stopOfClosedProjects())
    if (!book.settings.isEnabled) return
    const names = book.spaces.map(({ id }) => id)
    const tidyUp = async () => {
      const engine = await this.findEngine()
      await removeForgotten(engine, needs.identity.serverId, names)
      await Promise.all(names.map((id) => this.#inTurn(id, async () => {
        // A start may have come first.
        if (this.#work.has(id) || !this.book.find(id)) return
        const state = await readContainerState(engine, id)
        if (state === 'running') await this.#stopContainer(engine, id)
        if (state === null && this.require(id).state === 'exited') await this.#change(id, { state: 'missing' })
      })))
    }
    void tidyUp().catch((error: unknown) => needs.log.warn('spaces', 'Spaces that an earlier server has left could not be looked at', error))
  }

  #hear(event: OpenCodeEvent): void {
    const id = spaceIdOfDirectory(event.location?.directory)
    const work = id === null ? undefined : this.#work.get(id)
    if (!id || !work) return
    work.heardAt = Date.now()
    this.#chats.hear(id, event)
    if (!event.type.startsWith('session.execution.') || event.type === 'session.execution.started') return
    void this.noteChanges(id)
    void this.#chats.keepAll(id, this.#listSecrets(id))
  }

  #listSecrets(id: string): string[] {
    return Object.values(this.#keys.read(this.require(id)))
  }

  /** Looked for again after a failure: somebody may have started it. */
  findEngine(): Promise<Engine> {
    return (this.#engine ??= Engine.find().catch((error: unknown) => {
      this.#engine = null
      throw error
    }))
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
    const isGateLost = this.#work.get(space.id)?.isGateLost ?? false
    return describeSpace(space, this.needs.settings, { isGateLost, missingKeys: this.#keys.listMissing(space) })
  }

  require(id: string): SpaceRecord {
    const space = this.book.find(id)
    if (!space) throw unknownSpace()
    return space
  }

  /** Where git and commands work in a space that runs. */
  async requirePlace(id: string): Promise<{ engine: Engine; container: string; folder: string }> {
    this.requireWork(id)
    return { engine: await this.findEngine(), container: containerOf(id), folder: spaceDirectory(id) }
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
    return { file: engine.program, arguments: ['exec', '-it', '--workdir', folder, '--env', 'TERM=xterm-256color', container, ...shell] }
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

  async #change(id: string, change: Partial<SpaceRecord>): Promise<void> {
    await this.book.change(id, change)
    this.#tell(id)
  }

  // ---- a new one

  async create(request: z.output<typeof newSpace>): Promise<SpaceEntry> {
    const { projectDirectory, name, network, setupCommands, grants, start } = request
    if (request.placeId !== placeId) throw new SpaceError('place_not_found', 'There is no such place for spaces.')
    if (!readProjects(this.needs.settings).some(({ path }) => path === projectDirectory)) {
      throw new SpaceError('project_not_registered', 'This folder is not one of your projects.')
    }
    const { root, pathInRoot } = await nameFromFolder(await requireCheckout(projectDirectory), projectDirectory)
    const id = `s-${Array.from({ length: 12 }, () => randomInt(36).toString(36)).join('')}`
    const setup = setupCommands.length > 0 ? {
      state: 'queued' as const, index: 0, total: setupCommands.length, command: setupCommands[0]!, timedOut: false, exitCode: null, startedAt: null, finishedAt: null,
    } : null
    await this.book.add({
      id, name, projectDirectory, root, network, setupCommands, setup, setupOutput: null, start: '', base: null, undo: null, writing: null, wanted: [], declined: [],
      directory: [spaceDirectory(id), ...pathInRoot.split(sep).filter(Boolean)].join('/'),
      state: 'preparing', step: 'image', failure: null, grants: grants.map((grant) => this.#keys.give(id, grant)), isApplicable: false, inBranch: null, isLookedThrough: false, sessions: [],
    })
    this.needs.openCode.addSpace(id)
    void this.#inTurn(id, () => this.#prepare(id, start)).catch((error: unknown) => this.needs.log.warn('spaces', 'A space could not be prepared', error))
    return this.#describe(this.require(id))
  }

  async #prepare(id: string, start: NewSpace['start']): Promise<void> {
    const step = async (name: SpaceRecord['step'], code: string, work: () => Promise<void>) => {
      await this.#change(id, { step: name })
      await work().catch((error: unknown) => {
        throw new SpaceError(describeFailure(error, code).code, describeFailure(error, code).message)
      })
    }
    const { environment, identity: { serverId } } = this.needs
    try {
      const engine = await this.findEngine()
      const repository = this.repositoryOf(id)
      const project = await requireCheckout(this.require(id).root)
      await step('image', 'image_failed', () => this.image.provide(engine))
      await step('create', 'create_failed', () => createContainer(engine, id, { image: environment.spaceImage, serverId }))
      await step('copy', 'copy_failed', async () => {
        await this.book.change(id, { start: await repository.create(project, start) })
        await copyProject(engine, id, project, repository)
      })
      await step('start', 'start_failed', async () => {
        await engine.run(['start', containerOf(id)])
        await layOutFiles(engine, id)
        const { commit } = await commitSpaceFiles({ engine, container: containerOf(id), folder: spaceDirectory(id) })
        await this.book.change(id, { base: { commit, tree: await repository.readTree(this.require(id).start) } })
        await this.#open(engine, id)
      })
      await this.#change(id, { state: 'running', step: 'ready' })
      void this.runSetup(id).catch(() => {})
    } catch (error) {
      await this.#close(id)
      await this.#change(id, { state: 'failed', step: 'failed', failure: describeFailure(error, 'create_failed') })
    }
  }

  // ---- running and standing still

  async #open(engine: Engine, id: string): Promise<void> {
    const { environment, log, openCode } = this.needs
    const program = await copyPrograms(engine, id, this.needs)
    const running = new RunningSpace({ engine, container: containerOf(id), folder: this.require(id).directory }, {
      environment, log, program,
      readNetwork: () => this.require(id).network,
      onUnlisted: (host) => void this.#noteWanted(id, host).catch((error: unknown) => log.warn('spaces', 'What a space wants to reach could not be noted', error)),
      onGateLost: () => void this.#noteLostGate(id, running),
    })
    this.#work.set(id, { running, isGateLost: false, heardAt: Date.now() })
    await running.openGate()
    openCode.connectSpace(id, await running.startAgent(this.#keys.read(this.require(id))))
  }

  /** Most often the whole container has ended, without a word to this server. */
  async #noteLostGate(id: string, running: RunningSpace): Promise<void> {
    const work = this.#work.get(id)
    if (work?.running !== running) return
    work.isGateLost = true
    const state = await this.findEngine().then((engine) => readContainerState(engine, id)).catch(() => 'running' as const)
    if (state !== 'running') await this.#close(id)
    await this.#change(id, state === 'running' ? {} : { state: state ?? 'missing' })
  }

  /** Ends what this server does for it. The container goes on. */
  async #close(id: string): Promise<void> {
    const work = this.#work.get(id)
    if (!work) return
    await this.#chats.keepAll(id, this.#listSecrets(id))
    this.needs.openCode.disconnectSpace(id)
    this.#work.delete(id)
    await work.running.close()
  }

  async #stopContainer(engine: Engine, id: string): Promise<void> {
    await this.#close(id)
    await engine.run(['stop', '--time', '5', containerOf(id)])
  }

  start(id: string): Promise<void> {
    return this.#inTurn(id, async () => {
      const { state } = this.require(id)
      if (state === 'running') return
      if (state !== 'exited') throw new SpaceError('space_not_running', 'This space cannot be started.')
      const engine = await this.findEngine()
      try {
        // A container that was left halfway, as when the machine is switched off, would not start.
        await engine.try(['stop', '--time', '5', containerOf(id)])
        await engine.run(['start', containerOf(id)])
        await this.#open(engine, id)
      } catch (error) {
        const left = await readContainerState(engine, id)
        if (left === 'running') await this.#stopContainer(engine, id)
        else await this.#close(id)
        if (left === null) await this.#change(id, { state: 'missing' })
        throw describeError(error, 'start_failed')
      }
      await this.#change(id, { state: 'running', failure: null, isLookedThrough: false })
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
      if (state !== 'running') return
      const engine = await this.findEngine()
      // The end of the container would look like a failure of the command.
      if (setup?.state === 'running') await this.book.change(id, { setup: { ...setup, state: 'interrupted' } })
      const isLookedThrough = await this.#lookForChanges(id).then(() => true, () => false)
      await this.#stopContainer(engine, id)
      await this.#change(id, { state: 'exited', isLookedThrough })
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
      this.needs.openCode.connectSpace(id, await running.startAgent(this.#keys.read(this.require(id))))
    })
  }

  /** Its files are lost. Its chats go into the archive, where they can be read; answers how many. */
  remove(id: string, { deleteUnsavedChats }: { deleteUnsavedChats: boolean }): Promise<number> {
    if (this.require(id).state === 'preparing') throw new SpaceError('space_busy', 'This space is still being prepared.')
    return this.#inTurn(id, async () => {
      const { kept, ...unkept } = await this.#chats.keepForArchive(id, { isRunning: this.#work.has(id) })
      if (unkept.failed + unkept.tooLarge.length > 0 && !deleteUnsavedChats) {
        throw new SpaceError('chats_not_saved', 'Not all chats of this space can be kept without it.', unkept)
      }
      const { state } = this.require(id)
      await this.#close(id)
      // A space that could not be made may have no engine to ask.
      const engine = await this.findEngine().catch((error: unknown) => {
        if (state !== 'failed' && state !== 'missing') throw error
      })
      if (engine) await removeContainer(engine, id)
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
    await this.#change(id, { grants: [...this.require(id).grants.filter((known) => known.id !== grant.id), grant] })
    await this.restartAgent(id)
    return grant
  }

  async openDomain(id: string, domain: string): Promise<void> {
    const { network, wanted } = this.require(id)
    this.requireWork(id)
    const isOpen = (host: string) => host === domain || host.endsWith(`.${domain}`)
    await this.#change(id, { network: { ...network, domains: [...new Set([...network.domains, domain])] }, wanted: wanted.filter((host) => !isOpen(host)) })
  }

  /** The user is asked once about each domain. */
  #noteWanted(id: string, host: string): Promise<void> {
    return this.#inTurn(`${id} wanted`, async () => {
      const { wanted, declined } = this.require(id)
      const isKnown = wanted.includes(host) || declined.includes(host)
      if (isKnown || wanted.length >= mostWanted || !allowlistDomain.safeParse(host).success) return
      await this.#change(id, { wanted: [...wanted, host] })
    })
  }

  async declineDomain(id: string, domain: string): Promise<void> {
    const { wanted, declined } = this.require(id)
    await this.#change(id, { wanted: wanted.filter((host) => host !== domain), declined: [...new Set([...declined, domain])] })
  }

  // ---- what happens in it

  async noteChanges(id: string): Promise<void> {
    await this.#lookForChanges(id).catch((error: unknown) => {
      if (this.#work.has(id)) this.needs.log.warn('spaces', 'Nobody knows whether a space has changes', error)
    })
  }

  async #lookForChanges(id: string): Promise<void> {
    const { commit } = await commitSpaceFiles(await this.requirePlace(id))
    const { base, inBranch, isApplicable: before } = this.require(id)
    const isApplicable = commit !== base?.commit && commit !== inBranch
    if (isApplicable !== before) await this.#change(id, { isApplicable })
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
    return this.require(id).isApplicable || (isSure ? false : null)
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

  // ---- all of them

  /** Answers those that could not be stopped. */
  async stopAll(): Promise<(SpaceFailure & { id: string; name: string })[]> {
    const running = this.book.spaces.filter(({ state }) => state === 'running')
    const failures = await Promise.all(running.map(async ({ id, name }) => {
      return this.stop(id).then(() => [], (error: unknown) => [{ id, name, ...describeFailure(error, 'engine_failed') }])
    }))
    return failures.flat()
  }

  async close(): Promise<void> {
    clearInterval(this.#idleTimer)
    await this.stopAll()
  }
}

function describeError(error: unknown, code: string): SpaceError {
  const failure = describeFailure(error, code)
  return new SpaceError(failure.code, failure.message)
}
