/*
 * Keeps an entry in memory for each space that this server is serving, from `open` until `leave`.
 * Opening copies programs into the container, opens the gate to the network, then starts the agent
 * and connects it to OpenCode. Closing keeps the chats, drops the entry, disconnects the agent and
 * closes the space. The entry is the shared state: late callbacks compare their `RunningSpace`
 * with it to tell whether they still count. The lasting state is in the book, which the keeper
 * changes around these calls.
 */
import { spaceDirectory } from '../../src/contract/space-folders'
import type { JoinedLink } from '../opencode/link/joined-link'
import type { OpenCodeConnection } from '../opencode/link/link'
import type { Services } from '../services'
import type { SpaceChats } from './chats/space-chats'
import { containerOf, copyConfiguration, copyPrograms, makeWorkFolder, stopContainer } from './containers'
import type { Engine } from './engine/engine'
import type { Places } from './places/places'
import { type GrantedProviders, readGrantedProviders } from './providers/granted-providers'
import { stoppedSpace } from './refusals'
import { RunningSpace } from './running-space'
import type { SpaceBook } from './space-book'
import type { SpaceDomains } from './space-domains'
import type { SpaceKeys } from './space-keys'

type Needs = Pick<Services, 'environment' | 'settings' | 'log'> & { openCode: JoinedLink }
type Parts = { book: SpaceBook; places: Places; keys: SpaceKeys; domains: SpaceDomains; chats: SpaceChats }
/**
 * `providers` is null until the agent's configuration has been copied; readers then fall back to
 * empty lists or to the keys of the book's record.
 */
type Entry = { space: RunningSpace; isGateLost: boolean; heardAt: number; providers: GrantedProviders | null }

/** The spaces for which this server does something at the moment. */
export class RunningSpaces {
  readonly #entries = new Map<string, Entry>()
  /** Called when nothing in a space reaches the internet any more. */
  onGateLost: (id: string, space: RunningSpace) => void = () => {}

  constructor(
    private readonly needs: Needs,
    private readonly parts: Parts,
  ) {}

  ids(): Iterable<string> {
    return this.#entries.keys()
  }

  find(id: string): RunningSpace | undefined {
    return this.#entries.get(id)?.space
  }

  require(id: string): RunningSpace {
    // One that was deleted is not only stopped.
    const { state } = this.parts.book.require(id)
    const space = this.find(id)
    // Both are needed: during a start the entry is there before the book says "running", and
    // during a stop the entry goes while the book still says it.
    if (!space || state !== 'running') throw stoppedSpace()
    return space
  }

  /** Where git and commands work in a space that runs. */
  async requirePlace(id: string): Promise<{ engine: Engine; container: string; folder: string }> {
    this.require(id)
    // The folder is the top of the space's files. The record's `directory`, where the chats work,
    // can lie deeper.
    return { engine: await this.parts.places.engineOf(id), container: containerOf(id), folder: spaceDirectory(id) }
  }

  isGateLost(id: string): boolean {
    return this.#entries.get(id)?.isGateLost ?? false
  }

  accessFailures(id: string): GrantedProviders['failures'] {
    return this.#entries.get(id)?.providers?.failures ?? []
  }

  /** When its agent last told something. */
  heardAt(id: string): number {
    return this.#entries.get(id)?.heardAt ?? 0
  }

  noteHeard(id: string): void {
    const entry = this.#entries.get(id)
    if (entry) entry.heardAt = Date.now()
  }

  /** Opens a space whose container runs. `signal`: ends that before it is done. */
  async open(engine: Engine, id: string, signal?: AbortSignal): Promise<void> {
    const { environment, log, openCode } = this.needs
    const { book, domains } = this.parts
    const { directory: folder } = book.require(id)
    const program = await copyPrograms(engine, id, this.needs)
    await makeWorkFolder(engine, id, folder)
    const space = new RunningSpace(
      { engine, container: containerOf(id), folder },
      {
        environment,
        log,
        program,
        // These are functions because both answers change while the space runs: a domain may be
        // opened, and each start of the agent reads the providers anew.
        readNetwork: () => book.require(id).network,
        readServices: () => this.#entries.get(id)?.providers?.services ?? [],
        onUnlisted: (host) =>
          void domains
            .noteWanted(id, host)
            .catch((error: unknown) => log.warn('spaces', 'What a space wants to reach could not be noted', error)),
        onGateLost: () => this.#noteLostGate(id, space),
      },
    )
    // A listener added to a signal that has already aborted is never called, so an abort during
    // the copying has to be caught here.
    signal?.throwIfAborted()
    signal?.addEventListener('abort', () => void space.close())
    // Set before the gate opens, since a lost gate and the list of services are both looked up
    // through this entry.
    this.#entries.set(id, { space, isGateLost: false, heardAt: Date.now(), providers: null })
    await space.openGate()
    openCode.connectSpace(id, await this.#startAgent(engine, id, space))
  }

  #noteLostGate(id: string, space: RunningSpace): void {
    const entry = this.#entries.get(id)
    // A space that was left, or opened anew under the same id, must not be marked by its
    // predecessor's gate.
    if (entry?.space !== space) return
    entry.isGateLost = true
    this.onGateLost(id, space)
  }

  /** With the keys and providers that it has by now. */
  async #startAgent(engine: Engine, id: string, space: RunningSpace): Promise<OpenCodeConnection> {
    const record = this.parts.book.require(id)
    const providers = await readGrantedProviders(record, this.parts.keys.read(record))
    const folder = await copyConfiguration(engine, id, providers.configuration)
    const entry = this.#entries.get(id)
    // Noted before the agent starts, so that its services can already be looked up. The entry may
    // have gone during the copying.
    if (entry) entry.providers = providers
    return space.startAgent(providers.keys, folder === null ? {} : { OPENCODE_CONFIG_DIR: folder })
  }

  async restartAgent(id: string): Promise<void> {
    const space = this.require(id)
    this.needs.openCode.disconnectSpace(id)
    try {
      this.needs.openCode.connectSpace(id, await this.#startAgent(await this.parts.places.engineOf(id), id, space))
    } catch (error) {
      // It may only be slow.
      void space.awaitLateAgent().then((agent) => agent && this.find(id) === space && this.needs.openCode.connectSpace(id, agent))
      throw error
    }
  }

  keepChats(id: string): Promise<void> {
    const { book, keys, chats } = this.parts
    return chats.keepAll(id, Object.values(this.#entries.get(id)?.providers?.keys ?? keys.read(book.require(id))))
  }

  /** Ends what this server does for it. The container goes on. */
  async close(id: string): Promise<void> {
    if (!this.find(id)) return
    // The chats are kept while the agent is still connected; `leave` would cut it off.
    await this.keepChats(id)
    await this.leave(id)
    await this.parts.chats.keepList(id)
  }

  /** Without its chats. */
  async leave(id: string): Promise<void> {
    const space = this.find(id)
    // Dropped first, so that a gate that closes from here on is not reported as lost.
    this.#entries.delete(id)
    this.needs.openCode.disconnectSpace(id)
    await space?.close()
  }

  async stopContainer(engine: Engine, id: string): Promise<void> {
    await this.close(id)
    await stopContainer(engine, id)
  }
}
