/*
 * Starts the programs of extensions on demand, passes requests to them and ends them once they are
 * idle, replaced or unwanted. Work goes through `use`, which finds or starts a service, counts its
 * users and hands out `leave`; whoever gets a `leave` has to call it exactly once. The map holds
 * at most one service for an id, and one that has left it counts as stopped. The abort signal of
 * each record ends both its program and the requests waiting for it.
 */
import { randomUUID } from 'node:crypto'
import { rm } from 'node:fs/promises'
import { connect } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import type { z } from 'zod'
import { extensionLimits, type FarAnswer, type FarRequest, type serviceStatus } from '../../src/contract/extensions'
import { HttpFailure } from '../http/failure'
import { follow, ownGroup } from '../processes/run-program'
import { startApart } from '../processes/start-apart'
import type { Log } from '../log'
import { askService, serviceFailure } from './ask-service'
import { endEscaped } from './end-escaped'
import type { Extension } from './installed'
import { socketVariables } from './sockets'

/**
 * In milliseconds, like the other times here: 15 seconds to start, two minutes to answer, ten
 * minutes without any user.
 */
const longestStart = 15_000
const longestAnswer = 120_000
const mostIdleTime = 10 * 60_000
const longestFarewell = 10_000
const mostFailures = 3
const failuresWithin = 60_000

/** Names to a service where it shall answer. */
const socketVariable = 'MORVALEN_SERVICE_SOCKET'

type Status = z.infer<typeof serviceStatus>['status']
type Running = {
  /**
   * The `filesKey` it was started from, by which `stopUnless` notices that the files have changed.
   */
  key: string
  socket: string
  status: Status
  ready: Promise<void>
  stop: AbortController
  idle?: NodeJS.Timeout
  /**
   * How many uses haven't been left yet. The idle timer is set only when this falls to 0.
   */
  open: number
}

/** The programs that extensions bring along. Each answers HTTP at a socket that only this user can reach. */
export class RunningServices {
  readonly #running = new Map<string, Running>()
  /** When each has ended by itself lately. */
  readonly #failures = new Map<string, number[]>()

  constructor(private readonly log: Log) {}

  status(extension: Extension): Status {
    if (!extension.manifest.contributes.service) throw new HttpFailure(404, 'This extension has no service.', { code: 'NO_SERVICE' })
    return this.#running.get(extension.guest.id)?.status ?? 'stopped'
  }

  async request(
    extension: Extension,
    { method, path, query, body }: FarRequest,
    signal: AbortSignal,
    largest = extensionLimits.answerBody,
  ): Promise<FarAnswer> {
    // The path "/items?x=1" with the query `{ q: 'a b' }` becomes "/items?x=1&q=a+b".
    const address = query ? `${path}${path.includes('?') ? '&' : '?'}${new URLSearchParams(query)}` : path
    const { socket, stopped, leave } = await this.use(extension)
    try {
      // Made only after `use` has returned, so the time a start takes doesn't count towards the
      // two minutes.
      const ended = AbortSignal.any([signal, stopped, AbortSignal.timeout(longestAnswer)])
      const answer = await askService(socket, { method, path: address, body, signal: ended, largest })
      return { status: answer.status, body: answer.body.toString('utf8') }
    } finally {
      leave()
    }
  }

