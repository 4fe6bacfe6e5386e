import { z } from 'zod'
import { isRecord } from '../../lib/is-record'
import { parseJson } from '../../lib/parse-json'
import { getRuntimeKey } from '../../runtime/endpoint'
import type { AgentRecord } from '../../runtime/opencode/records'
import { getLocalStorage } from '../../runtime/storage'
import type { ProviderRecord } from '../models/provider-records'

// The last providers and agents of each folder, kept in the browser so that a window shows them before OpenCode answers.
// What is kept has a form of its own, which the same schemas read and write: keys, headers and prompts have no place in it.

const cachedModel = z.object({
  id: z.string(),
  modelID: z.string(),
  providerID: z.string(),
  family: z.string().optional(),
  name: z.string(),
  enabled: z.boolean(),
  status: z.enum(['alpha', 'beta', 'deprecated', 'active']),
  time: z.object({ released: z.number() }),
  variants: z.array(z.object({ id: z.string() })),
  capabilities: z.object({ tools: z.boolean(), input: z.array(z.string()), output: z.array(z.string()) }),
  compatibility: z.object({ reasoningField: z.string().optional() }).optional(),
  cost: z.array(
    z.object({
      tier: z.object({ type: z.literal('context'), size: z.number() }).optional(),
      input: z.number(),
      output: z.number(),
      cache: z.object({ read: z.number(), write: z.number() }),
    }),
  ),
  limit: z.object({ context: z.number(), input: z.number().optional(), output: z.number() }),
})

const cachedProvider = z.object({
  id: z.string(),
  name: z.string(),
  activation: z.enum(['auto', 'enabled', 'disabled']),
  package: z.string(),
  models: z.array(cachedModel),
})

const cachedAgent = z.object({
  name: z.string(),
  mode: z.enum(['subagent', 'primary', 'all']),
  hidden: z.boolean(),
  model: z.object({ id: z.string(), providerID: z.string(), variant: z.string().optional() }).optional(),
  description: z.string().optional(),
  color: z.string().optional(),
})

const cachedProviders = z.object({
  providers: z.array(cachedProvider),
  defaultProviders: z.record(z.string(), z.string()).catch({}),
})
const cachedAgents = z.object({ agents: z.array(cachedAgent) })

type ProviderPart = { providers: ProviderRecord[]; defaultProviders: Record<string, string> }
type AgentPart = { agents: AgentRecord[] }
export type CachedCatalogue = Partial<ProviderPart & AgentPart>

type CatalogCacheStore = {
  version: 2
  /** The copy of the time before there were several servers has been taken over. */
  legacyClaimed: boolean
  runtimes: Record<string, { updatedAt: number; entries: Record<string, unknown> }>
}

const storageName = 'morvalen.catalogCache'
const legacyStorageName = 'morvalen.configCatalog'
const mostRuntimes = 4
const mostDirectories = 12
/** Characters for each server. A provider may have hundreds of models, and drafts need the browser's few megabytes, too. */
const roomForRuntime = 500_000

/** The entries of each server, read once a page. */
const known = new Map<string, Record<string, unknown>>()

// ---- reading

export function readCatalogCacheStore(): CatalogCacheStore {
  const stored = readJson(storageName)
  if (!isRecord(stored) || stored.version !== 2 || !isRecord(stored.runtimes)) {
    return { version: 2, legacyClaimed: false, runtimes: {} }
  }
  return { version: 2, legacyClaimed: stored.legacyClaimed === true, runtimes: stored.runtimes as CatalogCacheStore['runtimes'] }
}

function readRuntimeCatalogEntries(): Record<string, unknown> {
  const runtimeKey = getRuntimeKey() || 'default'
  const remembered = known.get(runtimeKey)
  if (remembered) return remembered
  const store = readCatalogCacheStore()
  const stored: unknown = store.runtimes[runtimeKey]?.entries
  const entries = isRecord(stored) ? stored : store.legacyClaimed ? {} : claimLegacyEntries(store, runtimeKey)
  known.set(runtimeKey, entries)
  return entries
}

/** The first server without entries gets those of the old copy, in today's form. */
function claimLegacyEntries(store: CatalogCacheStore, runtimeKey: string): Record<string, unknown> {
  const legacy = readJson(legacyStorageName)
  const entries = Object.fromEntries(Object.entries(isRecord(legacy) ? legacy : {}).map(([key, entry]) => [key, readEntry(entry)]))
  writeStore({ ...store, legacyClaimed: true, runtimes: { ...store.runtimes, [runtimeKey]: { updatedAt: Date.now(), entries } } })
  getLocalStorage().removeItem(legacyStorageName)
  return entries
}

export function readCachedCatalogue(directoryKey: string): CachedCatalogue {
  const { agents, ...providers } = readEntry(readRuntimeCatalogEntries()[directoryKey])
  return { ...providers, ...(agents && { agents: agents.map(completeAgent) }) } as CachedCatalogue
}

function readEntry(entry: unknown) {
  return { ...cachedProviders.safeParse(entry).data, ...cachedAgents.safeParse(entry).data }
}

/** What is not kept reads as nothing until OpenCode has answered. */
function completeAgent(agent: z.output<typeof cachedAgent>): AgentRecord {
  return { ...agent, request: { settings: {}, headers: {}, body: {} }, permissions: [] }
}

function readJson(name: string): unknown {
  return parseJson(getLocalStorage().getItem(name) ?? '')
}

// ---- writing

/** Keeps a list that OpenCode answered. An empty one is forgotten: there is nothing to show early. */
export function writeCachedCatalogue(directoryKey: string, part: ProviderPart | AgentPart): void {
  const runtimeKey = getRuntimeKey() || 'default'
  const kept = 'agents' in part ? cachedAgents.safeParse(part).data : cachedProviders.safeParse(part).data
  const isEmpty = 'agents' in part ? part.agents.length === 0 : part.providers.length === 0
  const withPart = (entries: Record<string, unknown>) => {
    const { [directoryKey]: before, ...others } = entries
    const { agents, providers, defaultProviders } = isRecord(before) ? before : {}
    const rest = 'agents' in part ? { providers, defaultProviders } : { agents }
    const newest = { ...others, [directoryKey]: { ...rest, ...(!isEmpty && kept) } }
    return Object.fromEntries(Object.entries(newest).slice(-mostDirectories))
  }
  known.set(runtimeKey, withPart(readRuntimeCatalogEntries()))

  // Other windows write to the same store.
  const store = readCatalogCacheStore()
  const entries = newestThatFit(withPart(store.runtimes[runtimeKey]?.entries ?? {}))
  const runtimes = { ...store.runtimes, [runtimeKey]: { updatedAt: Date.now(), entries } }
  const newest = Object.entries(runtimes).sort(([, one], [, other]) => other.updatedAt - one.updatedAt)
  writeStore({ ...store, runtimes: Object.fromEntries(newest.slice(0, mostRuntimes)) })
}

/** The newest entry stands last. */
function newestThatFit(entries: Record<string, unknown>): Record<string, unknown> {
  let room = roomForRuntime
  const fitting = Object.entries(entries)
    .toReversed()
    .filter(([, entry]) => {
      const size = JSON.stringify(entry).length
      if (size > room) return false
      room -= size
      return true
    })
  return Object.fromEntries(fitting.toReversed())
}

function writeStore(store: CatalogCacheStore): void {
  getLocalStorage().setItem(storageName, JSON.stringify(store))
}
