/*
 * Holds the open files, the selected one and the expanded folders of each workspace, and stores
 * them per server. `byRoot` is the part of the active server; edits to a workspace go through
 * `change`, which puts the new roots into `byRoot` and into the snapshot of that server, and the
 * snapshots alone are stored. Stored data of any shape is checked and trimmed when it is read, and
 * `joinSnapshots` lays the changes of this window over what is stored by then. A server switch
 * fills `byRoot` from the snapshots, and a finished path move is applied to the roots of the
 * active server.
 */
import { z } from 'zod'
import { create } from 'zustand'
import { persist } from 'zustand/middleware'
import { isRecord } from '../../../lib/is-record'
import { isPathWithin, normalizePath, pathComparisonKey } from '../../../lib/paths'
import { getRuntimeKey } from '../../../runtime/endpoint'
import { registerRuntimeReset } from '../../../runtime/switch-reset'
import { changedEntries, createWindowStorage, type Join } from '../../../shell/window-storage'
import { onWorkspacePathMoved, remapMovedPath } from './workspace-path-moves'

// Which files and folders are open in each workspace, for every server. Beside the chat the tabs of the context panel lead, and this
// follows them.

type FilesViewRootState = {
  /** In the order in which they were opened. */
  openPaths: readonly string[]
  /**
   * May lie outside the workspace when `allowOutsideRoot` was given, but such a selection doesn't
   * survive `readRoots`.
   */
  selectedPath: string | null
  expandedPaths: readonly string[]
  /**
   * When the workspace last changed, in milliseconds. It decides which roots go first when there
   * are too many, and which are too old to be read.
   */
  touchedAt: number
}

type Roots = Record<string, FilesViewRootState>
type Snapshots = Record<string, { byRoot: Roots; updatedAt: number }>
type StoredState = { runtimeSnapshots: Snapshots }

type FilesViewTabsState = StoredState & {
  /** Of the active server, by the normalised path of the workspace. */
  byRoot: Roots
  /**
   * The key under which `change` files its snapshot. It has to switch together with `byRoot`, or
   * the tabs of one server would be stored for another.
   */
  activeRuntimeKey: string
  resetForRuntimeSwitch(runtimeKey: string): void
  removeOpenPath(root: string, path: string): void
  removeOpenPathsByPrefix(root: string, prefix: string): void
  /** For a path that turned out to be no file. The one on screen stays. */
  removeUnselectedOpenPath(root: string, path: string): void
  /** Opens the file, too. */
  setSelectedPath(root: string, path: string | null, options?: { allowOutsideRoot?: boolean }): void
  expandPaths(root: string, paths: readonly string[]): void
  expandPath(root: string, path: string): void
  toggleExpandedPath(root: string, path: string): void
  removeExpandedPathsByPrefix(root: string, prefix: string): void
  collapseAllExpandedPaths(root: string): void
  movePaths(root: string, from: string, to: string): void
}

/**
 * `age` is 90 days in milliseconds. The limits on paths apply in `readPaths`, so a list in use may
 * be longer until it is read again.
 */
const limits = { roots: 20, runtimes: 8, openPaths: 50, expandedPaths: 500, pathLength: 4096, age: 90 * 24 * 60 * 60 * 1000 }

const emptyRoot: FilesViewRootState = { openPaths: [], selectedPath: null, expandedPaths: [], touchedAt: 0 }

// ---- reading what was stored

const storedPaths = z.array(z.unknown()).catch([])

/**
 * Whatever is no array counts as empty. Duplicates keep their first place, and of too many paths
 * the last ones stay: of 52 with `most` 50, the first two go.
 */
function readPaths(value: unknown, root: string, most: number): string[] {
  const paths = storedPaths
    .parse(value)
    .map(normalizePath)
    .filter((path) => path.length <= limits.pathLength && isPathWithin(path, root))
  return [...new Set(paths)].slice(-most)
}

function readRoots(value: unknown): Roots {
  const roots: Roots = {}
  for (const [name, stored] of Object.entries(isRecord(value) ? value : {})) {
    const root = normalizePath(name)
    if (!root || !isRecord(stored)) continue
    const openPaths = readPaths(stored.openPaths, root, limits.openPaths)
    const selected = normalizePath(stored.selectedPath)
    // Without a usable time the entry counts as touched now, so it isn't dropped for its age.
    const touchedAt = Number.isFinite(stored.touchedAt) ? Number(stored.touchedAt) : Date.now()
    if (Date.now() - touchedAt > limits.age) continue
    // A selection outside the workspace, or none, gives way to the first open file, and to null
    // when no file is open.
    roots[root] = {
      openPaths,
      selectedPath: isPathWithin(selected, root) ? selected : (openPaths[0] ?? null),
      expandedPaths: readPaths(stored.expandedPaths, root, limits.expandedPaths),
      touchedAt,
    }
  }
  return limitRoots(roots)
}

