/*
 * Keeps the sources that offer skills, the skills read from each, and the progress and errors of
 * scanning and installing. The list of sources goes through sourceLists, whose take writes it to
 * the store and records in shown which project the state is about; the skills of one source go
 * through readSource, with running loads shared in sourceLoads. Installing and removing read the
 * loaded sources again, then the installed skills, after a restart if the answer asks for one.
 * Work that outlives a runtime switch must not write to the state, so the longer paths check
 * captureRuntime's result after waiting.
 */
import { z } from 'zod'
import { create } from 'zustand'
import type {
  ConfigWriteAnswer,
  SkillCatalogAnswer,
  SkillCatalogError,
  SkillCatalogItem,
  SkillCatalogSource,
  SkillInstallation,
  SkillPreview,
  SkillPreviewRequest,
  SkillScan,
  SkillSourceFacts,
} from '../../contract/config'
import { isRecord } from '../../lib/is-record'
import { callServer, type ServerCall, ServerCallError } from '../../runtime/call-server'
import { captureRuntime } from '../../runtime/runtime-guard'
import { registerRuntimeReset } from '../../runtime/switch-reset'
import { explainFailure } from '../../sessions/describe-failure'
import { directoryOrDefault, resolveConfigDirectory } from '../default-directory'
import { showConfigRefreshNotice } from '../opencode/config-refresh'
import { requestConfig } from '../config-requests'
import { DirectoryLoads } from '../directory-loads'
import { refreshSkills, refreshSkillsAfterRestart } from './skills-store'

// Skills that can be installed, from repositories near and far.

export type SkillScanAnswer = SkillCatalogAnswer<{ items: SkillCatalogItem[] }>
export type SkillPreviewAnswer = SkillCatalogAnswer<{ skills: SkillPreview[] }>
export type SkillInstallAnswer = SkillCatalogAnswer<{ skipped: { skillName: string; reason?: string }[] } & ConfigWriteAnswer>

type CatalogData = {
  sources: readonly SkillCatalogSource[]
  itemsBySource: Readonly<Record<string, readonly SkillCatalogItem[]>>
  factsBySource: Readonly<Record<string, SkillSourceFacts>>
  /**
   * An id is here once its skills were read for the shown project. After a forced refresh
   * itemsBySource can still hold skills of a source that is no longer listed here.
   */
  loadedSourceIds: Readonly<Record<string, true>>
  selectedSourceId: string | null
  /**
   * Null before a scan, while one runs and after one that failed; an empty list means that the
   * scan found nothing.
   */
  scanResults: readonly SkillCatalogItem[] | null
  isLoadingCatalog: boolean
  isLoadingSource: boolean
  isScanning: boolean
  isInstalling: boolean
  lastCatalogError: SkillCatalogError | null
  /** Why the skills of a source could not be read. Forgotten when somebody opens the list of sources, not by each change. */
  sourceErrors: Readonly<Record<string, SkillCatalogError>>
  lastScanError: SkillCatalogError | null
  lastInstallError: SkillCatalogError | null
}

export type SkillsCatalogState = CatalogData & {
  setSelectedSource(id: string | null): void
  // None of these fails: the error is in the state, too.
  /** `directory`: the project for which it is told what is installed. Left out: the active one. */
  loadCatalog(options?: { refresh?: boolean; directory?: string | null }): Promise<boolean>
  loadSource(sourceId: string, options?: { refresh?: boolean }): Promise<boolean>
  scanRepo(request: SkillScan): Promise<SkillScanAnswer>
  previewSkills(request: SkillPreviewRequest): Promise<SkillPreviewAnswer>
  /** `directory`: the project that the skills are for. */
  installSkills(request: SkillInstallation, options?: { directory?: string | null }): Promise<SkillInstallAnswer>
  /** Deletes the folder in which the item was found. Fails with a text for the user. */
  removeSkill(item: SkillCatalogItem): Promise<ConfigWriteAnswer>
}

