import type { ModelInfo } from '@opencode/client'
import type { z } from 'zod'
import { type ClassifierEndpointDraft, type ClassifierSource, classifierSources, type ClassifierState } from '../../src/contract/routing'
import { readJsonReply } from '../../src/lib/read-json-reply'
import { chooseModel, generateWith, listCallableModels } from '../config/models/small-model'
import { HttpFailure } from '../http/failure'
import { playsDemonstration } from '../opencode/plays-demonstration'
import type { Services } from '../services'
import { ClassifierFailure } from './classifier-failure'
import { askEndpoint } from './custom-endpoint'
import type { RoutingFile } from './routing-file'

/** A prompt or a permission request waits meanwhile. */
const longestAnswer = 10_000

/** OpenCode keeps the keys of these providers, so their small models are asked through it. */
const providerOfSource: Partial<Record<ClassifierSource, string>> = { 'zen-key': 'opencode', openrouter: 'openrouter', vercel: 'vercel' }

/** `answer`: the form of the JSON object that `system` asks for. */
export type Question<Answer> = { system: string; prompt: string; answer: z.ZodType<Answer> }

/** A source that can be asked now. */
export type Way = { source: ClassifierSource; model: string; write(question: Question<unknown>, signal: AbortSignal): Promise<string> }

type Needs = Pick<Services, 'environment' | 'openCode' | 'settings'>

/** Knows through which sources a classifier can be reached. For "zen-promo" and "brightloom" this server has no address. */
export class Classifier {
  /** While OpenCode is away the last list holds: the windows would drop the automatic model at once. */
  #models: ModelInfo[] = []

  constructor(
    private readonly services: Needs,
    private readonly file: RoutingFile,
  ) {}

  async state(): Promise<ClassifierState> {
    const ways = await this.#listWays()
    return {
      selected: this.file.value.source,
      effective: this.#choose(ways)?.source ?? null,
      sources: classifierSources.map((id) => ({ id, usable: ways.some(({ source }) => source === id) })),
    }
  }

  /** The way of the source in use; null when it is switched off or none works. */
  async findWay(): Promise<Way | null> {
    const { source, endpoint } = this.file.value
    if (source === 'off') return null
    return source === 'custom' && endpoint ? wayToEndpoint(endpoint) : this.#choose(await this.#listWays())
  }

  #choose(ways: Way[]): Way | null {
    const selected = this.file.value.source
    const way = ways.find(({ source }) => source === selected)
    // Who chose a service of their own doesn't want private texts to go to another.
    return way || selected === 'off' || selected === 'custom' ? (way ?? null) : (ways[0] ?? null)
  }

  async #listWays(): Promise<Way[]> {
    const { openCode } = this.services
    // Behind the providers of the demonstration agent there is no model that could judge anything.
    if (!playsDemonstration(this.services)) this.#models = await listCallableModels(openCode, null).catch(() => this.#models)
    const { endpoint } = this.file.value
    const ways = classifierSources.flatMap((source) => this.#wayThroughOpenCode(source) ?? [])
    return endpoint ? [...ways, wayToEndpoint(endpoint)] : ways
  }

  #wayThroughOpenCode(source: ClassifierSource): Way | null {
    const { openCode, settings } = this.services
    const preferredProviderID = providerOfSource[source]
    const model = preferredProviderID && chooseModel(this.#models, { preferredProviderID, restrictToPreferredProvider: true }, settings)
    if (!model) return null
    return { source, model: model.id, write: (question, signal) => generateWith(openCode, model, question, null, signal) }
  }
}

export function wayToEndpoint(endpoint: ClassifierEndpointDraft): Way {
  return { source: 'custom', model: endpoint.model, write: (question, signal) => askEndpoint(endpoint, question, signal) }
}

/** Rejects with a ClassifierFailure only. */
export async function classify<Answer>(way: Way | null, question: Question<Answer>): Promise<Answer> {
  if (!way) throw new ClassifierFailure({ reason: 'unavailable' })
  const signal = AbortSignal.timeout(longestAnswer)
  const text = await way.write(question, signal).catch((error: unknown) => {
    if (signal.aborted) throw new ClassifierFailure({ reason: 'timeout' })
    if (error instanceof ClassifierFailure) throw error
    throw new ClassifierFailure({ reason: 'network', message: error instanceof HttpFailure ? error.message : undefined })
  })
  const answer = question.answer.safeParse(readJsonReply(text))
  if (!answer.success) throw new ClassifierFailure({ reason: 'unparsable' })
  return answer.data
}
