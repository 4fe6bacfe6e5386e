import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { readSetting } from '../../../src/contract/settings'
import type { VariableStore } from '../../config/environment-variables'
import type { Environment } from '../../environment'
import type { Log } from '../../log'
import type { SettingsFile } from '../../settings/settings-file'
import { type AgentOptions, AgentProcess } from '../process/agent-process'
import { demonstrationAgent } from '../process/agent-program'
import { FoundOpenCode } from '../process/found-opencode'
import { endLeftServices, installedOpenCode } from '../process/installed-opencode'
import { OpenCodeDownError } from './down-error'
import { readEventStream } from './event-reader'
import { basicAuthorization, sendRequest, type Target } from './http-request'
import { Listeners } from './listeners'
import type { OpenCodeEvent, OpenCodeLink, OpenCodeState } from './open-code-link'
import { readVersion, UnusableOpenCode } from './read-version'

const longestPause = 3_000
/** A connection that lasted this long was sound: after its end the next attempt does not wait. */
const soundConnection = 10_000
/** After so many failed attempts an agent that still runs is taken for hung. */
const attemptsWithHungAgent = 4

type SessionAtWork = { sessionId: string; directory: string | undefined }

export type OpenCodeConnection = OpenCodeLink & {
  /** The agent of this server has ended, on purpose or not, while this session was at work. */
  onInterruption(listener: (session: SessionAtWork) => void): void
  /** OpenCode cannot be reached any more. When it is back, there is a gap in the events. */
  onOutage(listener: () => void): void
  /** Ends the agent of this server, if there is one, and all waiting. */
  close(): Promise<void>
}

type Services = {
  environment: Pick<
    Environment,
    'openCodeUrl' | 'openCodeCredentials' | 'dataDirectory' | 'workingDirectory' | 'fixedProgram' | 'agentCommand' | 'looksForOpenCode'
  >
  log: Log
  variables?: Pick<VariableStore, 'read'>
  settings?: Pick<SettingsFile, 'read' | 'change'>
}

/**
 * Connects to the OpenCode at the address of the environment, or starts an agent: the OpenCode that the settings name, else the
 * demonstration agent. Stays connected until closed.
 */
export function createOpenCodeLink(services: Services): OpenCodeConnection {
  const { environment, log, variables, settings } = services
  const { openCodeUrl: url, openCodeCredentials: credentials } = environment
  if (url !== null) {
    const authorization = credentials && basicAuthorization(credentials.user, credentials.password)
    return stayConnected(new Link(log, { url, authorization }))
  }
  const serviceFolder = join(environment.dataDirectory, 'opencode-services')
  const found = new FoundOpenCode(environment, settings, log)
  const chooseProgram = () => {
    const binary = environment.fixedProgram?.binary ?? (readSetting(settings?.read(), 'opencodeBinary') || found.program)
    return binary ? installedOpenCode(binary, serviceFolder) : demonstrationAgent(environment)
  }
  const nameChooser = () => {
    if (environment.fixedProgram) return environment.fixedProgram.source === 'policy' ? 'The policy of this machine' : 'OPENCODE_BINARY'
    return readSetting(settings?.read(), 'opencodeBinary') ? 'Settings, General' : null
  }
  const prepare = async () => {
    await endLeftServices(serviceFolder).catch((error: unknown) => {
      log.warn('opencode', 'An OpenCode that an earlier server has left could not be ended', error)
    })
    if (!environment.fixedProgram) await found.look()
  }
  const judge = (isUsable: boolean) => found.judge(isUsable)
  const readVariables = () => variables?.read(null) ?? {}
  return stayConnected(new Link(log, { environment, chooseProgram, nameChooser, readVariables, prepare, judge }))
}

/** Starts this program as an agent, and again whenever it ends. */
export function keepAgentRunning(log: Log, agent: Pick<OwnAgent, 'environment' | 'chooseProgram'>): OpenCodeConnection {
  return stayConnected(new Link(log, { ...agent, readVariables: () => ({}), prepare: async () => {} }))
}

function stayConnected(link: Link): OpenCodeConnection {
  void link.stayConnected()
  return link
}

type OwnAgent = Pick<AgentOptions, 'environment' | 'chooseProgram' | 'readVariables'> & {
  /** Where the program can be changed; null: nobody has chosen one. */
  nameChooser?(): string | null
  /** Done once, before the first start. */
  prepare(): Promise<void>
  /** Told whether the started program can be used. True: another one is to take its place at once. */
  judge?(isUsable: boolean): boolean
}