const nothingKnown: CatalogData = {
  sources: [],
  itemsBySource: {},
  factsBySource: {},
  loadedSourceIds: {},
  selectedSourceId: null,
  scanResults: null,
  isLoadingCatalog: false,
  isLoadingSource: false,
  isScanning: false,
  isInstalling: false,
  lastCatalogError: null,
  sourceErrors: {},
  lastScanError: null,
  lastInstallError: null,
}

export const useSkillsCatalogStore = create<SkillsCatalogState>()((set) => ({
  ...nothingKnown,
  setSelectedSource: (selectedSourceId) => set({ selectedSourceId }),

  loadCatalog({ refresh = false, directory: given } = {}) {
    const directory = directoryOrDefault(given)
    // The store has room for one project: coming back to another means reading it again.
    if (shown?.directory !== directory && sourceLists.isFresh(directory)) sourceLists.invalidate(directory)
    // Only a plain load counts as opening the list. A forced one, such as refreshSkillsCatalog
    // makes, leaves the errors of single sources standing.
    if (!refresh) set({ sourceErrors: {} })
    return sourceLists.load(directory, { force: refresh })
  },

  async loadSource(sourceId, { refresh = false } = {}) {
    if (!sourceId) return false
    // The project is part of the key, because the same source has other installed skills
    // elsewhere: near in /shop gives ["/shop","near"], in /blog ["/blog","near"].
    const key = JSON.stringify([shownDirectory(), sourceId])
    const shared = sourceLoads.get(key)
    // A plain call joins the load that is under way. With refresh it starts its own, which takes
    // the place of the older one in the map.
    if (shared && !refresh) return shared
    const load = readSource(sourceId, refresh).finally(() => {
      // An older load that ends after a refresh began finds another promise under its key and must
      // leave it there; otherwise isLoadingSource would turn false too early.
      if (sourceLoads.get(key) === load) sourceLoads.delete(key)
      set({ isLoadingSource: sourceLoads.size > 0 })
    })
    sourceLoads.set(key, load)
    set(({ sourceErrors }) => ({ isLoadingSource: true, sourceErrors: without(sourceErrors, sourceId) }))
    return load
  },

  async scanRepo(request) {
    const runtime = captureRuntime()
    set({ isScanning: true, lastScanError: null, scanResults: null })
    const directory = resolveConfigDirectory()
    const options = { method: 'POST', body: request, directory }
    const answer = await ask<{ items?: SkillCatalogItem[] }>('scan', options)
    const result: SkillScanAnswer = answer.ok ? { ...answer, items: answer.items ?? [] } : answer
    // After a runtime switch the caller still gets its answer, but the state belongs to the new
    // runtime and stays untouched.
    if (!runtime.isCurrent()) return result
    set({ isScanning: false, ...(result.ok ? { scanResults: result.items } : { lastScanError: result.error }) })
    return result
  },

  async previewSkills(request) {
    // The preview is only handed back: neither progress nor error is kept in the state.
    const options = { method: 'POST', body: request, directory: shownDirectory() }
    return ask<{ skills: SkillPreview[] }>('preview', options)
  },

  async installSkills(request, options = {}) {
    const runtime = captureRuntime()
    set({ isInstalling: true, lastInstallError: null })
    // A directory of nothing but spaces counts as left out, since trimming makes it empty and ||
    // then falls through.
    const directory = options.directory?.trim() || resolveConfigDirectory()
    const answer: SkillInstallAnswer = await ask('install', { method: 'POST', body: request, directory })
    if (!runtime.isCurrent()) return answer
    // What reading again returns is laid over the answer, so ok stays true even when reloadFailed
    // is added. isInstalling stays true until that is done.
    const result = answer.ok ? { ...answer, ...(await readInstalledSkills(answer, directory, 'Installing skills…')) } : answer
    if (runtime.isCurrent()) set({ isInstalling: false, lastInstallError: result.ok ? null : result.error })
    return result
  },

  // Several skills can share a name, so scope, source and path go along to say which copy is
  // meant. A failed request rejects here, unlike in the other actions.
  async removeSkill({ skillName, installed: { scope, source, path } }) {
    const directory = shownDirectory()
    const answer = (await requestConfig(`/api/config/skills/${encodeURIComponent(skillName)}`, {
      method: 'DELETE',
      directory,
      query: { scope, source, path },
    })) as ConfigWriteAnswer
    return { ...answer, ...(await readInstalledSkills(answer, directory, 'Deleting skill…')) }
  },
}))

