import { readFile, stat } from 'node:fs/promises'
import { join } from 'node:path'
import type { CatalogModel, ModelCatalogAnswer } from '../../../src/contract/config'
import { publicModelCatalog } from '../../../src/contract/public-model-catalog'
import { isRecord } from '../../../src/lib/is-record'
import { readAtMost } from '../../http/read-at-most'
import { writeFileSafely } from '../../storage/json-file'

const freshFor = 24 * 60 * 60_000
const longestAnswer = 30_000
const largestCatalog = 32 * 1024 * 1024

/**
 * What is publicly known of language models. Nobody waits for the network: the answer is the copy of the last time, at first
 * the one that comes with this program, and a newer one is fetched meanwhile.
 */
export class ModelCatalog {
  readonly #path: string
  #held: { catalog: ModelCatalogAnswer; readAt: number } | null = null
  #isRefreshing = false

  constructor(dataDirectory: string) {
    this.#path = join(dataDirectory, 'model-catalog.json')
  }

  async read(): Promise<ModelCatalogAnswer> {
    this.#held ??= await this.#readCopy()
    if (Date.now() - this.#held.readAt > freshFor) void this.#refresh()
    return this.#held.catalog
  }

  /** The model as its provider's list has it, or as any other's: many sell the same ones. */
  async find(providerId: string, modelId: string): Promise<CatalogModel | undefined> {
    const catalog = await this.read()
    const providers = [...(Object.hasOwn(catalog, providerId) ? [catalog[providerId]!] : []), ...Object.values(catalog)]
    return providers.find(({ models }) => Object.hasOwn(models, modelId))?.models[modelId]
  }

  async #readCopy(): Promise<{ catalog: ModelCatalogAnswer; readAt: number }> {
    try {
      const [text, { mtimeMs: readAt }] = await Promise.all([readFile(this.#path, 'utf8'), stat(this.#path)])
      return { catalog: parseCatalog(text), readAt }
    } catch {
      const { default: enclosed } = await import('./model-catalog.json')
      return { catalog: enclosed, readAt: 0 }
    }
  }

  async #refresh(): Promise<void> {
    if (this.#isRefreshing) return
    this.#isRefreshing = true
    try {
      const response = await fetch(publicModelCatalog, { signal: AbortSignal.timeout(longestAnswer) })
      const text = response.ok ? (await readAtMost(response, largestCatalog)).toString() : ''
      this.#held = { catalog: parseCatalog(text), readAt: Date.now() }
      await writeFileSafely(this.#path, text)
    } catch {
      // Without a network the old copy will do. The next one to ask tries again.
    } finally {
      this.#isRefreshing = false
    }
  }
}

function parseCatalog(text: string): ModelCatalogAnswer {
  const listed = Object.entries(JSON.parse(text) as object)
  const providers = listed.filter(([, provider]) => isRecord(provider) && isRecord(provider.models))
  if (providers.length === 0) throw new Error('This is no catalogue of models.')
  return Object.fromEntries(providers)
}
