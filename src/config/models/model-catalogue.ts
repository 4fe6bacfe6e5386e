import { publicModelCatalog } from '../../contract/public-model-catalog'
import { parseUrl } from '../../lib/parse-url'
import { captureRuntime } from '../../runtime/runtime-guard'
import { runtimeFetch } from '../../runtime/request'
import { awaitStartTurn } from '../../runtime/start-order'
import { useConfigStore } from '../config-store'
import { addListedModels, parseModelCatalog, type ModelMetadata } from './model-metadata'

// The public catalogue of language models: capabilities, prices and dates that OpenCode's own list does not state.

/** Asked in this order. The server's copy also answers without a network. */
const catalogueSources = ['/api/config/model-catalog', publicModelCatalog]
const longestRequest = 8_000

/** Never fails; empty when no source answers. */
async function fetchModelCatalog(): Promise<Map<string, ModelMetadata>> {
  if (typeof fetch !== 'function') return new Map()
  for (const source of catalogueSources) {
    try {
      return parseModelCatalog(await readCatalogue(source))
    } catch (error) {
      const isTimeout = error instanceof DOMException && error.name === 'TimeoutError'
      if (isTimeout) console.warn(`Model metadata request aborted (${source})`)
      else console.warn(`Failed to fetch model metadata from ${source}:`, error)
    }
  }
  return new Map()
}

async function readCatalogue(source: string): Promise<unknown> {
  const options: RequestInit = {
    headers: { Accept: 'application/json' },
    cache: 'no-store',
    signal: AbortSignal.timeout(longestRequest),
  }
  const response = parseUrl(source)
    ? await fetch(source, { ...options, mode: 'cors', credentials: 'omit' })
    : await runtimeFetch(source, { ...options, credentials: 'same-origin' })
  if (!response.ok) throw new Error(`Metadata request to ${source} returned status ${response.status}`)
  return response.json()
}

/** Of the server that it was read from. */
let loading: { runtimeKey: string; isLoaded: Promise<boolean> } | null = null

/** Reads the catalogue once for each server. Providers don't wait for it: their own facts show at once. */
export async function ensureModelCatalogue(): Promise<void> {
  const runtime = captureRuntime()
  if (loading?.runtimeKey === runtime.runtimeKey) return
  const run = { runtimeKey: runtime.runtimeKey, isLoaded: load(runtime.isCurrent) }
  loading = run
  // The next load of providers asks again.
  if (!(await run.isLoaded) && loading === run) loading = null
}

async function load(isCurrent: () => boolean): Promise<boolean> {
  // The catalogue is long, and a window can begin without it.
  await awaitStartTurn('requests')
  const catalogue = await fetchModelCatalog()
  if (catalogue.size === 0 || !isCurrent()) return false
  useConfigStore.setState(({ providers, directoryScoped }) => {
    const listed = [providers, ...Object.values(directoryScoped).map((entry) => entry.providers)]
    return { modelsMetadata: listed.reduce(addListedModels, catalogue as ReadonlyMap<string, ModelMetadata>) }
  })
  return true
}

/** The next load of providers reads the catalogue again. */
export function invalidateModelMetadataCache(): void {
  loading = null
}
