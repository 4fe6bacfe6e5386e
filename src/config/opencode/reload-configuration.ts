import type { ConfigWriteAnswer } from '../../contract/config'
import { translateNow } from '../../i18n/translate-now'
import { oneAtATime } from '../../lib/in-turn'
import { pause } from '../../lib/pause'
import { captureRuntime } from '../../runtime/runtime-guard'
import { useProjectsStore } from '../../sessions/projects/projects-store'
import { refreshAgents } from '../catalogues/agents-store'
import { refreshCommands } from '../catalogues/commands-store'
import { refreshSkillsCatalog } from '../catalogues/skills-catalog-store'
import { refreshSkills } from '../catalogues/skills-store'
import { type ConfigChangeScope, normalizeConfigScopes } from '../config-changes'
import { getDirectoryConfig } from '../config-store'
import { resolveRefreshDirectory } from '../default-directory'
import { directoryKeyOf } from '../directory-key'
import { requestConfig } from '../config-requests'
import { invalidateAgentCache, loadAgents } from '../loading/load-agents'
import { invalidateProviderCache, loadProviders } from '../models/load-providers'
import { invalidateModelMetadataCache } from '../models/model-catalogue'
import { dismissConfigRefreshNotice, refreshAfterRestart, showConfigRefreshNotice } from './config-refresh'

// OpenCode starts anew with its configuration, and whatever this window knows of it is read again.

type ReloadOptions = {
  message?: string
  /** Left out: everything. */
  scopes?: readonly ConfigChangeScope[]
  /** Only the folder on screen, or all projects. */
  mode?: 'active' | 'projects'
  /** The program to start as OpenCode from now on; "" is the demonstration agent. */
  opencodeBinary?: string
}

/** Waits until OpenCode is back. Fails when it does not come. */
export async function refreshConfigurationAfterRestart(options: ReloadOptions & { delayMs?: number } = {}): Promise<void> {
  const scopes = normalizeConfigScopes(options.scopes)
  const isAll = scopes.includes('all')
  const { message, delayMs, mode = isAll ? 'projects' : 'active' } = options
  const concerns = (scope: ConfigChangeScope) => isAll || scopes.includes(scope)
  await refreshAfterRestart({
    message,
    delayMs,
    text: translateNow('settings.morvalen.opencodeCli.refresh.running'),
    failureText: translateNow('settings.morvalen.opencodeCli.refresh.failed'),
    async reload() {
      const directories = findDirectories(mode)
      await Promise.all([
        concerns('providers') && reloadProviders(directories, mode),
        concerns('agents') && reloadAgents(directories),
        concerns('commands') && refreshCommands(directories),
        concerns('skills') && Promise.all([refreshSkills(directories), refreshSkillsCatalog()]),
      ])
    },
  })
}

function findDirectories(mode: 'active' | 'projects'): string[] {
  const projects = mode === 'projects' ? useProjectsStore.getState().projects.map(({ path }) => path) : []
  return [...new Set([resolveRefreshDirectory() ?? '', ...projects])].filter((directory) => directory.trim())
}

const source = 'agentsStore:refreshConfig'

async function reloadProviders(directories: readonly string[], mode: 'active' | 'projects'): Promise<void> {
  const known = directories.filter(isKnown('providers'))
  invalidateModelMetadataCache()
  // What the user chose in the folders stays.
  invalidateProviderCache(mode === 'active' ? directories[0] : undefined)
  await readShownFirst(directories[0], known, (directory) => loadProviders({ directory, source, fresh: true }))
}

async function reloadAgents(directories: readonly string[]): Promise<void> {
  const known = directories.filter(isKnown('agents'))
  for (const directory of directories) invalidateAgentCache(directory)
  await Promise.all([refreshAgents(directories), readShownFirst(directories[0], known, (directory) => loadAgents({ directory, source }))])
}

/** Whether this window has asked for the list. The others are read once somebody opens their project. */
const isKnown = (list: 'providers' | 'agents') => (directory: string) =>
  getDirectoryConfig(directoryKeyOf(directory) ?? '')[list].length > 0

/** Answers after the folder on screen. The others follow one by one: many questions at once would hold up the user's own. */
async function readShownFirst(
  shown: string | undefined,
  known: readonly string[],
  read: (directory: string) => Promise<unknown>,
): Promise<void> {
  const runtime = captureRuntime()
  if (shown) await read(shown)
  const inTurn = oneAtATime()
  for (const directory of known) if (directory !== shown) void inTurn(() => runtime.isCurrent() && read(directory))
}

/** The user has to restart OpenCode: it is not this server's. */
export class ManualRestartError extends Error {
  override name = 'ManualRestartError'
  readonly requiresManualRestart = true
}

const timeToReadFailure = 2_000

/** Has the server start OpenCode anew. Ends quietly when the window moves to another server. */
export async function reloadOpenCodeConfiguration(options: ReloadOptions = {}): Promise<void> {
  const runtime = captureRuntime()
  showConfigRefreshNotice(options.message ?? translateNow('settings.morvalen.opencodeCli.refresh.running'))
  try {
    const { opencodeBinary } = options
    const body = opencodeBinary === undefined ? undefined : { opencodeBinary }
    const answer = ((await requestConfig('/api/config/reload', { method: 'POST', body })) ?? {}) as ConfigWriteAnswer
    if (answer.requiresManualRestart) {
      throw new ManualRestartError(answer.message || 'Restart your connected OpenCode server to apply the changes.')
    }
    await refreshConfigurationAfterRestart({
      mode: 'projects',
      ...options,
      message: answer.message ?? options.message,
      delayMs: answer.reloadDelayMs,
    })
  } catch (error) {
    if (!runtime.isCurrent()) return
    console.error('[reloadOpenCodeConfiguration] Failed:', error)
    if (!(error instanceof ManualRestartError)) {
      showConfigRefreshNotice(translateNow('settings.morvalen.opencodeCli.refresh.notBegun'))
      await pause(timeToReadFailure)
    }
    dismissConfigRefreshNotice()
    throw error
  }
}
