/*
 * Makes a guided tour of a change with a language model and keeps the result by checkout and
 * source. Reading and generating both start from the hunks of the change, of which only the
 * tellable part goes into a question. A generation is entered in a map under its key, so that
 * later callers can join it, ask for its stage or cancel it. It ends in the stored file or, when
 * saving fails, in memory, and `generate` then answers with a fresh `read`. What stands in the way
 * is described as one kind of value, which `read` returns as readiness and a generation throws as
 * an HTTP failure.
 */
import type { ModelInfo } from '@opencode/client'
import { readSetting } from '../../src/contract/settings'
import type {
  GenerateWalkthroughRequest,
  Walkthrough,
  WalkthroughFailure,
  WalkthroughHunk,
  WalkthroughResult,
  WalkthroughSource,
  WalkthroughStage,
} from '../../src/contract/walkthroughs'
import { factsOfChange } from '../../src/lib/change-facts'
import { askFirstReachable, chooseModel, generateWith, listCallableModels } from '../config/models/small-model'
import type { Checkout } from '../git/checkout'
import { HttpFailure } from '../http/failure'
import type { Services } from '../services'
import type { JsonFile } from '../storage/json-file'
import { type Question, type Reply, readReply, writeQuestion } from './question'
import { readHunks, type ReadPull } from './read-hunks'
import { chooseTellableHunks } from './withheld-files'

/** By `keyOf`, the newest last. */
export type StoredWalkthroughs = Record<string, Walkthrough>

/**
 * `hunks` is the whole change and `tellable` the part that may be sent. Both are needed to tell an
 * empty change from one where everything is withheld.
 */
type Material = { hunks: WalkthroughHunk[]; tellable: WalkthroughHunk[] }
type Generation = { stage: WalkthroughStage; stop: AbortController; ended: Promise<void> }

const mostStored = 100
/**
 * Counts for one question, so a second try gets the full time again.
 */
const longestGeneration = 15 * 60_000
/** Of code in a token. */
const fewestLetters = 3
/** In tokens. */
const usualAnswer = 8_000

/** Writes tours and keeps the last one for each change. */
export class Walkthroughs {
  /**
   * By `keyOf`, and only while one is being written. An entry is compared by identity before it is
   * removed, because a newer one can stand under the same key.
   */
  readonly #running = new Map<string, Generation>()
  /** Walkthroughs were paid for: on a full disk they last as long as this server. */
  readonly #unsaved = new Map<string, Walkthrough>()

  constructor(
    private readonly services: Pick<Services, 'openCode' | 'settings' | 'log'>,
    private readonly stored: JsonFile<StoredWalkthroughs>,
    private readonly readPull: ReadPull,
  ) {}

  /** `model`: who would write one, as "provider/model"; left out: the model of the settings. */
  async read(checkout: Checkout, source: WalkthroughSource, model?: string): Promise<WalkthroughResult> {
    const key = keyOf(checkout, source)
    const hunks = await readHunks(checkout, source, this.readPull)
    // A failure while preparing becomes the reason for not being ready, so a walkthrough that is
    // already there can still be shown. A failure of `readHunks` above rejects the whole call.
    const failure = await this.#prepare(checkout, hunks).then(
      ({ models, ...material }) => findObstacle(material, this.#chooseModel(models, model)),
      describeFailure,
    )
    return {
      walkthrough: this.#find(key) ?? null,
      hunks,
      readiness: failure ? { ready: false, ...failure } : { ready: true },
      generating: this.#running.has(key),
    }
  }

  /** Resolves when it is written, or was cancelled. Whoever asks while one is being written waits for that. */
  async generate(checkout: Checkout, request: GenerateWalkthroughRequest): Promise<WalkthroughResult> {
    const key = keyOf(checkout, request.source)
    // With `joins` set nothing new is begun: the caller waits for a running generation, if there
    // is one, and gets the present state.
    let generation = this.#running.get(key)
    if (!generation && !request.joins) {
      const begun: Generation = { stage: 'collecting', stop: new AbortController(), ended: Promise.resolve() }
      generation = begun
      // Entered before `#write` starts and without an await since the lookup, so two requests at
      // the same time can't both begin one. `ended` is a placeholder until the next statement.
      this.#running.set(key, begun)
      // `cancel` frees the key at once, and another generation may take it before this one has
      // settled. The comparison at the end keeps the old one from removing its successor.
      begun.ended = this.#write(checkout, key, request, begun)
        .catch((error: unknown) => {
          // After a cancellation any error counts as its consequence, and those who wait get an
          // ordinary result.
          if (!begun.stop.signal.aborted) throw error
        })
        .finally(() => this.#running.get(key) === begun && this.#running.delete(key))
    }
    await generation?.ended
    return this.read(checkout, request.source, request.model)
  }

  stageOf(checkout: Checkout, source: WalkthroughSource): WalkthroughStage | null {
    return this.#running.get(keyOf(checkout, source))?.stage ?? null
  }

  cancel(checkout: Checkout, source: WalkthroughSource): boolean {
    const key = keyOf(checkout, source)
    const generation = this.#running.get(key)
    // The entry goes right away, without waiting for the work to stop. The answer is whether
    // something was running.
    generation?.stop.abort()
    return this.#running.delete(key)
  }

  async #prepare(checkout: Checkout, hunks: WalkthroughHunk[]): Promise<Material & { models: ModelInfo[] }> {
    const [tellable, models] = await Promise.all([
      chooseTellableHunks(checkout, hunks),
      listCallableModels(this.services.openCode, checkout.root),
    ])
    return { hunks, tellable, models }
  }

