import { rm } from 'node:fs/promises'
import type { Duplex } from 'node:stream'
import type { z } from 'zod'
import type { ServerEvents } from '../../src/contract/opencode'
import { spaceDirectory, spaceIdOfDirectory } from '../../src/contract/space-folders'
import type { GrantRequest, newSpace, SpaceEntry, SpaceFailure, spaceRemovalRequest } from '../../src/contract/spaces'
import { oneAtATimeByKey } from '../../src/lib/in-turn'
import { refuseIfChanged } from '../http/asked-state'
import type { JoinedLink } from '../opencode/link/joined-link'
import type { OpenCodeEvent } from '../opencode/link/open-code-link'
import { readProjects } from '../projects/known-projects'
import type { Services } from '../services'
import type { SessionArchive } from '../sessions/session-book'
import { SpaceChats } from './chats/space-chats'
import { containerOf, readContainerState, removeContainer } from './containers'
import { describeSpace, isStranded } from './describe-space'
import { readMachine } from './engine/machine'
import { type Place, Places } from './places/places'
import { spacesOff } from './refusals'
import { RunningSpaces } from './running-spaces'
import { ForgottenSpaces } from './forgotten-spaces'
import { SpaceActivity } from './space-activity'
import { SpaceBook, type SpaceRecord } from './space-book'
import { SpaceDomains } from './space-domains'
import { describeFailure, failAs, SpaceError } from './space-error'
import { SpaceKeys } from './space-keys'
import { SpaceLosses } from './space-losses'
import { SpaceMaker } from './space-maker'
import { SpaceRest } from './space-rest'
import { SpaceSetup } from './space-setup'
import { endTerminalPrograms, listTerminalCommands, markTerminal } from './space-terminals'

type SpaceNeeds = Pick<Services, 'environment' | 'settings' | 'stream' | 'queues' | 'terminals' | 'log'> & {
  identity: Pick<Services, 'serverId'>
  openCode: JoinedLink
  sessions: Pick<SessionArchive, 'archive' | 'forget' | 'metadata' | 'patchMetadata'>
}

const serverEnded = 'The server ended before this space was ready.'

/** What the other rooms know of the spaces. */
export type IsolatedSpaces = {
  /** The user has switched them on. */
  isEnabled: boolean
  /** Whether this folder was that of a space which has gone: its chats can only be read. */
  isDeleted(directory: string): boolean
  /** Whether this folder is that of a space that stands still until its user starts it. */
  isStopped(directory: string): boolean
  /** The folder of the project that a space was made for. Null: there is no such space. */
  projectOf(id: string): string | null
  /** Leads to a program that listens in a space. */
  connect(id: string, port: number): Promise<Duplex>
  /** At which programs in a space listen. */
  listPorts(id: string): Promise<number[]>
  /** Resolves when the space runs, which it may have done before. */
  start(id: string): Promise<void>
  /** Stops them all. */
  close(): Promise<void>
}

/** Starts, stops and removes the isolated spaces of this server. What else there is to them is with the parts that it puts together. */
export class SpaceKeeper implements IsolatedSpaces {
  /** What is done with a space waits for what is being done with it. */
  readonly inTurn = oneAtATimeByKey()
  readonly #keys = new SpaceKeys()
  readonly places: Places
  readonly activity: SpaceActivity
  readonly domains: SpaceDomains
  readonly running: RunningSpaces
  readonly losses: SpaceLosses
  readonly setup: SpaceSetup
  readonly #rest: SpaceRest
  readonly forgotten: ForgottenSpaces
  readonly #chats: SpaceChats
  readonly #maker: SpaceMaker

  private constructor(
    readonly needs: SpaceNeeds,
    readonly book: SpaceBook,
  ) {
    this.places = new Places(needs.environment.spaceImage, book)
    this.activity = new SpaceActivity(needs, book)
    this.domains = new SpaceDomains(book)
    this.#chats = new SpaceChats(needs, book)
    this.running = new RunningSpaces(needs, { book, places: this.places, keys: this.#keys, domains: this.domains, chats: this.#chats })
    this.losses = new SpaceLosses(needs.log, this)
    this.setup = new SpaceSetup(needs.stream, this)
    this.#rest = new SpaceRest(needs, book)
    this.forgotten = new ForgottenSpaces(needs.identity.serverId, book)
    this.#maker = new SpaceMaker(needs, {
      book,
      places: this.places,
      keys: this.#keys,
      running: this.running,
      setup: this.setup,
      inTurn: this.inTurn,
    })
  }

  static async open(needs: SpaceNeeds): Promise<SpaceKeeper> {
    const keeper = new SpaceKeeper(needs, await SpaceBook.open(needs.environment.dataDirectory, needs.stream))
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
      await rm(book.folderOf(id), { recursive: true, force: true }).catch(() => {})
    }
    for (const { id, sessions } of book.deleted) needs.openCode.addSpace(id, sessions as never)
    needs.openCode.onEvent((event) => this.#hear(event))
  }

