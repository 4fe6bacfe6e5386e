/*
 * Keeps the plugins of one project at a time, joined from three sources: the configuration's
 * lists, the registry's facts on each package and the state in which OpenCode runs them. Loading
 * the lists starts the other two, which arrive on their own and fail on their own. Changes go
 * through `write`, which hands over a forced reload of the lists. Since the user may change
 * projects or servers during a request, methods note the place at the start and compare it before
 * they show an answer.
 */
import { create } from 'zustand'
import { persist } from 'zustand/middleware'
import type { ConfigScope, PluginFileAnswer, PluginListAnswer, PluginRegistryResult } from '../../contract/config'
import { getRuntimeKey } from '../../runtime/endpoint'
import { captureRuntime } from '../../runtime/runtime-guard'
import { registerRuntimeReset } from '../../runtime/switch-reset'
import { withoutKeys } from '../../sync/same-content'
import { directoryOrDefault, resolveConfigDirectory } from '../default-directory'
import { requestConfig } from '../config-requests'
import { type ConfigWriteResult, writeConfiguration } from '../config-writes'
import { explainFailure } from '../../sessions/describe-failure'
import { catalogueKey, DirectoryLoads } from '../directory-loads'
import { EditedTexts } from './edited-texts'
import type { ForProject } from './for-project'
import { persistSelection } from '../choices/persisted-selection'
import { chunkPluginSpecs, pluginRegistryInfoUrl, uniquePluginSpecs } from './plugin-requests'
import { checkPlugins, listPlugins, type PluginRuntimeState, updatePlugin } from './plugin-runtime'

// The plugins of the active project's configuration, for the settings pages.

/** A package or path that the configuration names. */
export type PluginEntry = PluginListAnswer['entries'][number]
/** Code in one of the plugin folders. */
export type PluginFile = PluginListAnswer['files'][number]

/** `options` null: none any more. */
type EntryFields = Partial<Pick<PluginEntry, 'spec' | 'options' | 'scope'>>
/** A new plugin. Both kinds keep what was typed for them. */
export type PluginDraft = ForProject & {
  mode: 'entry' | 'file'
  scope: ConfigScope
  spec: string
  optionsJson: string
  fileName: string
  content: string
}
/**
 * `message` is missing where a change is refused without a request, as when no newer version is
 * known.
 */
export type PluginWriteResult = ConfigWriteResult | { ok: false; message?: string }

type Fields = {
  entries: readonly PluginEntry[]
  files: readonly PluginFile[]
  /** What the lists belong to. */
  loadedDirectory: string | null
  /**
   * Null until lists have been taken, and again after a switch of servers. `refreshPlugins` goes
   * by it.
   */
  loadedRuntimeKey: string | null
  isLoading: boolean
  /** By spec. */
  registryInfo: Readonly<Record<string, PluginRegistryResult>>
  isLoadingRegistry: boolean
  /** `scope`: see `pluginDirectoryKey`. */
  runtime: { kind: 'idle' } | { kind: 'ready'; scope: string; plugins: readonly PluginRuntimeState[] } | { kind: 'failed'; scope: string }
  isCheckingUpdates: boolean
  /** By `pluginUpdateKey`. */
  packageUpdates: Readonly<Record<string, { kind: 'running' } | { kind: 'failed'; error: string }>>
}

export type PluginsState = Fields & {
  selectedId: string | null
  draft: PluginDraft | null
  setSelected(id: string | null): void
  setDraft(draft: PluginDraft | null): void

  // None of these fails: the answer tells whether it worked.
  loadPlugins(options?: { force?: boolean }): Promise<boolean>
  loadRegistryInfo(options?: { specs?: readonly string[]; force?: boolean }): Promise<boolean>
  loadRuntime(): Promise<boolean>
  checkUpdates(): Promise<boolean>
  /** `target`: the package as OpenCode names it. */
  updatePackage(target: string): Promise<boolean>
  /** Names the newest version in the configuration. */
  updateToLatest(id: string): Promise<PluginWriteResult>
  // `directory`: of the project that is meant. Left out: the active one.
  createEntry(entry: EntryFields & { spec: string }, directory?: string | null): Promise<PluginWriteResult>
  updateEntry(id: string, patch: EntryFields, directory?: string | null): Promise<PluginWriteResult>
  deleteEntry(id: string): Promise<PluginWriteResult>
  readFile(id: string): Promise<PluginFileAnswer | null>
  createFile(file: { fileName: string; content: string; scope: ConfigScope }, directory?: string | null): Promise<PluginWriteResult>
  updateFile(id: string, file: { content: string }): Promise<PluginWriteResult>
  deleteFile(id: string): Promise<PluginWriteResult>
}

