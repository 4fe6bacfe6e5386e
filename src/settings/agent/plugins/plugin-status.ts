/*
 * Works out what to show for a plugin by joining three parts of the plugins store: the registry's
 * answers, the plugins that OpenCode reports, and the recorded package updates. The joining itself
 * is a pure function; the hooks feed it from subscriptions, and hasUpdate from a snapshot. An item
 * is reduced to a path or a package and then looked up among the running plugins. An invalid spec
 * decides first, then the state of the runtime, then that of the plugin.
 */
import type { PluginRuntimeState } from '../../../config/catalogues/plugin-runtime'
import {
  type PluginEntry,
  type PluginFile,
  pluginDirectoryKey,
  pluginUpdateKey,
  usePluginsStore,
  type PluginsState,
} from '../../../config/catalogues/plugins-store'
import { resolveConfigDirectory } from '../../../config/default-directory'
import type { TranslationKey } from '../../../i18n/translate'
import type { StatusTone } from '../../../ui/badges'
import { pluginPackageName } from './plugin-names'

/** What an item is for OpenCode. */
type PluginTarget = { kind: 'package'; spec: string } | { kind: 'path'; path: string }

/**
 * An entry without a sourcePath counts as a package, and that includes repository addresses.
 */
function targetOf(item: PluginEntry | PluginFile): PluginTarget {
  if ('absolutePath' in item) return { kind: 'path', path: item.absolutePath }
  return item.sourcePath ? { kind: 'path', path: item.sourcePath } : { kind: 'package', spec: item.spec }
}

/**
 * Versions are ignored for packages, so an entry for 1.0.0 still matches while 1.2.0 runs. For
 * paths, the slash added to both sides ends the prefix at a folder: "/p/clock/index.ts/" starts
 * with "/p/clock/", but "/p/clock2/index.ts/" doesn't. It also lets a file match itself.
 */
function isRunBy({ source }: PluginRuntimeState, target: PluginTarget): boolean {
  if (target.kind === 'package') return source.kind === 'package' && pluginPackageName(source.target) === pluginPackageName(target.spec)
  // OpenCode names the module inside a folder.
  return source.kind === 'local' && `${source.path.replace(/^file:\/\//, '')}/`.startsWith(`${target.path}/`)
}

export type PluginStatus = {
  tone: StatusTone
  label: TranslationKey
  /** What OpenCode or the registry says of it. */
  reason?: { key: TranslationKey } | { text: string }
  /** Under which OpenCode's log has more on a failure. */
  logReference?: string | null
  /** The registry gives no answer, so there may be a newer version. */
  isRegistryAway: boolean
  /** Of the package that runs, where OpenCode tells. */
  version: string | null
  /** `version`: known only from the registry, and then named in the configuration. */
  update: { kind: 'registry'; version: string } | { kind: 'opencode'; target: string } | null
  isUpdating: boolean
}

/**
 * Only the parts that are read, so plain data will do as well as the whole store state.
 */
type Known = Pick<PluginsState, 'registryInfo' | 'runtime' | 'packageUpdates'>

/**
 * A kind that isn't listed, such as 'npm-ok' or 'npm-network', doesn't condemn the spec, and
 * describePlugin goes on to the runtime.
 */
const invalidReasons: Partial<Record<string, TranslationKey>> = {
  'npm-missing-version': 'settings.plugins.registry.banner.invalid.missingVersion',
  'npm-missing-package': 'settings.plugins.registry.banner.invalid.missingPackage',
  'npm-malformed': 'settings.plugins.registry.banner.invalid.malformed',
  'path-missing': 'settings.plugins.registry.banner.invalid.pathMissing',
  'path-unreadable': 'settings.plugins.registry.banner.invalid.pathUnreadable',
}