  #chooseModel(models: readonly ModelInfo[], chosen?: string): ModelInfo | undefined {
    const { settings } = this.services
    // The model of the request comes first, then that of the settings; empty names drop out. The
    // last try below names no model and leaves the choice to `chooseModel`.
    const wanted = [chosen, readSetting(settings.read(), 'walkthroughModelOverride')].filter((name) => name)
    // A model that is gone leaves the place to the next.
    return [...wanted, undefined].map((model) => chooseModel(models, { model }, settings)).find((model) => model)
  }

  async #write(
    checkout: Checkout,
    key: string,
    { source, force, model: chosen, language }: GenerateWalkthroughRequest,
    generation: Generation,
  ): Promise<void> {
    const hunks = await readHunks(checkout, source, this.readPull)
    const known = this.#find(key)
    // Without `force`, a walkthrough whose hunks are all still there is kept and no model is
    // asked.
    if (known && !force && isUpToDate(known, hunks)) return
    const { models, ...material } = await this.#prepare(checkout, hunks)
    // The choice is made anew from the models that are left, so the wanted one is preferred for as
    // long as it is among them.
    const walkthrough = await askFirstReachable(
      models,
      (left) => this.#chooseModel(left, chosen),
      (model) => this.#ask(model, checkout, material, language, generation),
    )
    // Without a model `findObstacle` still reports an empty or wholly withheld change first, and a
    // missing model only after that.
    if (!walkthrough) throw toHttpFailure(findObstacle(material, undefined) ?? noModel)
    // Taking the former entry out and adding the new one at the end keeps the newest last. The
    // slice is `slice(-99)`: of 100 others the oldest goes, and 99 and the new one make 100. Keys
    // start with a bracket, so none is an integer-like key that JavaScript would move to the
    // front.
    const saved = this.stored.change(({ [key]: _former, ...others }) => {
      return { ...Object.fromEntries(Object.entries(others).slice(1 - mostStored)), [key]: walkthrough }
    })
    // A failed save doesn't fail the generation. After a successful one the copy in memory has to
    // go, since `#find` would prefer it to the newer stored one.
    await saved.then(
      () => this.#unsaved.delete(key),
      (error: unknown) => {
        this.#unsaved.set(key, walkthrough)
        this.services.log.warn('walkthroughs', 'A walkthrough could not be saved', error)
      },
    )
  }

  async #ask(
    model: ModelInfo,
    checkout: Checkout,
    material: Material,
    language: string | undefined,
    generation: Generation,
  ): Promise<Walkthrough> {
    // Checked for each model that is tried, because the room for the question depends on the
    // model.
    const obstacle = findObstacle(material, model)
    if (obstacle) throw toHttpFailure(obstacle)
    const { signal } = generation.stop
    const { tellable } = material
    // A cancellation may have come while hunks and models were being read; this stops before a
    // question is paid for.
    signal.throwIfAborted()
    generation.stage = 'asking'
    const question = writeQuestion(tellable, language)
    const ask = async (): Promise<Reply> => {
      // Made inside `ask`, so that the time limit starts with each question while the cancellation
      // is shared by both.
      const limits = AbortSignal.any([signal, AbortSignal.timeout(longestGeneration)])
      return readReply(
        await generateWith(this.services.openCode, model, question, checkout.root, limits).catch((error: unknown) => {
          // The estimate of the length can be too kind. When the provider refuses for length, the
          // failure takes the same form as that of the check beforehand.
          throw isTooLong(error) ? toHttpFailure(tooSmall(model, lengthOf(question))) : error
        }),
        tellable,
      )
    }
    let reply = await ask()
    // One more try, for an answer that can't be read or that names hunks nobody sent. An answer
    // that was cut off is not asked for again.
    if (reply.kind === 'unusable' || (reply.kind === 'walkthrough' && reply.hasUnknownHunks)) {
      generation.stage = 'retrying'
      const second = await ask()
      // A walkthrough with unknown hunks is better than none: if the second answer is cut off, the
      // first one stays. An unusable first answer gives way to whatever came second.
      if (second.kind === 'walkthrough' || reply.kind === 'unusable') reply = second
    }
    // Keeps a walkthrough that was cancelled after the last answer from being stored.
    signal.throwIfAborted()
    generation.stage = 'assembling'
    if (reply.kind !== 'walkthrough') throw toHttpFailure(describeReply(reply, model))
    return reply.walkthrough
  }

  #find(key: string): Walkthrough | undefined {
    // The unsaved one comes first: it is there because a later save failed, so the file may hold
    // an older one.
    return this.#unsaved.get(key) ?? this.stored.value[key]
  }
}