/**
 * Serves as the start and as the state after a switch of servers. The selection and the draft are
 * not part of it, so a reset has to name them if they should go.
 */
const nothingKnown: Fields = {
  entries: [],
  files: [],
  loadedDirectory: null,
  loadedRuntimeKey: null,
  isLoading: false,
  registryInfo: {},
  isLoadingRegistry: false,
  runtime: { kind: 'idle' },
  isCheckingUpdates: false,
  packageUpdates: {},
}

export function pluginDirectoryKey(directory: string | null): string {
  // The runtime is part of the key because the same path on another server is another folder. A
  // blank folder counts as none.
  return JSON.stringify([getRuntimeKey(), catalogueKey(directory?.trim() || null)])
}

export function pluginUpdateKey(directoryKey: string, target: string): string {
  // JSON keeps the two parts apart whatever characters they contain.
  return JSON.stringify([directoryKey, target])
}

/** The folder of a request, which may not be the active project's any more when the answer comes. */
function capturePlace() {
  const directory = resolveConfigDirectory()
  const scope = pluginDirectoryKey(directory)
  // Works out the key anew at each call, so it turns false when either the project or the server
  // has changed.
  return { directory, scope, isCurrent: () => pluginDirectoryKey(resolveConfigDirectory()) === scope }
}

/** Each reading of OpenCode's plugins has a number: only the newest counts. */
let newestReading = 0

/**
 * Only the selected id is kept in storage. Lists, facts and the draft start empty.
 */