class Link implements OpenCodeConnection {
  readonly #log: Log
  /** Of an OpenCode that runs by itself. */
  readonly #address: string | null
  /** Null: OpenCode runs by itself. */
  readonly #agent: AgentProcess | null
  readonly #reach: () => Promise<Target>
  readonly #judge: OwnAgent['judge']
  readonly #nameChooser: OwnAgent['nameChooser']
  readonly #closing = new AbortController()
  readonly #eventListeners: Listeners<[event: OpenCodeEvent, json?: string]>
  readonly #gapListeners: Listeners<[space: null]>
  readonly #readyListeners = new Set<() => void>()
  readonly #outageListeners: Listeners<[]>
  readonly #interruptionListeners: Listeners<[session: SessionAtWork]>
  /** By id, to tell which of them a restart interrupted. */
  readonly #atWork = new Map<string, SessionAtWork>()
  /** Set while OpenCode answers. */
  #target: Target | null = null
  #port: number | null = null
  #version: string | null = null
  #lastError: string | null = null
  #isSilent = false
  #hadEvents = false
  #history: NonNullable<OpenCodeState['history']> = {}

  constructor(log: Log, source: Target | OwnAgent) {
    this.#log = log
    this.#eventListeners = new Listeners(log, "An event of OpenCode's")
    this.#gapListeners = new Listeners(log, 'A gap in the events')
    this.#outageListeners = new Listeners(log, 'An outage')
    this.#interruptionListeners = new Listeners(log, 'An interruption')
    if ('url' in source) {
      this.#address = source.url
      this.#agent = null
      this.#reach = () => Promise.resolve(source)
      this.#port = portOf(source.url)
    } else {
      let preparing: Promise<void> | undefined
      const agent = new AgentProcess({ ...source, log, onDeath: () => this.#noteDeath() })
      this.#address = null
      this.#agent = agent
      this.#judge = source.judge
      this.#nameChooser = source.nameChooser
      this.#reach = async () => {
        await (preparing ??= source.prepare())
        return agent.reach()
      }
    }
  }

  // ---- requests

  async request(path: string, { directory, ...init }: RequestInit & { directory?: string } = {}): Promise<Response> {
    if (!this.#target) throw new OpenCodeDownError()
    const headers = new Headers(init.headers)
    if (directory !== undefined) headers.set('x-opencode-directory', encodeURIComponent(directory))
    const address = directory === undefined ? path : nameDirectory(path, directory)
    const response = await sendRequest(this.#target, address, { ...init, headers }).catch((error: unknown) => {
      if (init.signal?.aborted) throw error
      throw new OpenCodeDownError('OpenCode cannot be reached.', { cause: error }, 'opencode-unreachable')
    })
    // OpenCode has refused the server, not the user: passed on, this answer would sign the user out.
    if (response.status === 401)
      throw new OpenCodeDownError('OpenCode does not accept the credentials of this server.', {}, 'opencode-locked')
    return response
  }

  state(): OpenCodeState {
    return {
      running: this.#agent ? this.#agent.isRunning : this.#target !== null,
      ready: this.#target !== null,
      version: this.#version,
      lastError: this.#lastError,
      silentAddress: this.#isSilent ? this.#address : null,
      port: this.#port,
      history: { ...this.#history, ...this.#agent?.history },
    }
  }

  waitUntilReady(milliseconds: number): Promise<boolean> {
    if (this.#target) return Promise.resolve(true)
    return new Promise((resolve) => {
      const finish = () => {
        clearTimeout(timer)
        this.#readyListeners.delete(finish)
        resolve(this.#target !== null)
      }
      const timer = setTimeout(finish, milliseconds)
      this.#readyListeners.add(finish)
    })
  }

  onEvent(listener: (event: OpenCodeEvent, json?: string) => void): () => void {
    return this.#eventListeners.add(listener)
  }

  onGap(listener: (space: null) => void): () => void {
    return this.#gapListeners.add(listener)
  }

  spaceOf(): null {
    return null
  }

  onInterruption(listener: (session: SessionAtWork) => void): void {
    this.#interruptionListeners.add(listener)
  }

  onOutage(listener: () => void): void {
    this.#outageListeners.add(listener)
  }

  endAgent(): void {
    this.#agent?.end()
  }

  async close(): Promise<void> {
    this.#closing.abort()
    this.#target = null
    for (const finish of this.#readyListeners) finish()
    await this.#agent?.close()
  }

  // ---- staying connected

  async stayConnected(): Promise<void> {
    const { signal } = this.#closing
    for (let failures = 0; !signal.aborted; await pause(failures, signal)) {
      const since = performance.now()
      try {
        const target = await this.#reach()
        const version = await readVersion(target, { address: this.#address, closing: signal })
        const onOpen = () => this.#noteConnection(target, version)
        const end = await readEventStream(target, { onOpen, onEvent: (json) => this.#hear(json), signal })
        if (!signal.aborted) this.#log.warn('opencode', `The stream of OpenCode's events broke off: ${end}.`)
        failures = performance.now() - since > soundConnection ? 0 : failures + 1
      } catch (error) {
        if (signal.aborted) return
        if (this.#judge?.(false)) {
          this.#agent?.kill()
          continue
        }
        failures += 1
        this.#noteFailure(error)
        if (failures % attemptsWithHungAgent === 0) this.#agent?.kill()
      }
    }
  }

  #noteConnection(target: Target, version: string): void {
    const isDemonstration = this.#agent && !this.#agent.history?.lastOpenCodeLaunchDiagnostics?.binary
    if (!this.#target) this.#log.info('opencode', `Connected to ${isDemonstration ? 'the demonstration agent' : `OpenCode ${version}`}.`)
    this.#target = target
    this.#port = portOf(target.url)
    this.#version = version
    this.#lastError = null
    this.#isSilent = false
    this.#judge?.(true)
    if (this.#hadEvents) this.#gapListeners.tell(null)
    this.#hadEvents = true
    for (const finish of this.#readyListeners) finish()
  }

  /** Told once an outage, not at every attempt. */
  #noteOutage(): void {
    const wasReached = this.#target !== null
    this.#target = null
    if (wasReached) this.#outageListeners.tell()
  }

  #noteFailure(error: unknown): void {
    const message = this.#explain(error)
    this.#isSilent = isSilent(error)
    this.#noteOutage()
    if (error instanceof UnusableOpenCode && error.version) this.#version = error.version
    if (message === this.#lastError) return
    this.#lastError = message
    this.#history.lastOpenCodeHealthFailure = { at: new Date().toISOString(), class: classify(error) }
    this.#log.warn('opencode', `OpenCode cannot be used: ${message}`)
  }

  /** An address may be mistyped, and a program may have moved: it is named, and where it comes from. */
  #explain(error: unknown): string {
    const message = error instanceof Error ? error.message : String(error)
    if (error instanceof UnusableOpenCode) return message
    if (this.#address === null) {
      if (isSilent(error)) return 'OpenCode has stopped answering and is started again.'
      const chooser = this.#nameChooser?.()
      return chooser ? `${message.replace(/\.$/, '')}. ${chooser} names the program.` : message
    }
    if (isSilent(error)) return `Nothing answers at ${this.#address}: start OpenCode there, or correct the address in OPENCODE_URL.`
    return `${message} OPENCODE_URL names ${this.#address}.`
  }

  #noteDeath(): void {
    this.#noteOutage()
    this.#port = null
    this.#history.lastOpenCodeRestartDiagnostics = { at: new Date().toISOString(), busySessionCount: this.#atWork.size }
    for (const session of this.#atWork.values()) this.#interruptionListeners.tell(session)
    this.#atWork.clear()
  }

  // ---- events

  #hear(json: string): void {
    const event = parseEvent(json)
    if (!event) {
      this.#log.warn('opencode', 'OpenCode sent an event that cannot be read.')
      return
    }
    if (event.type.startsWith('session.execution.')) {
      const sessionId = event.data.sessionID
      if (typeof sessionId !== 'string') return
      if (event.type === 'session.execution.started') this.#atWork.set(sessionId, { sessionId, directory: event.location?.directory })
      else if (event.data.reason !== 'shutdown') this.#atWork.delete(sessionId)
    }
    this.#eventListeners.tell(event, json)
  }
}

function isSilent(error: unknown): boolean {
  return error instanceof Error && !(error instanceof UnusableOpenCode) && ('code' in error || error.name === 'TimeoutError')
}

/** Names the folder in the form of OpenCode's published calls. Not every OpenCode reads the header. */
function nameDirectory(path: string, directory: string): string {
  const [address = '', query] = path.split('?')
  const parameters = new URLSearchParams(query)
  parameters.set('location[directory]', directory)
  return `${address}?${parameters}`
}

function parseEvent(json: string): OpenCodeEvent | null {
  try {
    const event = JSON.parse(json) as OpenCodeEvent | null
    return typeof event?.type === 'string' && typeof event.data === 'object' && event.data !== null ? event : null
  } catch {
    return null
  }
}

function classify(error: unknown): string {
  if (error instanceof UnusableOpenCode) return error.kind
  return error instanceof Error && error.name === 'TimeoutError' ? 'timeout' : 'unreachable'
}

function portOf(address: string): number {
  const { port, protocol } = new URL(address)
  return port ? Number(port) : protocol === 'https:' ? 443 : 80
}

/** None after the first failure, then longer each time. Ends early when the link is closed. */
async function pause(failures: number, signal: AbortSignal): Promise<void> {
  if (failures <= 1) return
  await wait(Math.min(250 * 2 ** (failures - 2), longestPause), undefined, { signal }).catch(() => {})
}
