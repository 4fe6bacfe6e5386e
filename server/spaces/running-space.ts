/*
 * Holds what connects this server with one running container: the gate for its web traffic, its
 * agent, a program that answers for its files and one that leads to its ports. Gate and agent are
 * started by explicit calls; the other two start at their first use, and callers share the promise
 * of that start. A single abort signal tells all of them that the space is closing. It can't be
 * reset, so a closed object is of no further use.
 */
import type { ChildProcessWithoutNullStreams } from 'node:child_process'
import { randomBytes } from 'node:crypto'
import type { Duplex } from 'node:stream'
import type { SpaceNetwork } from '../../src/contract/spaces'
import { pause } from '../../src/lib/pause'
import { readKernelTable } from '../browser-control/listening-ports'
import { sendRequest, type Target } from '../opencode/link/http-request'
import { keepAgentRunning, type OpenCodeConnection } from '../opencode/link/link'
import { untilAborted } from '../processes/until-aborted'
import type { Environment } from '../environment'
import type { Log } from '../log'
import type { Engine } from './engine/engine'
import { Gatekeeper, type Service } from './gate/gatekeeper'
import { createWebProxy } from './gate/web-proxy'
import { openGate, reachAgent, reachPrograms, type AgentOrder } from './inside/pipes'
import { filesOrder, insideCommand, spaceAgent } from './inside/space-program'
import { SpaceError } from './space-error'

/** In the space, where nothing else is taken. */
export const gatePort = 3128
/** In milliseconds. */
const longestStart = 60_000
/**
 * Tries after a gate has ended. The pauses grow by a second, 1 + 2 + 3, so the loss is reported
 * after about six seconds plus the tries themselves.
 */
const mostGates = 3

type Place = { engine: Engine; container: string; folder: string }
type Options = {
  environment: Pick<Environment, 'workingDirectory'>
  log: Log
  program: Pick<AgentOrder, 'command' | 'arguments'>
  /**
   * Functions and not values, so that the gatekeeper can ask anew while the space runs.
   */
  readNetwork: () => SpaceNetwork
  readServices: () => readonly Service[]
  onUnlisted: (host: string) => void
  /** Nothing in the space reaches the internet any more. */
  onGateLost: () => void
}

/** What this server does for a space while its container runs: the way out, and the way to its agent. */
export class RunningSpace {
  readonly gatekeeper: Gatekeeper
  #gate: ChildProcessWithoutNullStreams | null = null
  #agent: OpenCodeConnection | null = null
  #fileServer: ChildProcessWithoutNullStreams | null = null
  /**
   * The promise and not its result, so that questions at the same time share one start. Null: the
   * next question starts the program.
   */
  #files: Promise<Target> | null = null
  #waysIn: Promise<(port: number) => Duplex> | null = null
  readonly #closing = new AbortController()

  constructor(
    private readonly place: Place,
    private readonly options: Options,
  ) {
    this.gatekeeper = new Gatekeeper(options.readNetwork, options.onUnlisted, options.readServices)
  }