export const usePluginsStore = create<PluginsState>()(
  persist<PluginsState, [], [], Pick<PluginsState, 'selectedId'>>(
    (set, get) => ({
      ...nothingKnown,
      selectedId: null,
      draft: null,
      setSelected: (selectedId) => set({ selectedId }),
      setDraft: (draft) => set({ draft }),

      async loadPlugins({ force = false } = {}) {
        const { directory, isCurrent } = capturePlace()
        // The store has room for one project: coming back to another means reading it again.
        if (get().loadedDirectory !== directory && lists.isFresh(directory)) lists.invalidate(directory)
        // The place is compared after the wait: a load that worked still answers false when the
        // user has left the project.
        return (await lists.load(directory, { force })) && isCurrent()
      },

      // Asks for the given specs, or for those of all loaded entries. With none at all it sends
      // nothing and answers true.
      async loadRegistryInfo({ specs, force = false } = {}) {
        const runtime = captureRuntime()
        const directory = resolveConfigDirectory()
        const wanted = uniquePluginSpecs(specs ?? get().entries.map(({ spec }) => spec))
        set({ isLoadingRegistry: wanted.length > 0 })
        try {
          const found: PluginRegistryResult[] = []
          // Chunks go out one after another and are shown together at the end, so a failure in the
          // second one also drops what the first one found.
          for (const chunk of chunkPluginSpecs(wanted)) {
            const answer = await requestConfig(pluginRegistryInfoUrl(chunk, { refresh: force }), { directory })
            found.push(...(answer as { results: PluginRegistryResult[] }).results)
          }
          const results = Object.fromEntries(found.map((info) => [info.spec, info]))
          // Merged into what is known: facts on specs that were not asked for stay.
          set(({ registryInfo }) => ({ registryInfo: { ...registryInfo, ...results }, isLoadingRegistry: false }))
          return true
        } catch (error) {
          // The switch of servers has already cleared the loading sign, which may by now belong to
          // a newer request.
          if (!runtime.isCurrent()) return false
          console.error('[PluginsStore] Failed to load plugin registry info:', error)
          set({ isLoadingRegistry: false })
          return false
        }
      },

      async loadRuntime() {
        const { directory, scope, isCurrent } = capturePlace()
        newestReading += 1
        const reading = newestReading
        // Two things can make an answer stale: a later reading, or another project or server.
        const isNewest = () => reading === newestReading && isCurrent()
        try {
          const plugins = await listPlugins(directory)
          if (isNewest()) set({ runtime: { kind: 'ready', scope, plugins } })
          return isNewest()
        } catch (error) {
          // An overtaken reading that fails must not replace the newer one's list with a failure.
          if (!isNewest()) return false
          console.error('[PluginsStore] Failed to read plugin status from OpenCode:', error)
          set({ runtime: { kind: 'failed', scope } })
          return false
        }
      },

      async checkUpdates() {
        const { directory, scope, isCurrent } = capturePlace()
        // Two guards, because the list belongs to a project but the sign of checking to the whole
        // server. After a change of project the list is dropped, yet the sign must still go out.
        const runtime = captureRuntime()
        set({ isCheckingUpdates: true })
        try {
          const plugins = await checkPlugins(directory)
          // What is being read now knows less.
          newestReading += 1
          if (isCurrent()) set({ runtime: { kind: 'ready', scope, plugins } })
          return true
        } catch (error) {
          // Unlike in `loadRuntime`, a failure leaves the plugins shown as they are: what was
          // known before still holds.
          console.error('[PluginsStore] Failed to check plugin updates:', error)
          return false
        } finally {
          if (runtime.isCurrent()) set({ isCheckingUpdates: false })
        }
      },

      async updatePackage(target) {
        const runtime = captureRuntime()
        const { directory, scope } = capturePlace()
        // The folder is in the key, so the same package can be updated in two projects at once.
        const key = pluginUpdateKey(scope, target)
        // No wait lies between this look and the mark below, so two quick calls can't both pass. A
        // failed update does not block: the next try overwrites its mark.
        if (get().packageUpdates[key]?.kind === 'running') return false
        const mark = (state: Fields['packageUpdates'][string]) => {
          set(({ packageUpdates }) => ({ packageUpdates: { ...packageUpdates, [key]: state } }))
        }
        mark({ kind: 'running' })
        try {
          await updatePlugin(target, directory)
          if (!runtime.isCurrent()) return false
          // Read before the mark is removed, so the old version does not show up again as if
          // nothing had been done. `loadRuntime` does not reject, so a failed reading does not
          // turn a finished update into a failed one.
          await get().loadRuntime()
          set(({ packageUpdates }) => ({ packageUpdates: withoutKeys(packageUpdates, [key]) }))
          return true
        } catch (error) {
          if (runtime.isCurrent()) mark({ kind: 'failed', error: explainFailure(error) })
          return false
        }
      },

      async updateToLatest(id) {
        const entry = get().entries.find((one) => one.id === id)
        // Facts are filed under the exact spec of the entry, so they are missing until
        // `loadRegistryInfo` has answered for it.
        const info = entry && get().registryInfo[entry.spec]
        if (info?.kind !== 'npm-ok' || !info.hasUpdate || !info.latestVersion) return { ok: false }
        return get().updateEntry(id, { spec: `${info.name}@${info.latestVersion}` })
      },

      async createEntry({ spec, options, scope }, directory) {
        const result = await write('POST', 'entry', 'Creating plugin entry…', { spec, options, scope }, { directory })
        // The result does not wait for the facts. They are asked for here because the forced
        // reload does not fetch them.
        if (result.ok) void get().loadRegistryInfo({ specs: [spec], force: true })
        return result
      },

      async updateEntry(id, { spec, options, scope }, directory) {
        // Looked up before the write, as its reload replaces the list.
        const known = get().entries.find((entry) => entry.id === id)
        const path = `entry/${encodeURIComponent(id)}`
        const result = await write('PATCH', path, 'Updating plugin entry…', { spec, options, scope }, { directory })
        // A patch that changes only options or scope has no spec, so the known one is used.
        const present = spec ?? known?.spec
        if (result.ok && present) void get().loadRegistryInfo({ specs: [present], force: true })
        return result
      },

      async deleteEntry(id) {
        const known = get().entries.find((entry) => entry.id === id)
        const result = await write('DELETE', `entry/${encodeURIComponent(id)}`, 'Deleting plugin entry…')
        if (result.ok) {
          forgetSelection(id)
          // The spec comes from the entry as it was before the deletion, since the reloaded list
          // may no longer hold it.
          if (known) set(({ registryInfo }) => ({ registryInfo: withoutKeys(registryInfo, [known.spec]) }))
        }
        return result
      },

      async readFile(id) {
        const directory = resolveConfigDirectory()
        try {
          const file = await fetchFile(id, directory)
          // What the user starts editing from. `updateFile` compares the file with it before
          // saving.
          fileTexts.note(fileKey(id, directory), file.content)
          return file
        } catch (error) {
          console.error('[PluginsStore] Failed to read plugin file:', error)
          return null
        }
      },

      createFile: ({ fileName, content, scope }, directory) =>
        write('POST', 'file', 'Creating plugin file…', { fileName, content, scope }, { directory }),

      async updateFile(id, { content }) {
        // Taken once, so that the comparison reads the file in the same folder and under the same
        // key, even if the user leaves the project meanwhile.
        const directory = resolveConfigDirectory()
        const key = fileKey(id, directory)
        // Reads the file afresh. If it throws, `write` sends nothing and returns the reason as the
        // message.
        const check = () => fileTexts.assertUnchanged(key, content, async () => (await fetchFile(id, directory)).content)
        const result = await write('PUT', `file/${encodeURIComponent(id)}`, 'Updating plugin file…', { content }, { check })
        // The saved text is the new starting point. Otherwise the next save would take the user's
        // own change for somebody else's.
        if (result.ok) fileTexts.note(key, content)
        return result
      },

      async deleteFile(id) {
        const result = await write('DELETE', `file/${encodeURIComponent(id)}`, 'Deleting plugin file…')
        if (result.ok) forgetSelection(id)
        return result
      },
    }),
    persistSelection('plugins-store', 'selectedId'),
  ),
)

