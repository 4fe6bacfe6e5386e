/*
 * Repairs a session whose events left a gap. A request is dropped if the same session was handled
 * moments ago; otherwise it is recorded in a shared map and run in a microtask, which checks
 * whether the gap still exists before it reads the newest messages and, if needed, the status. The
 * map entry is also the token of its run: once a newer request replaces it, the older run counts
 * as outdated and stops at its next check.
 */
import { bumpSyncCounter, type SyncCounterName } from '../../lib/sync-counters'
import { getRuntimeKey } from '../../runtime/endpoint'
import { opencodeClient } from '../../runtime/opencode/client'
import type { ChildStore, ChildStoreState } from '../directories/child-store'
import type { ChildStoreRegistry } from '../directories/child-store-registry'
import type { MaterializationRequest } from '../events/event-reducer'
import { isOpenTool } from './merge-parts'
import { getMessageLoader } from './message-loader'
import { findMessageIndex } from './message-order'
import { refreshSessionStatuses } from '../activity/session-statuses'
import { settleSessionFromOutcome } from '../activity/settle-session'

// Events can leave the copy of a session incomplete. Its newest messages are then read again.

/** Further gaps of a session within this time are taken to be the same one. */
const repairWindow = 3_000
const tailSize = 30

type Repair = { enqueuedAt: number; reason: MaterializationRequest['reason'] }

const repairs = new Map<string, Repair>()

export function enqueueMaterialization(directory: string, registry: ChildStoreRegistry, request: MaterializationRequest): void {
  const { sessionID, reason } = request
  if (!directory || directory === 'global' || !sessionID) return
  const runtimeKey = getRuntimeKey()
  const key = [runtimeKey, directory, sessionID].join('\n')
  const recent = repairs.get(key)
  // A settled tool gets through although another gap was reported just before: after an
  // orphan-delta at 0 s, a settled-running-tool at 1 s starts a new repair, while a second one at
  // 2 s is dropped.
  const isNews = reason === 'settled-running-tool' && recent?.reason !== reason
  if (recent && Date.now() - recent.enqueuedAt < repairWindow && !isNews) return

  const repair: Repair = { enqueuedAt: Date.now(), reason }
  repairs.set(key, repair)
  bumpSyncCounter('materializationEnqueues')
  bumpSyncCounter(counterOfReason[reason])
  // The rest of the batch may bring what is missing.
  queueMicrotask(() => void run())

  async function run(): Promise<void> {
    const store = registry.getChild(directory)
    // Compares the repair by identity, so a newer request for the same key ends this run, as does
    // a change of runtime or of the folder's store.
    const isCurrent = () => runtimeKey === getRuntimeKey() && registry.getChild(directory) === store && repairs.get(key) === repair
    if (!store || !isCurrent()) return forget()
    if (isMaterializationNeeded(store.getState(), request)) {
      bumpSyncCounter('materializationRequests')
      // A failed repair is tried again with the next gap.
      await materializeSession(directory, sessionID, store, isCurrent).catch(() => {})
    } else bumpSyncCounter('materializationPreflightSkips')
    // The entry outlives the work to absorb repeats for the rest of the window. A repair done
    // after 1,200 ms is forgotten 1,800 ms later, and one that took longer than 3,000 ms at the
    // next timer turn.
    setTimeout(forget, Math.max(0, repair.enqueuedAt + repairWindow - Date.now()))
  }

  function forget(): void {
    // A late timer must not remove the entry of a newer repair under the same key.
    if (repairs.get(key) === repair) repairs.delete(key)
  }
}

const counterOfReason: Record<MaterializationRequest['reason'], SyncCounterName> = {
  'empty-assistant-message': 'materializationEmptyAssistantEnqueues',
  'missing-owning-message': 'materializationMissingMessageEnqueues',
  'orphan-delta': 'materializationMissingPartEnqueues',
  'missing-delta-part': 'materializationMissingPartEnqueues',
  'settled-running-tool': 'materializationLifecycleEnqueues',
  'child-session-idle': 'materializationLifecycleEnqueues',
  'child-session-discovered': 'materializationLifecycleEnqueues',
}

/** Whether the gap is still there. */
function isMaterializationNeeded(state: ChildStoreState, request: MaterializationRequest): boolean {
  // A request that lacks the ids needed to look for the gap counts as needed in the first three
  // checks, since nothing can show that it has closed.
  const { reason, sessionID, messageID, partID } = request
  switch (reason) {
    case 'empty-assistant-message':
      return !messageID || !state.part[messageID]
    case 'missing-owning-message':
      return !messageID || findMessageIndex(state.message[sessionID] ?? [], messageID) < 0
    case 'orphan-delta':
    case 'missing-delta-part':
      return !messageID || !partID || !state.part[messageID]?.some(({ id }) => id === partID)
    case 'settled-running-tool':
      // If the newest message with an open tool is no longer the one named, events have settled it
      // or moved on, and no reading is needed.
      return findMessageWithOpenTool(state, sessionID) === messageID
    default:
      // For child sessions the state holds no sign of whether something is missing, so they are
      // read in every case.
      return true
  }
}

/** The newest message of the session that has a tool at work. */
export function findMessageWithOpenTool({ message, part }: ChildStoreState, sessionID: string): string | undefined {
  return message[sessionID]?.findLast(({ id }) => part[id]?.some(isOpenTool))?.id
}

/** Reads the session's newest messages, and its status when it counted as at work. Rejects when the messages can't be read. */
async function materializeSession(directory: string, sessionID: string, store: ChildStore, isWanted: () => boolean): Promise<void> {
  const runtimeKey = getRuntimeKey()
  const client = opencodeClient.getSdkClient()
  // Asked again after each await, so that an answer from a former runtime or client, or for a
  // replaced repair, does not settle the session.
  const isCurrent = () => isWanted() && runtimeKey === getRuntimeKey() && client === opencodeClient.getSdkClient()
  // Taken before the reading, so the decision to refresh the status rests on how the session stood
  // when the repair began.
  const status = store.getState().session_status[sessionID]
  const loader = getMessageLoader()
  if (!loader) return
  await loader.refreshTail({ directory, sessionID }, tailSize)
  if (!isCurrent()) return
  const snapshot = loader.getSnapshot({ directory, sessionID })
  // The loader can report a failure through its snapshot instead of rejecting. Throwing here skips
  // the status and the settling, which would otherwise work on messages that were not read.
  if (snapshot.status === 'error') throw snapshot.error ?? new Error('Session materialization failed')
  if (status && status.type !== 'idle') {
    await refreshSessionStatuses(directory, store, [sessionID], 'authoritative', () => !isCurrent())
  }
  // Comes last because it is to judge the session by the messages and status just read.
  if (isCurrent()) settleSessionFromOutcome(store, sessionID)
}
