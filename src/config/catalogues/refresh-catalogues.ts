import { pause } from '../../lib/pause'
import type { CatalogKind } from '../../runtime/opencode/events'
import { captureRuntime } from '../../runtime/runtime-guard'
import { markCatalogueOutdated } from '../loading/catalogue-freshness'
import { invalidateAgentCache, loadAgents } from '../loading/load-agents'
import { refreshAgents } from './agents-store'
import { refreshCommands } from './commands-store'
import { publishConfigChange } from '../config-changes'
import { resolveConfigDirectory, resolveRefreshDirectory } from '../default-directory'
import { loadProviders } from '../models/load-providers'
import { refreshMcpConfigs } from './mcp-config-store'
import { invalidateModelMetadataCache } from '../models/model-catalogue'
import { refreshPlugins } from './plugins-store'
import { refreshSkillsCatalog } from './skills-catalog-store'
import { refreshSkills } from './skills-store'
import { refreshWebSearchIfLoaded } from './web-search-store'

// The server tells that a catalogue changed, in another window or in a file: what this window shows of it is read again at once, the lists of other folders when one goes there.

type Refresh = (directories: readonly string[]) => Promise<unknown>

const source = 'catalogRefresh'

const refreshSkillLists: Refresh = (directories) => Promise.allSettled([refreshSkills(directories), refreshSkillsCatalog()])

function refreshProviders(): Promise<void> {
  invalidateModelMetadataCache()
  markCatalogueOutdated('providers')
  return loadProviders({ source, fresh: true })
}

/** The settings pages' agents, and those that the composer offers. */
async function refreshAgentsForDirectories(named: readonly string[]): Promise<void> {
  const present = [resolveConfigDirectory(), resolveRefreshDirectory()].filter((directory) => directory !== null)
  const folders = [...new Set([...present, ...named.map((directory) => directory.trim())])].filter(
    (directory) => directory && directory !== 'global',
  )
  markCatalogueOutdated('agents')
  for (const directory of folders) invalidateAgentCache(directory)
  await Promise.allSettled([refreshAgents(folders), ...folders.map((directory) => loadAgents({ directory, source, fresh: true }))])
}

/** A provider that was connected a moment ago may not have told its models yet. */
const timeToConnect = 5_000

async function refreshAfterSignIn(): Promise<void> {
  const runtime = captureRuntime()
  publishConfigChange('credentials', { source })
  await Promise.allSettled([refreshProviders(), refreshWebSearchIfLoaded()])
  await pause(timeToConnect)
  if (runtime.isCurrent()) await refreshProviders()
}

const refreshes: Record<CatalogKind, Refresh[]> = {
  agent: [refreshAgentsForDirectories],
  command: [refreshCommands],
  skill: [refreshSkillLists],
  plugin: [refreshPlugins],
  provider: [refreshProviders],
  model: [refreshProviders],
  credential: [refreshAfterSignIn],
  config: [
    refreshAgentsForDirectories,
    refreshCommands,
    refreshSkillLists,
    refreshMcpConfigs,
    refreshPlugins,
    refreshProviders,
    refreshWebSearchIfLoaded,
  ],
  websearch: [refreshWebSearchIfLoaded],
  // The live copy of OpenCode's data reads them itself.
  project: [],
}

/** Resolves when everything is read. What fails stays as it was and keeps nothing else from being read. */
export async function refreshCatalogForScope(kind: CatalogKind, directories: readonly string[]): Promise<void> {
  await Promise.allSettled(refreshes[kind].map((refresh) => refresh(directories)))
}