type ListsAnswer = Partial<PluginListAnswer>

const lists = new DirectoryLoads<ListsAnswer & { isForced: boolean }>({
  async read(directory, signal, isForced) {
    // Runs beside the lists without holding them up. Its failure shows in `runtime`, not as a
    // failed load.
    void usePluginsStore.getState().loadRuntime()
    const answer = await requestConfig('/api/config/plugins', { directory, signal })
    // `take` needs to know whether the load was forced, so that is passed on with the answer.
    return { ...(answer as ListsAnswer), isForced }
  },
  take(directory, { entries = [], files = [], isForced }) {
    // The user has gone to another project meanwhile.
    if (resolveConfigDirectory() !== directory) return false
    // Set in one step, so that the lists never stand beside the name of another project.
    usePluginsStore.setState({ entries, files, loadedDirectory: directory, loadedRuntimeKey: getRuntimeKey() })
    // Whoever changes an entry asks for its facts alone.
    if (!isForced) void usePluginsStore.getState().loadRegistryInfo()
    // Two empty lists answer false, although they are shown.
    return entries.length + files.length > 0
  },
  fail: (error) => console.error('[PluginsStore] Failed to load plugins:', error),
  showLoading: (isLoading) => usePluginsStore.setState({ isLoading }),
})

export const whyPluginsFailed = () => lists.whyFailed(resolveConfigDirectory())

/** Plugins are code that somebody may have open in an editor as well. */
const fileTexts = new EditedTexts()

function fileKey(id: string, directory: string | null): string {
  // Two projects can have files with the same id, so the folder is part of the key.
  return JSON.stringify([directory, id])
}

/**
 * Rejects on failure: `readFile` turns that into null, and a check turns it into a refused save.
 */
async function fetchFile(id: string, directory: string | null): Promise<PluginFileAnswer> {
  return (await requestConfig(`/api/config/plugins/file/${encodeURIComponent(id)}`, { directory })) as PluginFileAnswer
}

async function write(
  method: string,
  path: string,
  notice: string,
  body?: object,
  { check, directory: given }: { check?: () => Promise<void>; directory?: string | null } = {},
): Promise<PluginWriteResult> {
  // The user may go to another project while the check runs.
  const directory = directoryOrDefault(given)
  try {
    // Has to come before the request, as a check that throws must keep the change from being sent.
    await check?.()
    return await writeConfiguration(`/api/config/plugins/${path}`, {
      method,
      body,
      notice,
      directory,
      // Forced, because lists read before the change no longer count.
      reload: () => usePluginsStore.getState().loadPlugins({ force: true }),
    })
  } catch (error) {
    console.error('[PluginsStore] Failed to update plugin configuration:', error)
    // Failures of the check and of the request both end here, so callers look at `ok` and need no
    // catch.
    return { ok: false, message: explainFailure(error) }
  }
}

function forgetSelection(id: string): void {
  // Entries and files share one selection, and deleting something else must leave it alone.
  if (usePluginsStore.getState().selectedId === id) usePluginsStore.setState({ selectedId: null })
}

/** Reads the lists again, once somebody has looked at them. */
export async function refreshPlugins(): Promise<void> {
  const { loadedRuntimeKey, loadPlugins } = usePluginsStore.getState()
  if (loadedRuntimeKey !== null) await loadPlugins({ force: true })
}

// Nothing known of one server may show for the next. The selected id stays, as it is not among the
// fields set here.
registerRuntimeReset('caches', () => {
  lists.reset()
  fileTexts.forget()
  // Its options may hold tokens of the server that it was typed for.
  usePluginsStore.setState({ ...nothingKnown, draft: null })
})
