import type { ConfigWriteAnswer } from '../../contract/config'
import { isDecided } from '../../runtime/opencode/errors'
import { captureRuntime } from '../../runtime/runtime-guard'
import { registerRuntimeReset } from '../../runtime/switch-reset'
import { followEvent } from '../../sync/events/event-followers'
import { isSameContent, keepIfSame } from '../../sync/same-content'
import { type ConfigChangeScope, noticeConcernsScope, publishConfigChange, subscribeConfigChange } from '../config-changes'
import { directoryOrDefault, resolveConfigDirectory } from '../default-directory'
import { requestConfig } from '../config-requests'
import { catalogueKey, DirectoryLoads } from '../directory-loads'
import { refreshAfterRestart, showConfigRefreshNotice } from '../opencode/config-refresh'
import { ChangedElsewhere } from './edited-texts'

// Commands, skills, agents, MCP servers and snippets all work alike: every folder has a list of its own, which the server
// keeps in files; a change goes to the server, and then the list is read anew. That is written here once.

/** By folder; see `catalogueKey`. */
export type CatalogueLists<Entry> = Readonly<Record<string, readonly Entry[]>>

/** The part of a store that holds such lists, under the store's own names. */
type ListFields<Entry, ByDirectory extends string, Current extends string> = { [Field in ByDirectory]: CatalogueLists<Entry> } & {
  [Field in Current]: readonly Entry[]
} & { isLoading: boolean }

/** Methods, and no more of them: so every store with these fields fits. */
type ListStore<State> = { getState(): State; setState(change: Partial<State>): void }

type Reading<Entry> = {
  entries: readonly Entry[]
  /** Something is missing that will be there soon. */
  isPartial?: boolean
}

type CatalogueOptions<Entry, ByDirectory extends string, Current extends string> = {
  store: ListStore<ListFields<Entry, ByDirectory, Current>>
  /** The field with the lists of all folders, and the one with the list of the configuration's present folder. */
  byDirectory: ByDirectory
  current: Current
  read(directory: string | null, signal: AbortSignal, held: readonly Entry[]): Promise<Reading<Entry>>
  /** Drops what is kept below the store, when the list is outdated. */
  forget?(directory: string | null): void
  /** For the console. */
  loadFailure: string
  attempts?: number
  pauseStep?: number
  /** An empty list is asked for again at once: there should be entries. */
  distrustsEmpty?: boolean
  /** Left out: no other store reads anything of these files. */
  changes?: { scope: ConfigChangeScope; source: string }
  /** Left out: the server never restarts OpenCode for these. */
  refreshTexts?: { text: string; failureText: string; log?: string }
}

type CatalogueWrite<Entry> = {
  method: 'POST' | 'PATCH' | 'DELETE'
  path: string
  query?: Record<string, string | undefined>
  body?: object
  /** What the user reads while OpenCode starts anew. */
  notice?: string
  /** Makes the change in every list that is read while OpenCode doesn't know of it. */
  apply?(entries: readonly Entry[]): readonly Entry[]
}

export type CatalogueWriteResult = { ok: boolean; requiresManualRestart?: true; message?: string }

/** `directories`: to read besides the present one. */
export type RestartedOptions = { message?: string; delayMs?: number; directories?: readonly (string | null)[] }

/** A folder that is left out is the present one; null is the user's own configuration. */
type Directory = string | null

export type Catalogue<Entry, ByDirectory extends string> = {
  select(state: Record<ByDirectory, CatalogueLists<Entry>>, directory?: Directory): readonly Entry[]
  find(name: string, directory?: Directory): Entry | undefined
  /** Answers whether the list is current. Never fails: what was known stays. */
  load(directory?: Directory, options?: { force?: boolean }): Promise<boolean>
  /** The list was read a moment ago. */
  isFresh(directory?: Directory): boolean
  /** The error of the last load; undefined: it went well. */
  whyFailed(directory?: Directory): unknown
  /** The next load asks the server. */
  invalidate(directory?: Directory): void
  /** OpenCode has other lists: reads those of the present folder and of the others named, as far as anybody has asked for them. */
  refresh(directories?: readonly Directory[]): Promise<void>
  /** For a change that made the server restart OpenCode. */
  refreshWhenRestarted(options?: RestartedOptions): Promise<void>
  /** Before a change that replaces much: reads the list anew, and fails when the entry is another now. */
  assertUnchanged(name: string, directory?: Directory, isMeant?: (entry: Entry) => boolean): Promise<void>
  /** Sends a change and brings the list to what it is then. Fails with a text for the user when the server refuses. */
  write(directory: Directory | undefined, request: CatalogueWrite<Entry>): Promise<CatalogueWriteResult>
}

