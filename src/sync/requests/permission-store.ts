import { z } from 'zod'
import { create } from 'zustand'
import { persist } from 'zustand/middleware'
import type { PermissionMode, PermissionModes } from '../../contract/permissions'
import { spaceDirectory, spaceIdOfDirectory } from '../../contract/space-folders'
import { normalizeCandidatePath } from '../../lib/paths'
import { getRuntimeKey } from '../../runtime/endpoint'
import { opencodeClient } from '../../runtime/opencode/client'
import { isVSCodeWebView } from '../../runtime/platform'
import { captureRuntime, type RuntimeGuard } from '../../runtime/runtime-guard'
import { persistedStoreStorage } from '../../runtime/storage'
import { registerRuntimeReset } from '../../runtime/switch-reset'
import { neighbour } from '../neighbours'
import { getPermissionAutoAccept, putPermissionAutoAccept } from './permission-modes-api'
import { reconcileVSCodePendingPermissions } from './permission-host'
import { findSession, listAncestors } from '../session-family'

type Modes = Readonly<Record<string, PermissionMode>>

/** What an older version kept in this browser: whether a session's requests were accepted. Waits to move to the server. */
type LegacyFlags = { legacyCandidate: Record<string, boolean> | null; legacyRuntimeKey: string | null }

export type PermissionState = LegacyFlags & {
  /** By session. Sessions without an entry follow the session that they work for. */
  modes: Modes
  /** The same for each isolated space. */
  spaceModes: Readonly<Record<string, Modes>>
  loaded: boolean
  saving: boolean
  /** -1: none yet, or one whose server counts no revisions. */
  lastAppliedRevision: number

  /** Reads the modes. Rejects when that fails. */
  hydrate(): Promise<void>
  reset(): void
  /** Takes over a newer table; an older one and one of another server change nothing. */
  applySnapshot(snapshot: PermissionModes, runtimeKey?: string, spaceId?: string): void
  /** Answers whether the modes of the space could be read. */
  refreshSpaceModes(spaceId: string): Promise<boolean>
  /** The mode that the session works in. */
  getSessionMode(sessionId: string): PermissionMode
  /** Rejects when the server does not take the mode, which then stays as it was. */
  setSessionMode(sessionId: string, mode: PermissionMode): Promise<void>
}

const empty = { modes: {}, spaceModes: {}, loaded: false, saving: false, lastAppliedRevision: -1 }

// ---- which answers still count

/** Raised by a reset: whatever was asked before is worthless. */
let generation = 0
let sequence = 0
/** The request that was started last. */
let latestSequence = 0
const savesInFlight = new Set<number>()
/** By server and space. */
const spaceRevisions = new Map<string, number>()

type RequestToken = RuntimeGuard & { sequence: number; isLatest(): boolean }

function takeToken(): RequestToken {
  const ownGeneration = generation
  const ownSequence = ++sequence
  const runtime = captureRuntime()
  latestSequence = ownSequence
  return {
    ...runtime,
    sequence: ownSequence,
    isCurrent: () => ownGeneration === generation && runtime.isCurrent(),
    isLatest: () => ownSequence === latestSequence,
  }
}

// ---- the store

// What an older version left in the browser. Above the store, which reads it while it is made.
const flags = z.record(z.string().min(1), z.boolean())
const firstVersion = z.object({ autoAccept: flags.catch({}) }).catch({ autoAccept: {} })
const legacyFlags = z
  .object({ legacyCandidate: flags.nullable().catch(null), legacyRuntimeKey: z.string().nullable().catch(null) })
  .catch({ legacyCandidate: null, legacyRuntimeKey: null })

