// Counts how often the live copy does its costly steps, for whoever looks for a slow window:
// localStorage.morvalen_sync_perf = '1', reload, then __morvalenSyncPerformance.getSnapshot() in the console.

const counterNames = [
  'pipelineRawEvents',
  'pipelineCoalescedEvents',
  'pipelineDeliveredEvents',
  'reducerEvents',
  'reducerChangedEvents',
  'directoryStorePublications',
  'globalSessionPublications',
  'orderingPublications',
  'sidebarStructureBuilds',
  'sidebarOrderBuilds',
  'sidebarOrderMetadataEntries',
  'streamingFullReconciliations',
  'streamingIncrementalReconciliations',
  'streamingSessionCandidatesVisited',
  'streamingHeartbeatAttempts',
  'streamingHeartbeatCommits',
  'permissionChangeCallbacks',
  'formChangeCallbacks',
  'sessionMessageChangeCallbacks',
  'sessionRenderableNotificationSkips',
  'sessionMessageRecordNotificationSkips',
  'materializationEnqueues',
  'materializationEmptyAssistantEnqueues',
  'materializationMissingMessageEnqueues',
  'materializationMissingPartEnqueues',
  'materializationLifecycleEnqueues',
  'materializationPreflightSkips',
  'materializationRequests',
  'persistenceSerializations',
  'persistenceStorageWrites',
  'persistenceUtf8Bytes',
] as const

/**
 * Taken from the list itself, so a new counter needs only its name there, and a misspelt one does
 * not compile.
 */
export type SyncCounterName = (typeof counterNames)[number]
type Counters = Record<SyncCounterName, number>

/**
 * Decided once, when the module loads. The cast holds only after the `reset()` below has filled in
 * every name: without it, the first addition to a missing entry would give NaN.
 */
const counters = isCounting() ? ({} as Counters) : null
reset()

if (typeof window !== 'undefined') {
  // The snapshot is a copy, so later counts do not change one already taken. It is null while
  // counting is off.
  Object.assign(window, { __morvalenSyncPerformance: { getSnapshot: () => counters && { ...counters }, reset } })
}

/** The switch counts from the next reload on. */
function isCounting(): boolean {
  try {
    // Reading `localStorage` can throw where the browser blocks storage. That counts as switched
    // off, so that the module still loads.
    return typeof window !== 'undefined' && window.localStorage.getItem('morvalen_sync_perf') === '1'
  } catch {
    return false
  }
}

function reset(): void {
  for (const name of counterNames) if (counters) counters[name] = 0
}

/**
 * Costs one check when counting is off, so callers need not ask first.
 */
export function bumpSyncCounter(name: SyncCounterName, amount = 1): void {
  if (counters) counters[name] += amount
}

/** A record was turned into this text to be stored. */
export function recordPersistedBytes(text: string): void {
  // Leaves before the text is encoded, which would be wasted work on long records while nothing is
  // counted.
  if (!counters) return
  counters.persistenceSerializations += 1
  // Counts bytes, not characters: "ä" has a length of 1 and adds 2.
  counters.persistenceUtf8Bytes += new TextEncoder().encode(text).length
}

export function countStorageWrite(): void {
  bumpSyncCounter('persistenceStorageWrites')
}