  #hear(event: OpenCodeEvent): void {
    const id = spaceIdOfDirectory(event.location?.directory)
    if (!id || !this.running.find(id)) return
    this.running.noteHeard(id)
    this.#chats.hear(id, event)
    if (event.type === 'session.execution.started') {
      // If the server ended during its first answer, a new chat would be in no list until the space runs again.
      const isKept = this.book.find(id)?.sessions.some((session) => (session as { id: string }).id === event.data.sessionID)
      if (!isKept) void this.running.keepChats(id)
    }
    if (!event.type.startsWith('session.execution.') || event.type === 'session.execution.started') return
    // The agent was ended, and can't be asked any more.
    if (!this.needs.openCode.state(spaceDirectory(id)).ready) return
    void this.losses.tryToLookForChanges(id)
    void this.running.keepChats(id)
  }

  get isEnabled(): boolean {
    return this.book.settings.isEnabled
  }

  isDeleted(directory: string): boolean {
    const id = spaceIdOfDirectory(directory)
    return this.book.deleted.some((space) => space.id === id)
  }

  isStopped(directory: string): boolean {
    const id = spaceIdOfDirectory(directory)
    return id !== null && ['exited', 'missing'].includes(this.book.find(id)?.state ?? 'missing')
  }

  list(): SpaceEntry[] {
    return this.book.spaces.map((space) => this.#describe(space))
  }

  #describe(space: SpaceRecord): SpaceEntry {
    return describeSpace(space, {
      projects: readProjects(this.needs.settings),
      machine: this.book.settings.machine,
      isGateLost: this.running.isGateLost(space.id),
      missingKeys: this.#keys.listMissing(space),
      accessFailures: this.running.accessFailures(space.id),
    })
  }

  /** Null for a folder of this machine. */
  async findShell(folder: string, terminalId: string, command?: string): Promise<{ file: string; arguments: string[] } | null> {
    const id = spaceIdOfDirectory(folder)
    if (id === null) return null
    const { engine, container } = await this.running.requirePlace(id)
    const shell = command === undefined ? ['bash', '-l'] : ['bash', '-c', command]
    const options = ['--workdir', folder, '--env', 'TERM=xterm-256color']
    return engine.commandLine(['exec', '-it', ...options, container, ...markTerminal(terminalId, shell)], { hasTerminal: true })
  }

  async listTerminalCommands(id: string, terminalId: string): Promise<string[]> {
    return this.running.find(id) ? listTerminalCommands(await this.running.requirePlace(id), terminalId) : []
  }

  async endTerminal(id: string, terminalId: string, signal: 'HUP' | 'TERM'): Promise<void> {
    if (this.running.find(id)) await endTerminalPrograms(await this.running.requirePlace(id), terminalId, signal)
  }

  connect(id: string, port: number): Promise<Duplex> {
    return this.running.require(id).connect(port)
  }

  listPorts(id: string): Promise<number[]> {
    return this.running.require(id).listPorts()
  }

  projectOf(id: string): string | null {
    return this.book.find(id)?.projectDirectory ?? null
  }

  async create(request: z.output<typeof newSpace>): Promise<SpaceEntry> {
    return this.#describe(await this.#maker.begin(request))
  }

  // ---- running and standing still

  start(id: string): Promise<void> {
    return this.#startFrom('exited', id)
  }

  /** A space that was out of reach. */
  startLost(id: string): Promise<void> {
    return this.#startFrom('unreachable', id)
  }

  #startFrom(before: 'exited' | 'unreachable', id: string): Promise<void> {
    const { book, running } = this
    return this.inTurn(id, async () => {
      const space = book.require(id)
      // They may have been switched off while this start waited for its turn.
      if (!this.isEnabled) throw spacesOff()
      if (space.state === 'running') return
      if (space.state !== before || isStranded(space, book.settings))
        throw new SpaceError('space_not_running', 'This space cannot be started.')
      await this.#rest.beginIfForgotten(id)
      const engine = await this.places.engineOf(id)
      try {
        // A container that was left halfway, as when the machine is switched off, would not start.
        await engine.try(['stop', '-t', '5', containerOf(id)])
        await engine.run(['start', containerOf(id)])
        await running.open(engine, id)
      } catch (error) {
        const left = await readContainerState(engine, id).catch(() => undefined)
        if (left === 'running') await running.stopContainer(engine, id)
        else await running.close(id)
        await book.changeAndTell(id, { state: left === null ? 'missing' : 'exited', failure: null })
        throw failAs(error, 'start_failed')
      }
      await book.changeAndTell(id, { state: 'running', failure: null, isLookedThrough: false })
    })
  }

  async stopForUser(id: string): Promise<void> {
    await this.stop(id)
    await this.#rest.begin(id)
  }

  async stop(id: string): Promise<void> {
    await this.halt(id)
    this.#keys.forget(id)
  }

  /** Keeps the keys for another start. */
  halt(id: string): Promise<void> {
    const { book, places, running } = this
    return this.inTurn(id, async () => {
      const { state, setup } = book.require(id)
      if (state === 'unreachable') return book.changeAndTell(id, { state: 'exited', failure: null })
      if (state !== 'running') return
      const engine = await places.engineOf(id)
      // The end of the container would look like a failure of the command.
      if (setup?.state === 'running') await book.change(id, { setup: { ...setup, state: 'interrupted' } })
      const isLookedThrough = await this.losses.lookForChanges(id).then(
        () => true,
        () => false,
      )
      await running.stopContainer(engine, id).catch(async (error: unknown) => {
        // Without this server nothing goes on there, and the next start sees to the container.
        if (
          await places.readState(id).then(
            () => true,
            () => false,
          )
        )
          throw error
      })
      await book.changeAndTell(id, { state: 'exited', isLookedThrough })
    })
  }

  async restart(id: string): Promise<void> {
    this.running.require(id)
    // Both at once, so that a stop from another window comes before or after them, and counts.
    await Promise.all([this.halt(id), this.start(id)])
  }

  restartAgent(id: string): Promise<void> {
    return this.inTurn(id, () => this.running.restartAgent(id))
  }

  /** The agent gets its keys as it starts, so it starts anew, unless it is at work. */
  giveKey(id: string, request: GrantRequest): Promise<SpaceRecord['grants'][number]> {
    return this.inTurn(id, async () => {
      this.running.require(id)
      if (await this.activity.isAtWork(id))
        throw new SpaceError('space_busy', 'An agent is at work in this space. Give it the key when that is done.')
      const grant = this.#keys.give(id, request)
      await this.book.changeAndTell(id, { grants: [...this.book.require(id).grants.filter((known) => known.id !== grant.id), grant] })
      await this.running.restartAgent(id)
      return grant
    })
  }

  /**
   * Its files are lost. Its chats go into the archive, where they can be read; answers how many. One that is being made is called off.
   * `state`: what the user knew when they agreed.
   */
  remove(id: string, { deleteUnsavedChats, state }: z.output<typeof spaceRemovalRequest>): Promise<number> {
    const { book, places, running } = this
    this.#maker.callOff(id, 'The making of this space was called off.')
    return this.inTurn(id, async () => {
      const { kept, ...unkept } = await this.#chats.keepForArchive(id, { isRunning: running.find(id) !== undefined })
      if (unkept.failed + unkept.tooLarge.length > 0 && !deleteUnsavedChats) {
        throw new SpaceError('chats_not_saved', 'Not all chats of this space can be kept without it.', unkept)
      }
      await refuseIfChanged(state, () => this.losses.readState(id))
      await running.close(id)
      await places
        .engineOf(id)
        .then((engine) => removeContainer(engine, id))
        .catch(async (error: unknown) => {
          if (
            await places.readState(id).then(
              () => true,
              () => false,
            )
          )
            throw error
          // Without an engine that answers there is nobody to wait for. When it answers again, the container is removed.
          await book.noteLeftBehind(id, true)
        })
      await rm(book.folderOf(id), { recursive: true, force: true, maxRetries: 5 })
      await this.needs.sessions.archive(
        kept.map((session) => session.id),
        Date.now(),
      )
      await this.#chats.leave(id, kept)
      const { queues } = this.needs
      const waiting = queues.sessionIds().filter((session) => spaceIdOfDirectory(queues.queueOf(session).directory) === id)
      for (const session of waiting) await queues.change(session, (queue) => ({ ...queue, items: [] }))
      this.needs.stream.publish({
        type: 'morvalen:space-stream',
        properties: { spaceId: id, status: 'disconnected' } satisfies ServerEvents['morvalen:space-stream'],
      })
      this.#keys.forget(id)
      return kept.filter(({ parentID }) => !parentID).length
    })
  }

  // ---- many of them

  /** "" removes the other machine: its spaces are stopped, and wait there until it is named again. Answers the place that has come. */
  async changeMachine(text: string): Promise<Place | null> {
    const { book, places } = this
    const machine = readMachine(text)
    if (machine === null && text.trim())
      throw new SpaceError('machine_invalid', 'Write it as for ssh: a name from your ssh settings, or user@host.')
    const place = machine === null ? null : places.of(machine)
    await place?.findEngine()
    const { machine: before } = book.settings
    if (machine === before) return null
    const left = book.spaces.filter((space) => before !== null && space.machine === before)
    if (left.some(({ state }) => state === 'preparing'))
      throw new SpaceError('space_busy', `A space is being made on ${before}. Wait until that is done.`)
    await Promise.all(left.map(({ id }) => this.stop(id)))
    await book.changeSettings({ machine })
    return place
  }

  /** Answers those that could not be stopped. */
  async stopAll(
    reason = 'Isolated spaces were switched off before this one was ready.',
  ): Promise<(SpaceFailure & { id: string; name: string })[]> {
    await this.#maker.callOffAll(reason)
    // One that stands still may be starting.
    const stoppable = this.book.spaces.filter(({ state }) => ['running', 'unreachable', 'exited'].includes(state))
    const failures = await Promise.all(
      stoppable.map(async ({ id, name }) => {
        return this.stop(id).then(
          () => [],
          (error: unknown) => [{ id, name, ...describeFailure(error, 'engine_failed') }],
        )
      }),
    )
    return failures.flat()
  }

  async close(): Promise<void> {
    await this.stopAll(serverEnded)
  }
}