/** The change is made, whatever comes of reading the lists again. */
async function readInstalledSkills(answer: ConfigWriteAnswer, directory: string | null, notice: string): Promise<ConfigWriteAnswer> {
  const { requiresReload, message, reloadDelayMs: delayMs } = answer
  // A skill can be installed for /blog while the catalogue shows /shop; both lists of installed
  // skills are then out of date.
  const directories = [directory, shownDirectory()]
  await readSourcesAgain()
  if (!requiresReload) {
    // Not waited for: the caller's result doesn't depend on this list.
    void refreshSkills(directories)
    return {}
  }
  showConfigRefreshNotice(notice)
  try {
    await refreshSkillsAfterRestart({ message, delayMs, directories })
    return {}
  } catch {
    // The skill is already written or deleted at this point, so a failed restart becomes a flag
    // instead of a rejection that would look like a failed change.
    return { reloadFailed: true }
  }
}

// ---- the lists of sources and of their skills

/** Without network the server still answers at once; who waits longer would rather see the list of before. */
const longestCatalogRequest = 3_000

const sourceLists = new DirectoryLoads<{ sources?: SkillCatalogSource[]; isForced: boolean }>({
  async read(_directory, signal, isForced) {
    // Whichever comes first ends the request, the load being cancelled or the three seconds
    // running out.
    const limited = AbortSignal.any([signal, AbortSignal.timeout(longestCatalogRequest)])
    const query = { refresh: isForced ? 'true' : undefined }
    const answer = await ask<{ sources?: SkillCatalogSource[] }>('catalog', { query, signal: limited })
    // ask turns failures into answers. Throwing brings them to fail below, and CatalogFailure
    // carries kind and message there unchanged.
    if (!answer.ok) throw new CatalogFailure(answer.error)
    return { sources: answer.sources, isForced }
  },
  take(directory, { sources: listed, isForced }) {
    // What is installed differs from project to project.
    const isOther = shown?.directory !== directory
    // Must come after the comparison above, which needs the project of before.
    shown = { directory }
    useSkillsCatalogStore.setState(({ sources: held, selectedSourceId }) => {
      const sources = listed ?? held
      // A selection survives as long as its source is listed. If near is selected and only far
      // comes back, far is selected; with an empty list it is null.
      const isListed = sources.some(({ id }) => id === selectedSourceId)
      // Another project drops the skills as well as the marks. A forced refresh of the same
      // project drops only the marks, so the old skills stay visible until they are read again.
      return {
        sources,
        selectedSourceId: isListed ? selectedSourceId : (sources[0]?.id ?? null),
        ...(isOther && { itemsBySource: {} }),
        ...((isOther || isForced) && { loadedSourceIds: {} }),
      }
    })
    return true
  },
  fail(error) {
    const lastCatalogError = error instanceof CatalogFailure ? error.catalogError : unknownError(error)
    useSkillsCatalogStore.setState({ lastCatalogError })
  },
  showLoading(isLoadingCatalog) {
    useSkillsCatalogStore.setState({ isLoadingCatalog, ...(isLoadingCatalog && { lastCatalogError: null }) })
  },
})

/** The project for which the state tells what is installed. */
let shown: { directory: string | null } | null = null
const sourceLoads = new Map<string, Promise<boolean>>()

function shownDirectory(): string | null {
  // Until a first list has arrived there is no shown project, and the configured directory stands
  // in.
  return shown ? shown.directory : resolveConfigDirectory()
}

