import { randomUUID } from 'node:crypto'
import { join } from 'node:path'
import { z } from 'zod'
import {
  hasOperationEnded, isValidGitRemoteUrl, networkOperationSchema, plannedTargetOf, type NetworkOperation, type NetworkOperationTarget,
} from '../../src/contract/git-network'
import { readPath } from '../files/paths'
import { HttpFailure } from '../http/failure'
import type { Services } from '../services'
import { JsonFile } from '../storage/json-file'
import { cancelled, clone, refuseUsedDestination, type CloneEnd } from './clone'

const planLifetime = 10 * 60_000
const keptFor = 30 * 24 * 60 * 60_000

const entrySchema = z.object({
  plannedAt: z.number(),
  plan: z.object({ remoteUrl: z.string(), destination: z.string(), isAnonymous: z.boolean() }),
  operation: networkOperationSchema,
})
type Entry = z.output<typeof entrySchema>

/** What talks to remotes. An operation goes on when its caller is gone, and its end can be asked for later. */
export class NetworkOperations {
  readonly #runs = new Map<string, { stop: AbortController; ended: Promise<void> }>()

  private constructor(
    private readonly services: Pick<Services, 'serverId' | 'log'>,
    private readonly file: JsonFile<Entry[]>,
  ) {}

  static async open(services: Pick<Services, 'serverId' | 'environment' | 'log'>): Promise<NetworkOperations> {
    const path = join(services.environment.dataDirectory, 'network-operations.json')
    const file = await JsonFile.open<Entry[]>(path, [], z.array(entrySchema).parse)
    for (const { operation } of file.value) {
      if (operation.state !== 'running') continue
      const error = { code: 'INTERRUPTED', message: 'The server was stopped before it had finished.' }
      Object.assign(operation, {
        state: operation.completedSteps.includes('checked-out') ? 'partial' : 'failed', error, progress: undefined,
      })
    }
    return new NetworkOperations(services, file)
  }

  async plan(target: NetworkOperationTarget): Promise<NetworkOperation> {
    const remoteUrl = target.remoteUrl.trim()
    if (!isValidGitRemoteUrl(remoteUrl)) throw new HttpFailure(400, 'Use an https or ssh address without credentials, or user@host:path.')
    const isAnonymous = target.transportMode === 'anonymous'
    if (!isAnonymous && !target.unverifiedConfirmed) {
      throw new HttpFailure(400, 'Using the credentials of this machine has to be confirmed.')
    }
    const destination = readPath(target.destinationPath.trim())
    await refuseUsedDestination(destination)
    const operation: NetworkOperation = {
      operationId: randomUUID(),
      runtimeIdentity: { id: this.services.serverId, platform: process.platform },
      state: 'planned',
      transport: { mode: target.transportMode },
      target: plannedTargetOf(target),
      completedSteps: [],
    }
    const kept = this.file.value.filter(({ plannedAt }) => Date.now() - plannedAt < keptFor)
    this.file.value = [...kept, { plannedAt: Date.now(), plan: { remoteUrl, destination, isAnonymous }, operation }]
    await this.file.save()
    return operation
  }

  read(id: string): NetworkOperation {
    return this.#find(id).operation
  }

  /** Answers when it has ended. */
  async execute(id: string): Promise<NetworkOperation> {
    const entry = this.#find(id)
    if (entry.operation.state === 'planned') {
      entry.operation.state = 'running'
      const stop = new AbortController()
      this.#runs.set(id, { stop, ended: this.#run(entry, stop.signal).finally(() => this.#runs.delete(id)) })
    }
    await this.#runs.get(id)?.ended
    return entry.operation
  }

  async cancel(id: string): Promise<NetworkOperation> {
    const { operation } = this.#find(id)
    const run = this.#runs.get(id)
    run?.stop.abort()
    await run?.ended
    if (!hasOperationEnded(operation)) await this.#end(operation, cancelled)
    return operation
  }

  async #run({ plan, operation }: Entry, signal: AbortSignal): Promise<void> {
    const cloning = async () => {
      // Two clones into one folder would clear up each other's files.
      const isTaken = this.file.value.some(
        (other) => this.#runs.has(other.operation.operationId) && other.plan.destination === plan.destination,
      )
      if (isTaken) throw new Error(`Something else is being cloned into ${plan.destination}.`)
      await this.file.save()
      return clone(plan, {
        signal,
        onProgress: (progress) => (operation.progress = progress),
        onCheckedOut: () => {
          operation.completedSteps.push('checked-out')
          return this.#save()
        },
      })
    }
    const failed = (error: unknown): CloneEnd => ({ state: 'failed', error: { code: 'FAILED', message: (error as Error).message } })
    await this.#end(operation, await cloning().catch(failed))
  }

  #end(operation: NetworkOperation, end: CloneEnd): Promise<void> {
    Object.assign(operation, end, { progress: undefined })
    return this.#save()
  }

  /** What has happened has happened, also when it can't be written down. */
  #save(): Promise<void> {
    return this.file.save().catch((error: unknown) => this.services.log.warn('git', 'A network operation could not be saved', error))
  }

  #find(id: string): Entry {
    const entry = this.file.value.find(({ operation }) => operation.operationId === id)
    const hasExpired = entry?.operation.state === 'planned' && Date.now() - entry.plannedAt > planLifetime
    if (!entry || hasExpired) throw new HttpFailure(404, 'There is no such operation.')
    return entry
  }
}