type Named = { name: string }

export function createCatalogue<Entry extends Named, ByDirectory extends string, Current extends string>(
  options: CatalogueOptions<Entry, ByDirectory, Current>,
): Catalogue<Entry, ByDirectory> {
  type Fields = ListFields<Entry, ByDirectory, Current>
  const { store, byDirectory, current, changes, refreshTexts } = options
  /** Always the same one, so that views don't draw anew. */
  const none: readonly Entry[] = []
  /** Changes that are saved and that OpenCode hasn't taken up yet. */
  const waiting = new Map<Directory, ((entries: readonly Entry[]) => readonly Entry[])[]>()

  const loads = new DirectoryLoads<Reading<Entry>>({
    read: (directory, signal) => options.read(directory, signal, entriesOf(directory)),
    take(directory, { entries, isPartial = false }) {
      const changes = waiting.get(directory) ?? []
      setEntries(
        directory,
        changes.reduce((list, apply) => apply(list), entries),
      )
      return !isPartial && !(options.distrustsEmpty && entries.length === 0)
    },
    fail: (error) => isDecided(error) || console.error(options.loadFailure, error),
    showLoading: (isLoading) => change({ isLoading }),
    forget: options.forget,
    attempts: options.attempts,
    pauseStep: options.pauseStep,
  })

  /** Setting what is set already tells nobody. */
  function change(fields: { isLoading?: boolean; lists?: CatalogueLists<Entry>; shown?: readonly Entry[] }): void {
    const { isLoading, lists, shown } = fields
    const state = store.getState()
    const next = Object.entries({ isLoading, [byDirectory]: lists, [current]: shown }).filter(
      ([field, value]) => value !== undefined && value !== state[field as keyof Fields],
    )
    if (next.length > 0) store.setState(Object.fromEntries(next) as Partial<Fields>)
  }

  function entriesOf(directory: Directory, lists: CatalogueLists<Entry> = store.getState()[byDirectory]): readonly Entry[] {
    return lists[catalogueKey(directory)] ?? none
  }

  function isShown(directory: string | null): boolean {
    return catalogueKey(directory) === catalogueKey(resolveConfigDirectory())
  }

  function setEntries(directory: string | null, entries: readonly Entry[]): void {
    const lists = store.getState()[byDirectory]
    const key = catalogueKey(directory)
    const kept = keepSameEntries(lists[key], entries)
    change({
      lists: kept === lists[key] ? undefined : { ...lists, [key]: kept },
      shown: isShown(directory) ? kept : undefined,
    })
  }

  async function load(given?: string | null, { force = false } = {}): Promise<boolean> {
    const directory = directoryOrDefault(given)
    if (isShown(directory)) change({ shown: entriesOf(directory) })
    return loads.load(directory, { force })
  }

  function invalidate(given?: string | null): void {
    loads.invalidate(directoryOrDefault(given))
  }

  async function refresh(directories: readonly (string | null)[] = []): Promise<void> {
    waiting.clear()
    const present = resolveConfigDirectory()
    // The user's own list is part of that of every folder, and the settings show it while there is no project.
    const held = [null, ...directories].filter((directory) => catalogueKey(directory) in store.getState()[byDirectory])
    await Promise.all([...new Set([present, ...held])].map((directory) => load(directory, { force: true })))
  }

  function publish(): void {
    if (changes) publishConfigChange(changes.scope, { source: changes.source })
  }

  async function refreshWhenRestarted({ message, delayMs, directories }: RestartedOptions = {}): Promise<void> {
    const { text = '', failureText = '', log } = refreshTexts ?? {}
    const reload = async () => {
      await refresh(directories)
      publish()
    }
    try {
      await refreshAfterRestart({ message, delayMs, text, failureText, reload })
    } catch (error) {
      if (log) console.error(log, error)
      throw error
    }
  }

  function find(name: string, given?: string | null): Entry | undefined {
    return entriesOf(directoryOrDefault(given)).find((entry) => entry.name === name)
  }

  async function assertUnchanged(
    name: string,
    given?: string | null,
    isMeant: (entry: Entry) => boolean = (entry) => entry.name === name,
  ): Promise<void> {
    const directory = directoryOrDefault(given)
    const known = entriesOf(directory).find(isMeant)
    if (!known) return
    const runtime = captureRuntime()
    await load(directory, { force: true })
    // What follows would be written to the other server.
    runtime.assertCurrent()
    const present = entriesOf(directory).find(isMeant)
    if (present && !isSameContent(known, present)) throw new ChangedElsewhere(`"${name}"`)
  }

  async function write(given: string | null | undefined, request: CatalogueWrite<Entry>): Promise<CatalogueWriteResult> {
    const { path, notice, apply, ...options } = request
    const directory = directoryOrDefault(given)
    const runtime = captureRuntime()
    const answer = ((await requestConfig(path, { ...options, directory })) ?? {}) as ConfigWriteAnswer
    loads.invalidate(directory)
    if (answer.requiresManualRestart) {
      if (apply) {
        waiting.set(directory, [...(waiting.get(directory) ?? []), apply])
        setEntries(directory, apply(entriesOf(directory)))
      }
      return { ok: true, requiresManualRestart: true, message: answer.message }
    }
    if (answer.requiresReload && refreshTexts) {
      if (notice) showConfigRefreshNotice(notice)
      await refreshWhenRestarted({ message: answer.message, delayMs: answer.reloadDelayMs, directories: [directory] })
      return { ok: runtime.isCurrent() }
    }
    const ok = await load(directory)
    if (ok) publish()
    return { ok }
  }

  registerRuntimeReset('caches', () => {
    loads.reset()
    waiting.clear()
    change({ lists: {}, shown: none })
  })

  // OpenCode has started anew.
  followEvent('server.connected', () => {
    if (waiting.size > 0) void refresh([...waiting.keys()])
  })

  if (changes) {
    subscribeConfigChange((notice) => {
      if (notice.source !== changes.source && noticeConcernsScope(notice, changes.scope)) return load(undefined, { force: true })
    })
  }

  return {
    select: (state, directory) => entriesOf(directoryOrDefault(directory), state[byDirectory]),
    find,
    load,
    isFresh: (directory) => loads.isFresh(directoryOrDefault(directory)),
    whyFailed: (directory) => loads.whyFailed(directoryOrDefault(directory)),
    invalidate,
    refresh,
    refreshWhenRestarted,
    assertUnchanged,
    write,
  }
}

/** What did not change stays the same object, and the list, too, when nothing did. */
function keepSameEntries<Entry extends Named>(held: readonly Entry[] | undefined, next: readonly Entry[]): readonly Entry[] {
  if (!held) return next
  const known = new Map(held.map((entry) => [entry.name, entry]))
  const kept = next.map((entry) => keepIfSame(known.get(entry.name), entry))
  return kept.length === held.length && kept.every((entry, index) => entry === held[index]) ? held : kept
}

/** Puts an entry in the place of the one with its name, or at the end. */
export function withEntry<Entry extends Named>(entries: readonly Entry[], entry: Entry): Entry[] {
  const isKnown = entries.some(({ name }) => name === entry.name)
  return isKnown ? entries.map((one) => (one.name === entry.name ? entry : one)) : [...entries, entry]
}

export function withoutEntry<Entry extends Named>(entries: readonly Entry[], name: string): Entry[] {
  return entries.filter((entry) => entry.name !== name)
}