  async openGate(): Promise<void> {
    const { engine, container } = this.place
    const child = engine.spawn(insideCommand(container, 'gate', String(gatePort)))
    // Without a listener, a write to a gate that has just ended would raise an unhandled error and
    // could end the whole server.
    child.stdin.on('error', () => {})
    // Read and thrown away: a full pipe would block the child.
    child.stderr.resume()
    this.#gate = child
    await openGate(child, createWebProxy(this.gatekeeper))
    // Listened for only once the gate stands. A failed try therefore doesn't start a second loop
    // beside the one in #openAgain.
    child.on('exit', () => void this.#openAgain())
  }

  async #openAgain(): Promise<void> {
    for (let tries = 1; tries <= mostGates && !this.#closing.signal.aborted; tries += 1) {
      if (
        await this.openGate().then(
          () => true,
          () => false,
        )
      )
        return
      await pause(1_000 * tries)
    }
    // After close() the end of the gate is expected, so nobody is told.
    if (!this.#closing.signal.aborted) this.options.onGateLost()
  }

  /** Starts the agent, or starts it anew with these keys, which nobody else may learn. */
  async startAgent(keys: Record<string, string>, variables: Record<string, string> = {}): Promise<OpenCodeConnection> {
    const { environment, log, program } = this.options
    await this.#agent?.close()
    const agent = keepAgentRunning(log, { environment, chooseProgram: () => spaceAgent(this.place, program, { keys, variables }) })
    // Kept before the wait, so that close() can end an agent that isn't ready yet and
    // awaitLateAgent() can go on waiting for it after the error below.
    this.#agent = agent
    if (await untilAborted(agent.waitUntilReady(longestStart), this.#closing.signal)) return agent
    throw new SpaceError('start_failed', agent.state().lastError ?? 'The agent in this space did not start in time.')
  }

  /** Of an agent that did not start in time. Null: another one has taken its place, or the space has stopped. */
  async awaitLateAgent(): Promise<OpenCodeConnection | null> {
    const agent = this.#agent
    while (agent && agent === this.#agent && !this.#closing.signal.aborted) {
      // Compared again after the wait, during which startAgent() may have put another agent in its
      // place.
      if (await agent.waitUntilReady(longestStart)) return agent === this.#agent ? agent : null
      await pause(1_000)
    }
    return null
  }

  /** Asks the program that answers for the space's files. It is started by the first question, and again when it has ended. */
  async askFiles(path: string, init: RequestInit): Promise<Response> {
    const target = await (this.#files ??= this.#startFiles().catch((error: unknown) => {
      // A failed start is forgotten, or each later question would get the same rejection.
      this.#files = null
      throw new SpaceError('start_failed', `The files of this space cannot be shown. ${error instanceof Error ? error.message : ''}`)
    }))
    return sendRequest(target, path, init)
  }

  async #startFiles(): Promise<Target> {
    const { engine, container, folder } = this.place
    // Made anew for each start. The program gets it with its order, and every question carries it
    // as a bearer token.
    const secret = randomBytes(24).toString('base64url')
    const child = engine.spawn(insideCommand(container, 'agent'))
    child.stderr.resume()
    child.stdin.on('error', () => {})
    this.#fileServer = child
    // Ends the wait for the port when the program itself fails or exits before it has named one.
    const ended = new AbortController()
    child
      .on('error', () => ended.abort())
      .on('exit', () => {
        ended.abort()
        this.#files = null
      })
    const { port } = await reachAgent(child, filesOrder(folder, secret), ended.signal)
    return { url: `http://127.0.0.1:${port}`, authorization: `Bearer ${secret}` }
  }

  /** Leads to a program that listens in the space. */
  async connect(port: number): Promise<Duplex> {
    this.#waysIn ??= this.#openWaysIn()
    return (await this.#waysIn)(port)
  }

  #openWaysIn(): Promise<(port: number) => Duplex> {
    const { engine, container } = this.place
    // No field keeps this child: it is given the closing signal, which close() aborts.
    const child = engine.spawn(insideCommand(container, 'agent'), this.#closing.signal)
    child.stderr.resume()
    child.stdin.on('error', () => {})
    child.on('error', () => (this.#waysIn = null)).on('exit', () => (this.#waysIn = null))
    return reachPrograms(child, this.#closing.signal)
  }

  /** At which programs of the space listen. */
  async listPorts(): Promise<number[]> {
    const { engine, container } = this.place
    const tables = await Promise.all(['tcp', 'tcp6'].map((name) => engine.try(['exec', container, 'cat', `/proc/net/${name}`])))
    const ports = tables.flatMap(({ output }) => readKernelTable(output, { user: 0, own: new Set() }))
    // A port that is open for IPv4 and IPv6 stands in both tables, and the gate's own is no
    // program of the user: 8080, 3128, 3000 and 3000 become 3000, 8080.
    return [...new Set(ports)].filter((port) => port !== gatePort).toSorted((one, other) => one - other)
  }

  async close(): Promise<void> {
    // Has to come first: the exit of the gate below then finds the signal aborted, and neither
    // opens a new gate nor reports a loss.
    this.#closing.abort(new SpaceError('space_not_running', 'This space was stopped.'))
    this.#fileServer?.stdin.end()
    this.#fileServer?.kill()
    await this.#agent?.close()
    this.#gate?.stdin.end()
    this.#gate?.kill()
  }
}
