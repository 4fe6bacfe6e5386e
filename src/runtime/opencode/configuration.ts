/*
 * Reads what a folder is set up with and keeps callers from asking for the same thing several
 * times at once. Configuration, catalog and agent list go through shared requests keyed by the
 * resolved folder; the configuration is also cached for a few seconds after it arrives. Commands,
 * skills and MCP servers are asked for anew on each call. A reconnect empties all shared state, so
 * that later callers ask the new server.
 */
import type { CommandInfo, ConfigEntry, McpServer, ModelInfo, ProviderInfo, SkillInfo } from '@opencode/client'
import { spaceIdOfDirectory } from '../../contract/space-folders'
import { recordStartupTrace } from '../startup-trace'
import type { ClientCore } from './client-core'
import { type ConfigRecord, convertAgent, deniesAnyProvider, integrationPolicies, mergeConfig } from './conversion/convert-records'
import { runOpenCodeOperation } from './errors'
import type { AgentRecord } from './records'
import { SharedRequests } from './shared-requests'

type Directory = string | null | undefined

/**
 * `default` is missing when the default model could not be read or there is none; the lists are
 * still valid then.
 */
export type ProviderCatalog = {
  providers: ProviderInfo[]
  models: ModelInfo[]
  /** OpenCode's own default model; `id` is the model's id within its provider. */
  default?: { id: string; providerID: string }
}

/** Long enough for everything that mounts at start-up, short enough that nobody sees an old value. */
const configCacheTime = 5_000