  /** Starts it when it isn't running. It goes on until everybody has left it for a while. */
  async use(extension: Extension): Promise<{ socket: string; stopped: AbortSignal; leave(): void }> {
    const { id } = extension.guest
    // Up to the count below nothing is awaited, and `#start` enters the map at once. Calls that
    // arrive together therefore share one program, and no idle timer can fire between them.
    const service = this.#running.get(id) ?? this.#start(extension)
    clearTimeout(service.idle)
    service.open += 1
    const leave = () => {
      service.open -= 1
      if (service.open === 0) service.idle = setTimeout(() => this.#end(id, service), mostIdleTime).unref()
    }
    try {
      await service.ready
      return { socket: service.socket, stopped: service.stop.signal, leave }
    } catch (error) {
      // The caller gets no `leave` when the start fails, so its use is given back here.
      leave()
      throw error
    }
  }

  stop(id: string): void {
    const service = this.#running.get(id)
    if (service) this.#end(id, service)
  }

  /** By now another one may run in its place. */
  #end(id: string, service: Running): void {
    clearTimeout(service.idle)
    if (this.#running.get(id) === service) this.#running.delete(id)
    service.stop.abort()
  }

  /** Also when what it was started from has been replaced. */
  stopUnless(id: string, key: string | null): void {
    if (this.#running.get(id)?.key !== key) this.stop(id)
  }

  /** Nobody comes back to those that don't end at once: the server goes. */
  stopAll(): void {
    for (const [id, { socket }] of [...this.#running]) {
      this.stop(id)
      endEscaped(`${socketVariable}=${socket}`, 'SIGTERM')
    }
  }

  #start({ guest: { id, filesKey, socketBindings }, manifest, folder }: Extension): Running {
    const [program, ...args] = manifest.contributes.service?.command ?? []
    if (!program) throw new HttpFailure(404, 'This extension has no service.', { code: 'NO_SERVICE' })
    // Failures at 10, 30 and 55 seconds bar every start until second 70, when the first is 60
    // seconds old and drops out.
    const recent = (this.#failures.get(id) ?? []).filter((at) => at > Date.now() - failuresWithin)
    if (recent.length >= mostFailures) throw serviceFailure('The service of this extension ends again and again. Try again in a minute.')

    const name = `morvalen-${randomUUID()}`
    const socket = process.platform === 'win32' ? `\\\\.\\pipe\\${name}` : join(tmpdir(), `${name}.sock`)
    const stop = new AbortController()
    // None of this server's secrets, nor of those that the user has set for other programs.
    const kept = ['PATH', 'HOME', 'USERPROFILE', 'LANG', 'TMPDIR', 'TEMP', 'SystemRoot', 'APPDATA', 'LOCALAPPDATA']
    const env = {
      ...Object.fromEntries(kept.map((key) => [key, process.env[key]])),
      ...socketVariables(socketBindings),
      [socketVariable]: socket,
    }
    // Apart, so that it ends with this server however that ends.
    const child = startApart({
      file: program === 'node' ? process.execPath : program,
      args,
      options: { ...ownGroup(folder), env },
      input: '',
    })
    // Never rejects: either outcome becomes a text, at most the last 500 characters of what the
    // program wrote.
    const ended = follow(child, folder, { signal: stop.signal }).then(
      ({ messages }) => messages.trim().slice(-500),
      () => `The program ${program} could not be started.`,
    )
    // `ready` is only a placeholder, replaced before `#start` returns and so before anybody can
    // wait for it.
    const service: Running = { key: filesKey, socket, status: 'starting', stop, open: 0, ready: Promise.resolve() }
    this.#running.set(id, service)
    void ended.then((messages) => {
      service.status = 'failed'
      // The socket has a random name, so this pair belongs to a single start and not to a
      // successor of the same extension.
      endEscaped(`${socketVariable}=${socket}`, 'SIGTERM')
      setTimeout(() => endEscaped(`${socketVariable}=${socket}`, 'SIGKILL'), longestFarewell).unref()
      rm(socket, { force: true }).catch(() => {})
      if (this.#running.get(id) === service) this.#running.delete(id)
      // An end that was asked for is no failure. Only those that come unbidden count towards the
      // limit.
      if (stop.signal.aborted) return
      this.#failures.set(id, [...recent, Date.now()])
      this.log.warn('extensions', `The service of ${id} has ended. ${messages}`)
    })
    const listening = waitUntilListening(socket, stop.signal).then(() => void (service.status = 'running'))
    // Whichever comes first decides: a program that ends at once is reported with its messages,
    // without waiting out the 15 seconds.
    service.ready = Promise.race([
      listening,
      ended.then((messages) => Promise.reject(serviceFailure(`The service of this extension has ended. ${messages}`.trim()))),
    ])
    // Clears away a failed start, and keeps its rejection handled even if nobody waits. If the
    // program ended by itself, the handler above was attached earlier and has already counted
    // that.
    service.ready.catch(() => this.#end(id, service))
    return service
  }
}

async function waitUntilListening(socket: string, signal: AbortSignal): Promise<void> {
  const end = Date.now() + longestStart
  while (Date.now() < end && !signal.aborted) {
    const isThere = await new Promise<boolean>((resolve) => {
      // Only a trial: the connection is closed at once without a request. An error means that
      // nobody listens yet.
      const connection = connect(socket, () => (connection.destroy(), resolve(true))).on('error', () => resolve(false))
    })
    if (isThere) return
    await wait(50)
  }
  // Reached when the time is up, but also when the service was stopped while starting.
  throw serviceFailure('The service of this extension does not answer at its socket.')
}