function readSnapshots(value: unknown): Snapshots {
  // What is no record is left out. An unusable `updatedAt` becomes 0, which puts the server among
  // the first to go.
  const entries = Object.entries(isRecord(value) ? value : {}).flatMap(([key, snapshot]) => {
    if (!isRecord(snapshot)) return []
    return [[key, { byRoot: readRoots(snapshot.byRoot), updatedAt: Number(snapshot.updatedAt) || 0 }] as const]
  })
  return Object.fromEntries(entries)
}

/**
 * Answers the same table while it is within the limit, otherwise a new one, sorted from newest to
 * oldest before it is cut.
 */
function keepNewest<Value>(table: Record<string, Value>, most: number, timeOf: (value: Value) => number): Record<string, Value> {
  const entries = Object.entries(table)
  if (entries.length <= most) return table
  return Object.fromEntries(entries.toSorted(([, one], [, other]) => timeOf(other) - timeOf(one)).slice(0, most))
}

const limitRoots = (roots: Roots) => keepNewest(roots, limits.roots, ({ touchedAt }) => touchedAt)
const limitSnapshots = (snapshots: Snapshots) => keepNewest(snapshots, limits.runtimes, ({ updatedAt }) => updatedAt)

/** Two windows may work in two folders of one server. */
const joinSnapshots: Join = (stored, known, own) => {
  // Starts from what is stored now, not from the copy of this window, or the folders another
  // window has stored would be lost.
  const snapshots = readSnapshots(stored)
  const before = (known ?? {}) as Snapshots
  for (const [key, { byRoot, updatedAt }] of Object.entries(changedEntries(before, own as Snapshots)) as [string, Snapshots[string]][]) {
    // A root is taken as a whole: if two windows changed the same one, the later to store wins. If
    // one changed `/one` and the other `/two`, both stay.
    const changed = changedEntries(before[key]?.byRoot ?? {}, byRoot) as Roots
    snapshots[key] = { byRoot: limitRoots({ ...snapshots[key]?.byRoot, ...changed }), updatedAt }
  }
  return limitSnapshots(snapshots)
}

// ---- the store

const storage = createWindowStorage<StoredState>({ runtimeSnapshots: joinSnapshots })

/**
 * Spellings such as `c:/plans/Read.md` and `C:/PLANS/read.md` are one tab.
 */
const isSamePath = (one: string, other: string) => pathComparisonKey(one) === pathComparisonKey(other)