async function readSource(sourceId: string, refresh: boolean): Promise<boolean> {
  const runtime = captureRuntime()
  const directory = shownDirectory()
  const query = { sourceId, refresh: refresh ? 'true' : undefined }
  type Items = SkillSourceFacts & { items?: SkillCatalogItem[]; itemsBySource?: Record<string, SkillCatalogItem[]> }
  const answer = await ask<Items>('catalog/source', { query, directory })
  // A server may know the skills of a source that it can't reach.
  const whole = answer.ok ? null : await ask<Items>('catalog', { query, directory })
  // The project may have changed during the requests. Its installed marks would be wrong for the
  // one now shown, so the skills are dropped.
  if (!runtime.isCurrent() || shownDirectory() !== directory) return false
  // Undefined means that neither request had skills for this source; an empty list is a valid
  // result and counts as loaded.
  const items = answer.ok ? (answer.items ?? []) : whole?.ok ? whole.itemsBySource?.[sourceId] : undefined
  useSkillsCatalogStore.setState(({ itemsBySource, factsBySource, loadedSourceIds, sourceErrors }) => {
    // The error kept is that of the source's own request, not of the second attempt.
    if (!items) return answer.ok ? {} : { sourceErrors: { ...sourceErrors, [sourceId]: answer.error } }
    // The list of all sources is not asked for stars and update time, so the values known from
    // before are kept when the skills come from there.
    const { stars, repoUpdatedAt } = answer.ok ? answer : (factsBySource[sourceId] ?? {})
    return {
      itemsBySource: { ...itemsBySource, [sourceId]: items },
      factsBySource: { ...factsBySource, [sourceId]: { stars, repoUpdatedAt } },
      loadedSourceIds: { ...loadedSourceIds, [sourceId]: true },
    }
  })
  return items !== undefined
}

function without(errors: CatalogData['sourceErrors'], sourceId: string): CatalogData['sourceErrors'] {
  return Object.fromEntries(Object.entries(errors).filter(([id]) => id !== sourceId))
}

/** The skills are those of before, but others of them are installed now. */
async function readSourcesAgain(): Promise<void> {
  // Calls readSource directly instead of loadSource, which could join a load that was answered
  // before the change.
  const { loadedSourceIds } = useSkillsCatalogStore.getState()
  await Promise.all(Object.keys(loadedSourceIds).map((sourceId) => readSource(sourceId, false)))
}

/** Reads the sources again, once somebody has looked at them. */
export async function refreshSkillsCatalog(): Promise<void> {
  const { sources, loadCatalog } = useSkillsCatalogStore.getState()
  // Asks for the shown project by name, so that a refresh from elsewhere doesn't move the
  // catalogue to another one.
  if (sources.length > 0) await loadCatalog({ refresh: true, directory: shownDirectory() })
}

// Clearing the map and shown together with the state keeps loads of the old runtime from being
// joined. setState merges, so the actions remain.
registerRuntimeReset('caches', () => {
  sourceLists.reset()
  sourceLoads.clear()
  shown = null
  useSkillsCatalogStore.setState(nothingKnown)
})

// ---- requests

class CatalogFailure extends Error {
  constructor(readonly catalogError: SkillCatalogError) {
    super(catalogError.message)
  }
}

/** Never fails. */
async function ask<Fields extends object>(path: string, call: ServerCall): Promise<SkillCatalogAnswer<Fields>> {
  try {
    const answer = await callServer(`/api/config/skills/${path}`, z.custom<SkillCatalogAnswer<Fields>>(isRecord), call)
    if (answer.ok) return answer
    const { message, code } = answer.error
    // The server can refuse within a successful response. The wording is replaced by one for the
    // user, as when clone-auth-failed becomes "This repository needs a sign-in.", while kind,
    // conflicts and other fields are kept.
    return { ok: false, error: { ...answer.error, message: explainFailure(new ServerCallError(message, 200, code, answer.error)) } }
  } catch (error) {
    return { ok: false, error: unknownError(error) }
  }
}

function unknownError(error: unknown): SkillCatalogError {
  return { kind: 'unknown', message: explainFailure(error) }
}