/** Configuration, providers, models, agents, commands, skills and MCP servers of a folder. */
export function createConfigurationOperations(core: ClientCore) {
  const { clientFor, resolveDirectory } = core
  const configRequests = new SharedRequests<ConfigRecord>()
  const catalogRequests = new SharedRequests<ProviderCatalog>()
  const agentRequests = new SharedRequests<AgentRecord[]>()
  // Keyed like the requests. An expired entry stays until it is overwritten or everything is
  // cleared, so readers must check `expiresAt`.
  const configCache = new Map<string, { config: ConfigRecord; expiresAt: number }>()
  // Goes up with each clearing, so that a read can tell on its return whether it began before one.
  let configGeneration = 0

  // Spellings that resolve to the same folder share a key, and so do all calls that have no
  // folder.
  const keyOf = (directory: Directory) => resolveDirectory(directory) ?? ''

  // Goes past cache and sharing and returns the separate entries, for callers that need them
  // before they are merged.
  function readConfig(directory: Directory): Promise<ConfigEntry[]> {
    return runOpenCodeOperation('config.get', () => clientFor(directory).config.get())
  }

  async function loadConfig(directory: Directory): Promise<ConfigRecord> {
    // Key and generation are taken before the wait: the current folder may change and the cache
    // may be cleared while the request runs.
    const key = keyOf(directory)
    const generation = configGeneration
    const start = performance.now()
    recordStartupTrace('opencodeClient.getConfig:start', { directory: key || null })
    const config = mergeConfig(await readConfig(directory))
    recordStartupTrace('opencodeClient.getConfig:end', {
      directory: key || null,
      durationMs: Math.round(performance.now() - start),
    })
    // A read that began in generation 0 and returns in generation 1 is handed to its callers but
    // not cached, as it may hold values from before the change.
    if (generation === configGeneration) configCache.set(key, { config, expiresAt: Date.now() + configCacheTime })
    return config
  }

  async function loadCatalog(directory: Directory): Promise<ProviderCatalog> {
    const client = clientFor(directory)
    // The providers of a space are the runtime's own.
    const providerClient = spaceIdOfDirectory(resolveDirectory(directory)) ? core.getSdkClient() : client
    // A failed default model becomes null, while a failed model list fails the whole catalog, and
    // the providers are then not asked for.
    const [models, preset] = await Promise.all([
      runOpenCodeOperation('model.list', () => client.model.list()),
      runOpenCodeOperation('model.default', () => client.model.default()).catch(() => null),
    ])
    const providers = await runOpenCodeOperation('provider.list', () => providerClient.provider.list())
    return {
      providers: providers.data,
      models: models.data.map((model) => (Array.isArray(model.variants) ? model : { ...model, variants: [] })),
      ...(preset?.data && { default: { id: preset.data.modelID, providerID: preset.data.providerID } }),
    }
  }

  // All three steps are needed: the new generation stops running reads from filling the cache,
  // clearing the requests stops new callers from joining those reads, and clearing the cache drops
  // what is already there.
  function clearConfigCache(): void {
    configGeneration += 1
    configRequests.clear()
    configCache.clear()
  }

  function clearAgentListRequests(): void {
    agentRequests.clear()
  }

  async function getProvidersForConfig(directory?: Directory, { fresh = false } = {}): Promise<ProviderCatalog> {
    const key = keyOf(directory)
    // What is running may have been read before the change that the caller wants to see.
    if (fresh) await catalogRequests.get(key)?.catch(() => {})
    // Fresh callers that waited for the same request share the one that follows it. How the
    // earlier one ended does not matter to them, so its failure is swallowed above.
    return catalogRequests.share(key, () => loadCatalog(directory))
  }

  core.onReconnect(() => {
    catalogRequests.clear()
    clearAgentListRequests()
    clearConfigCache()
  })

  return {
    clearConfigCache,
    clearAgentListRequests,
    getProvidersForConfig,

    // Looks in the cache first, then joins a running request, and starts one only when there is
    // neither. Callers share the returned object, so changing it would change what others read.
    async getConfig(directory?: Directory): Promise<ConfigRecord> {
      const key = keyOf(directory)
      const cached = configCache.get(key)
      // An entry stored at 10,000 expires at 15,000: it is served at 14,999 and no longer at
      // 15,000.
      if (cached && cached.expiresAt > Date.now()) {
        recordStartupTrace('opencodeClient.getConfig:cacheHit', { directory: key || null })
        return cached.config
      }
      if (configRequests.get(key)) recordStartupTrace('opencodeClient.getConfig:deduped', { directory: key || null })
      return configRequests.share(key, () => loadConfig(directory))
    },

    // Needs the entries of all files in their order, because a later rule can lift an earlier one.
    async configDeniesAnyProvider(directory?: Directory): Promise<boolean> {
      return deniesAnyProvider(integrationPolicies(await readConfig(directory)))
    },

    listAgents(directory?: Directory): Promise<AgentRecord[]> {
      return agentRequests.share(keyOf(directory), async () => {
        const { data } = await runOpenCodeOperation('agent.list', () => clientFor(directory).agent.list())
        return data.map(convertAgent)
      })
    },

    invalidateAgentList(directory?: Directory): void {
      agentRequests.forget(keyOf(directory))
    },

    // The request is not shared, so the signal of one caller cannot cancel the answer of another.
    async listCommands(directory?: Directory, signal?: AbortSignal): Promise<CommandInfo[]> {
      return (await runOpenCodeOperation('command.list', () => clientFor(directory).command.list({}, { signal }))).data
    },

    async listSkills(directory?: Directory): Promise<SkillInfo[]> {
      return (await runOpenCodeOperation('skill.list', () => clientFor(directory).skill.list())).data
    },

    async listMcpServers(directory?: Directory): Promise<McpServer[]> {
      return (await runOpenCodeOperation('mcp.list', () => clientFor(directory).mcp.list())).data
    },

    connectMcpServer(server: string, directory?: Directory): Promise<void> {
      return runOpenCodeOperation('mcp.connect', () => clientFor(directory).mcp.connect({ server }))
    },

    disconnectMcpServer(server: string, directory?: Directory): Promise<void> {
      return runOpenCodeOperation('mcp.disconnect', () => clientFor(directory).mcp.disconnect({ server }))
    },
  }
}