export const useFilesViewTabsStore = create<FilesViewTabsState>()(
  persist<FilesViewTabsState, [], [], StoredState>(
    (set, get) => {
      /** `apply` answers the fields that change, or nothing. */
      function change(named: string, apply: (state: FilesViewRootState, root: string) => Partial<FilesViewRootState> | null): void {
        // `/p/` and `/p` thus share one entry. An empty root changes nothing.
        const root = normalizePath(named)
        const { byRoot, runtimeSnapshots, activeRuntimeKey } = get()
        const fields = root ? apply(byRoot[root] ?? emptyRoot, root) : null
        // Without fields even `touchedAt` stays, so a call that changes nothing doesn't make the
        // workspace look recently used.
        if (!fields) return
        const changed = limitRoots({ ...byRoot, [root]: { ...(byRoot[root] ?? emptyRoot), ...fields, touchedAt: Date.now() } })
        const snapshot = { byRoot: changed, updatedAt: Date.now() }
        // Both are set in one step: a snapshot left behind would bring the old tabs back after a
        // reload or a server switch.
        set({ byRoot: changed, runtimeSnapshots: { ...runtimeSnapshots, [activeRuntimeKey]: snapshot } })
      }

      function removeOpen(root: string, isRemoved: (path: string) => boolean): void {
        change(root, ({ openPaths, selectedPath }) => {
          // Asked apart from `openPaths`, because a stored selection need not be among the open
          // files.
          const isSelectedRemoved = selectedPath !== null && isRemoved(selectedPath)
          const kept = openPaths.filter((path) => !isRemoved(path))
          if (kept.length === openPaths.length && !isSelectedRemoved) return null
          // The first tab left takes over. With `/p/a`, `/p/src/c`, `/elsewhere` and a selected
          // `/p/src/b`, removing `/p/src` selects `/p/a`.
          return { openPaths: kept, selectedPath: isSelectedRemoved ? (kept[0] ?? null) : selectedPath }
        })
      }

      function removeExpanded(root: string, isRemoved: (path: string) => boolean): void {
        change(root, ({ expandedPaths }) => {
          const kept = expandedPaths.filter((path) => !isRemoved(path))
          return kept.length === expandedPaths.length ? null : { expandedPaths: kept }
        })
      }

      const activeRuntimeKey = getRuntimeKey()
      return {
        byRoot: {},
        activeRuntimeKey,
        runtimeSnapshots: {},
        resetForRuntimeSwitch(runtimeKey) {
          // Goes through `readRoots` again, so age and limits apply here, too. A server without a
          // snapshot starts with no roots. The one being left needs no saving, as `change` has
          // filed its roots already.
          set(({ runtimeSnapshots }) => ({ activeRuntimeKey: runtimeKey, byRoot: readRoots(runtimeSnapshots[runtimeKey]?.byRoot) }))
        },

        removeOpenPath: (root, path) => removeOpen(root, (known) => isSamePath(known, path)),
        removeOpenPathsByPrefix: (root, prefix) => removeOpen(root, (known) => isPathWithin(known, prefix)),
        removeUnselectedOpenPath(root, path) {
          const state = get().byRoot[normalizePath(root)]
          // Without a selection the first open file is the one that is spared. If there is none
          // either, nothing is removed.
          const selected = state?.selectedPath ?? state?.openPaths[0]
          if (selected && !isSamePath(selected, path)) get().removeOpenPath(root, path)
        },
        setSelectedPath(root, named, { allowOutsideRoot = false } = {}) {
          const path = normalizePath(named) || null
          if (path && !allowOutsideRoot && !isPathWithin(path, root)) return
          change(root, ({ openPaths, selectedPath }) => {
            // Another spelling of an open file adds no second tab, but `selectedPath` takes the
            // new spelling, as it is compared exactly.
            const isOpen = path === null || openPaths.some((known) => isSamePath(known, path))
            if (isOpen && path === selectedPath) return null
            return { openPaths: isOpen ? openPaths : [...openPaths, path], selectedPath: path }
          })
        },

        expandPaths: (named, paths) =>
          change(named, ({ expandedPaths }, root) => {
            // `includes` drops what is expanded already, and the `Set` below catches duplicates
            // within `paths`.
            const added = paths.map(normalizePath).filter((path) => isPathWithin(path, root) && !expandedPaths.includes(path))
            return added.length === 0 ? null : { expandedPaths: [...new Set([...expandedPaths, ...added])] }
          }),
        expandPath: (root, path) => get().expandPaths(root, [path]),
        toggleExpandedPath(root, path) {
          const isExpanded = get().byRoot[normalizePath(root)]?.expandedPaths.includes(normalizePath(path))
          if (isExpanded) removeExpanded(root, (known) => known === normalizePath(path))
          else get().expandPath(root, path)
        },
        removeExpandedPathsByPrefix: (root, prefix) => removeExpanded(root, (path) => isPathWithin(path, prefix)),
        collapseAllExpandedPaths: (root) => removeExpanded(root, () => true),

        movePaths: (root, from, to) =>
          change(root, ({ openPaths, selectedPath, expandedPaths }) => {
            // A path outside the move stays as it is. The sets below merge a moved path with one
            // already listed: with `/p/a` and `/p/b` open, moving the first onto the second leaves
            // one tab.
            const move = (path: string) => remapMovedPath(path, from, to) ?? path
            const all = [...openPaths, ...expandedPaths, ...(selectedPath ? [selectedPath] : [])]
            // Each move is offered to all roots of the server; without this check all of them
            // would count as just touched.
            if (all.every((path) => move(path) === path)) return null
            return {
              openPaths: [...new Set(openPaths.map(move))],
              expandedPaths: [...new Set(expandedPaths.map(move))],
              selectedPath: selectedPath && move(selectedPath),
            }
          }),
      }
    },
    {
      name: 'files-view-tabs-store',
      version: 3,
      storage,
      // `byRoot` can be left out, since `merge` takes it from the snapshots.
      partialize: ({ runtimeSnapshots }) => ({ runtimeSnapshots }),
      // A record of another version isn't converted; the tabs then start empty.
      migrate: () => ({ runtimeSnapshots: {} }),
      merge: (stored, initial) => {
        const runtimeSnapshots = readSnapshots(isRecord(stored) ? stored.runtimeSnapshots : null)
        // The server that is active now decides which roots are shown, whichever was active when
        // the record was stored.
        return { ...initial, runtimeSnapshots, byRoot: runtimeSnapshots[initial.activeRuntimeKey]?.byRoot ?? {} }
      },
      // There is no state when reading the storage failed, and then nothing is marked.
      onRehydrateStorage: () => (state) => state && storage.markSaved({ runtimeSnapshots: state.runtimeSnapshots }),
    },
  ),
)

registerRuntimeReset('caches', ({ runtimeKey }) => useFilesViewTabsStore.getState().resetForRuntimeSwitch(runtimeKey))

onWorkspacePathMoved(({ runtimeKey, from, to }) => {
  const { activeRuntimeKey, byRoot, movePaths } = useFilesViewTabsStore.getState()
  // A move carries the key of the server on which it began. On another server the same path is
  // another file, so its tabs stay.
  if (runtimeKey === activeRuntimeKey) for (const root of Object.keys(byRoot)) movePaths(root, from, to)
})