/** `scope`: see `pluginDirectoryKey`. */
export function describePlugin(
  item: PluginEntry | PluginFile,
  { registryInfo, runtime, packageUpdates }: Known,
  scope: string,
): PluginStatus {
  // Answers are filed by the full spec, version included, so an item without a spec has none.
  const info = 'spec' in item ? registryInfo[item.spec] : undefined
  // A list read for another scope is passed over, or a plugin of another folder could be taken for
  // this one.
  const running =
    runtime.kind === 'ready' && runtime.scope === scope ? runtime.plugins.find((plugin) => isRunBy(plugin, targetOf(item))) : undefined
  // Version and update details are taken from package sources only; a local plugin that runs
  // leaves this null.
  const source = running?.source.kind === 'package' ? running.source : null
  // A version from the registry wins even if the running package is marked outdated too. If the
  // registry names no latest version, the choice falls to the running package.
  const update: PluginStatus['update'] =
    info?.kind === 'npm-ok' && info.hasUpdate && info.latestVersion
      ? { kind: 'registry', version: info.latestVersion }
      : source?.outdated
        ? { kind: 'opencode', target: source.target }
        : null
  // Looked up by the target that runs, which can carry another version than the configured spec.
  const state = source && packageUpdates[pluginUpdateKey(scope, source.target)]
  const isUpdating = source?.updating === true || state?.kind === 'running'
  const common = { update, isUpdating, isRegistryAway: info?.kind === 'npm-network', version: source?.version ?? null }

  // Has to precede the runtime checks: an older copy may still run although the configured version
  // doesn't exist, and "loaded" would hide that.
  const invalid = info && invalidReasons[info.kind]
  if (invalid) return { ...common, tone: 'error', label: 'settings.plugins.registry.banner.invalid.title', reason: { key: invalid } }
  // Precedes the check for a failure, since a failure to read another scope says nothing about
  // this one.
  if (runtime.kind === 'idle' || runtime.scope !== scope) return { ...common, tone: 'neutral', label: 'settings.plugins.status.loading' }
  if (runtime.kind === 'failed') {
    return {
      ...common,
      tone: 'neutral',
      label: 'settings.plugins.status.unknown.title',
      reason: { key: 'settings.plugins.status.unknown.description' },
    }
  }
  // The list was read but lacks the item. This stays neutral, because no error was reported.
  if (!running) {
    return {
      ...common,
      tone: 'neutral',
      label: 'settings.plugins.status.notReported.title',
      reason: { key: 'settings.plugins.status.notReported.description' },
    }
  }
  if (running.state.kind === 'failed') {
    const { error, ref } = running.state
    return { ...common, tone: 'error', label: 'settings.plugins.status.failed.title', reason: { text: error }, logReference: ref }
  }
  // A plugin can run although its last update failed; the error then stands beside the success
  // tone.
  const reason = state?.kind === 'failed' ? { text: state.error } : undefined
  return { ...common, tone: 'success', label: 'settings.plugins.status.loaded', reason }
}

/** As far as is known now. */
export function hasUpdate(item: PluginEntry | PluginFile): boolean {
  // Reads the store at the time of the call, so it gives a current answer after an await, when
  // values from a render may be old.
  return describePlugin(item, usePluginsStore.getState(), pluginDirectoryKey(resolveConfigDirectory())).update !== null
}

export function usePluginStatus(item: PluginEntry | PluginFile): PluginStatus {
  return usePluginStatuses()(item)
}

/** For lists, which have many. */
export function usePluginStatuses(): (item: PluginEntry | PluginFile) => PluginStatus {
  // Selected one by one, so a change elsewhere in the store, such as typing in the draft, causes
  // no render through these.
  const registryInfo = usePluginsStore((state) => state.registryInfo)
  const runtime = usePluginsStore((state) => state.runtime)
  const packageUpdates = usePluginsStore((state) => state.packageUpdates)
  return (item) => describePlugin(item, { registryInfo, runtime, packageUpdates }, pluginDirectoryKey(resolveConfigDirectory()))
}
