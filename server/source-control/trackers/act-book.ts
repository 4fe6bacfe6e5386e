import { createHash } from 'node:crypto'
import { join } from 'node:path'
import { z } from 'zod'
import type { ActResult, TrackerAction } from '../../../src/contract/tracker-actions'
import type { SourceControlContext } from '../../../src/contract/source-control'
import { HttpFailure } from '../../http/failure'
import { JsonFile } from '../../storage/json-file'
import { hostTime } from '../ask-host'
import type { ActOutcome, Hosting } from './hosting'

const outcomeSchema = z.object({ number: z.number(), url: z.string().optional(), notice: z.string().optional() })
const entrySchema = z.object({
  /** What the key stands for. */
  digest: z.string(),
  /** By the clock of the host. */
  begunAt: z.number(),
  /** Missing: nobody knows whether the host has heard of it. */
  outcome: outcomeSchema.optional(),
})
type Entry = z.output<typeof entrySchema>

const keptFor = 24 * 60 * 60_000
/** The host notes its own time in whole seconds. */
const roundedBy = 2_000

/** Each change has a key, written down before the host is asked: so nothing is posted or merged twice, whatever breaks on the way. */
export class ActBook {
  readonly #running = new Map<string, Promise<ActOutcome>>()

  private constructor(private readonly file: JsonFile<Record<string, Entry>>) {}

  static async open(dataDirectory: string): Promise<ActBook> {
    return new ActBook(
      await JsonFile.open<Record<string, Entry>>(join(dataDirectory, 'host-changes.json'), {}, z.record(z.string(), entrySchema).parse),
    )
  }

  async act(hosting: Hosting, context: SourceControlContext, key: string, action: TrackerAction): Promise<ActResult> {
    const digest = createHash('sha256')
      .update(JSON.stringify([context, action]))
      .digest('base64url')
    const held = this.file.value[key]
    if (held && held.digest !== digest) throw new HttpFailure(400, 'This key stands for another change.')
    if (held?.outcome) return { ...held.outcome, replayed: true }
    const running = this.#running.get(key)
    if (running) return { ...(await running), replayed: true }
    const doing = this.#do(
      hosting,
      context,
      key,
      action,
      held ?? { digest, begunAt: hostTime(context.instance) - roundedBy },
      held !== undefined,
    )
    this.#running.set(
      key,
      doing.then(({ outcome }) => outcome),
    )
    this.#running.get(key)!.catch(() => {})
    try {
      const { outcome, replayed } = await doing
      return { ...outcome, replayed }
    } finally {
      this.#running.delete(key)
    }
  }

  async #do(hosting: Hosting, context: SourceControlContext, key: string, action: TrackerAction, entry: Entry, isRepeated: boolean) {
    if (isRepeated) {
      const found = await hosting.findDone(context, action, entry.begunAt)
      if (found) return { outcome: await this.#keep(key, entry, found), replayed: true }
    } else {
      await this.file.change((all) => ({ ...withoutOld(all), [key]: entry }))
    }
    try {
      return { outcome: await this.#keep(key, entry, await hosting.act(context, action)), replayed: false }
    } catch (error) {
      // The host has said no: the same key may try again.
      if (error instanceof HttpFailure && error.status < 500) await this.file.change(({ [key]: _refused, ...others }) => others)
      // Somebody else, or another device, may have merged it first.
      const outcome = action.type === 'merge' ? await hosting.findDone(context, action, entry.begunAt).catch(() => null) : null
      if (outcome) return { outcome, replayed: true }
      throw error
    }
  }

  /** The action has happened, even if that can't be written down. */
  async #keep(key: string, entry: Entry, outcome: ActOutcome): Promise<ActOutcome> {
    await this.file.change((all) => ({ ...all, [key]: { ...entry, outcome } })).catch(() => {})
    return outcome
  }
}

function withoutOld(all: Record<string, Entry>): Record<string, Entry> {
  return Object.fromEntries(Object.entries(all).filter(([, { begunAt }]) => Date.now() - begunAt < keptFor))
}