function keyOf({ root }: Checkout, source: WalkthroughSource): string {
  // JSON keeps the parts apart, whatever characters they contain.
  return JSON.stringify([root, ...factsOfChange(source)])
}

/**
 * Only the ids that the stops refer to are looked up. Hunks that no stop mentions, withheld ones
 * among them, don't make a walkthrough outdated.
 */
function isUpToDate({ chapters }: Walkthrough, hunks: readonly WalkthroughHunk[]): boolean {
  const ids = new Set(hunks.map(({ id }) => id))
  return chapters.every(({ stops }) => stops.every(({ hunkIds }) => hunkIds.every((id) => ids.has(id))))
}

// ---- why there is none

const noModel: WalkthroughFailure = { error: 'There is no model for small tasks.', code: 'no-model' }

/**
 * The order matters: an empty change also has no tellable hunks, and must be reported as empty. A
 * room of 0 means unknown, and then the question is let through.
 */
function findObstacle({ hunks, tellable }: Material, model: ModelInfo | undefined): WalkthroughFailure | null {
  if (hunks.length === 0) return { error: 'Nothing has changed.', code: 'empty-diff' }
  if (tellable.length === 0) return { error: 'Only generated or secret files have changed.', code: 'only-generated' }
  if (!model) return noModel
  const length = lengthOf(writeQuestion(tellable))
  const room = lettersFor(model)
  return room > 0 && length > room ? tooSmall(model, length) : null
}

const lengthOf = ({ system, prompt }: Question) => system.length + prompt.length

/** 0: nobody knows. */
function lettersFor({ limit }: ModelInfo): number {
  // An input limit is used as it is. Otherwise room for the answer is taken off the context:
  // 128,000 with an output of 16,000 leaves 120,000 tokens, or 360,000 letters. An output limit of
  // 4,000 takes off only 4,000.
  return Math.max(0, limit.input ?? limit.context - Math.min(limit.output, usualAnswer)) * fewestLetters
}

const nameOf = ({ providerID, id }: ModelInfo) => ({ providerID, modelID: id })

function tooSmall(model: ModelInfo, requiredChars: number): WalkthroughFailure {
  // Never more than was required, so that the numbers don't contradict the message when a provider
  // refuses what the estimate allowed: a room of 360,000 for 300,000 letters is given as 300,000.
  const availableChars = Math.min(lettersFor(model), requiredChars)
  return { error: 'The change is too long for this model.', code: 'context-too-small', model: nameOf(model), requiredChars, availableChars }
}

function isTooLong(error: unknown): boolean {
  // Providers word this differently, so the message is searched. Errors that are not an
  // `HttpFailure` don't count, whatever they say.
  return error instanceof HttpFailure && /context (length|window|size)|too (long|large|many tokens)|maximum .*tokens/i.test(error.message)
}

function describeReply({ kind }: Reply, model: ModelInfo): WalkthroughFailure {
  return kind === 'cut'
    ? { error: 'The model stopped in the middle of its answer.', code: 'output-exhausted', model: nameOf(model) }
    : { error: 'The model did not answer in the form that was asked for.', code: 'structured-output-unsupported', model: nameOf(model) }
}

function describeFailure(error: unknown): WalkthroughFailure {
  return { error: error instanceof Error ? error.message : String(error) }
}

function toHttpFailure({ error, ...fields }: WalkthroughFailure): HttpFailure {
  // The message becomes that of the failure; code, model and sizes travel along as fields.
  return new HttpFailure(422, error, fields)
}