export const usePermissionStore = create<PermissionState>()(
  persist<PermissionState, [], [], LegacyFlags>(
    (set, get) => ({
      ...empty,
      legacyCandidate: null,
      legacyRuntimeKey: null,

      async hydrate() {
        const token = takeToken()
        if (get().legacyCandidate && !get().legacyRuntimeKey) set({ legacyRuntimeKey: token.runtimeKey })
        let snapshot = await getPermissionAutoAccept()
        const { legacyCandidate, legacyRuntimeKey } = get()
        const flags = legacyRuntimeKey === token.runtimeKey ? legacyCandidate : null
        if (flags && Object.keys(snapshot.modes).length === 0) {
          for (const [sessionId, isAccepted] of Object.entries(flags)) {
            if (!token.isCurrent()) return
            if (sessionId) snapshot = await putPermissionAutoAccept(sessionId, isAccepted ? 'auto' : 'ask')
          }
        }
        if (!token.isCurrent() || (snapshot.revision === undefined && !token.isLatest())) return
        get().applySnapshot(snapshot, token.runtimeKey)
        if (flags) set({ legacyCandidate: null, legacyRuntimeKey: null })
      },

      reset() {
        generation += 1
        latestSequence = 0
        savesInFlight.clear()
        spaceRevisions.clear()
        set(empty)
      },

      applySnapshot({ modes, revision }, runtimeKey = getRuntimeKey(), spaceId = '') {
        if (runtimeKey !== getRuntimeKey()) return
        if (spaceId) {
          const key = `${runtimeKey}\n${spaceId}`
          if (revision !== undefined && revision < (spaceRevisions.get(key) ?? -1)) return
          if (revision !== undefined) spaceRevisions.set(key, revision)
          set(({ spaceModes }) => ({ spaceModes: { ...spaceModes, [spaceId]: modes } }))
          return
        }
        const { lastAppliedRevision } = get()
        // A table that does not tell its age never replaces one that did.
        if (revision === undefined ? lastAppliedRevision >= 0 : revision < lastAppliedRevision) return
        set({ modes, loaded: true, ...(revision !== undefined && { lastAppliedRevision: revision }) })
      },

      async refreshSpaceModes(spaceId) {
        const runtimeKey = getRuntimeKey()
        try {
          get().applySnapshot(await getPermissionAutoAccept(spaceDirectory(spaceId)), runtimeKey, spaceId)
          return true
        } catch {
          return false
        }
      },

      getSessionMode(sessionId) {
        if (!sessionId) return 'ask'
        const { modes, spaceModes } = get()
        const spaceId = spaceIdOf(directoryOf(sessionId))
        const table = spaceId ? (spaceModes[spaceId] ?? {}) : modes
        const decisive = [sessionId, ...listAncestors(sessionId)].find((id) => Object.hasOwn(table, id))
        return decisive === undefined ? 'ask' : table[decisive]!
      },

      async setSessionMode(sessionId, mode) {
        if (!sessionId) return
        const token = takeToken()
        savesInFlight.add(token.sequence)
        set({ saving: true })
        const directory = directoryOf(sessionId) ?? opencodeClient.getDirectory()
        try {
          const snapshot = await putPermissionAutoAccept(sessionId, mode, directory)
          if (!token.isCurrent()) return
          const isNewest = snapshot.revision !== undefined || token.isLatest()
          if (isNewest) get().applySnapshot(snapshot, token.runtimeKey, spaceIdOf(directory))
          if (isVSCodeWebView() && mode !== 'ask') void reconcileVSCodePendingPermissions(directory).catch(() => {})
        } finally {
          if (token.isCurrent()) {
            savesInFlight.delete(token.sequence)
            set({ saving: savesInFlight.size > 0 })
          }
        }
      },
    }),
    {
      name: 'permission-store',
      version: 2,
      storage: persistedStoreStorage,
      partialize: ({ legacyCandidate, legacyRuntimeKey }) => ({ legacyCandidate, legacyRuntimeKey }),
      migrate: (stored, version) => (version < 2 ? readFirstVersion(stored) : readLegacyFlags(stored)),
      merge: (stored, initial) => ({ ...initial, ...readLegacyFlags(stored) }),
    },
  ),
)

registerRuntimeReset('caches', () => usePermissionStore.getState().reset())

function directoryOf(sessionId: string): string | null {
  return normalizeCandidatePath(findSession(sessionId)?.directory) ?? neighbour('getDirectoryForSession')?.(sessionId) ?? null
}

/** Empty outside of isolated spaces. */
function spaceIdOf(directory: string | null): string {
  return spaceIdOfDirectory(directory) ?? ''
}

// ---- what an older version left in the browser

function readFirstVersion(stored: unknown): LegacyFlags {
  const { autoAccept } = firstVersion.parse(stored)
  return { legacyCandidate: Object.keys(autoAccept).length > 0 ? autoAccept : null, legacyRuntimeKey: null }
}

function readLegacyFlags(stored: unknown): LegacyFlags {
  return legacyFlags.parse(stored)
}
