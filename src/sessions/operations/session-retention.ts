/*
 * Sessions past the age limit are picked out and then archived or deleted one at a time. The hook
 * recomputes its preview whenever a store it reads changes, and starts a pass by itself when one
 * is due; a caller can also start one by force. Either way the pass takes the shared running flag,
 * loads the session list and the unfinished work, selects candidates and hands them to a loop that
 * judges each session afresh. A pass belongs to the server it began on, and a switch ends it. The
 * time written at its end is what the cooldown counts from.
 */
import { useEffect, useMemo } from 'react'
import { create } from 'zustand'
import { systemInfo } from '../../contract/access'
import { callServer } from '../../runtime/call-server'
import { getRuntimeKey, onRuntimeEndpointWillChange } from '../../runtime/endpoint'
import type { SessionRecord } from '../../runtime/opencode/records'
import { type UIState, useUIStore } from '../../shell/ui-store'
import { useSessionStatusStore } from '../../sync/activity/session-status-store'
import { useGlobalSessions } from '../lists/global-sessions'
import { loadSessions } from '../lists/load-sessions'
import { usePinnedSessionsStore } from '../lists/pinned-sessions-store'
import { keepRecentCount, type RetentionAction, type RetentionFacts, isRetained, selectRetentionCandidates } from './retention-rules'
import { archiveSession, deleteSession } from './session-lifecycle'
import { resolveSessionDirectory } from '../../sync/session-records'
import { useSessionUiStore } from '../session-ui-store'
import { findUnfinished, readDraftsWithFiles, readUnfinished, useDraftsWithFiles } from './unfinished-sessions'

// Old sessions are archived or deleted after as many days as the user chose.

/** Between two passes that nobody asked for. */
const cooldown = 24 * 60 * 60 * 1000
/** So far the clock counts beyond the last such pass: one that was set ahead would make all sessions old. After a holiday the next pass catches up. */
const longestStep = 2 * cooldown

type SkippedReason = 'running' | 'disabled' | 'loading' | 'cooldown' | 'runtime-changed' | 'no-candidates'

/**
 * A candidate can be missing from both lists: one that has vanished, has become worth keeping, or
 * is a parent whose children are still there is passed over without an attempt.
 */
export type RetentionResult = {
  completedIds: string[]
  failedIds: string[]
  action: RetentionAction
  skippedReason?: SkippedReason
}

/**
 * The flag lives outside the components, so that views using the hook share it. No `await` stands
 * between the check and the set in `runSessionRetention`, so two calls can't both get through.
 */
const useSessionRetentionRunState = create<{ isRunning: boolean }>()(() => ({ isRunning: false }))

/** `changed`: what the user thinks of changing. */
function readSettings(changed: RetentionSettings = {}) {
  // A key that is present in `changed` wins even when its value is undefined; leave a key out to
  // keep the stored setting.
  const state = { ...useUIStore.getState(), ...changed }
  const { autoDeleteEnabled, autoDeleteAfterDays, autoDeleteLastRunAt, sessionRetentionAction, sessionRetentionOnlyArchived } = state
  return {
    isEnabled: autoDeleteEnabled,
    cutoffDays: autoDeleteAfterDays,
    lastRunAt: autoDeleteLastRunAt,
    onlyArchived: sessionRetentionOnlyArchived,
    action: chooseAction(sessionRetentionAction, sessionRetentionOnlyArchived),
  }
}

export type RetentionSettings = Partial<Pick<UIState, 'autoDeleteAfterDays' | 'sessionRetentionAction' | 'sessionRetentionOnlyArchived'>>

function chooseAction(action: RetentionAction, onlyArchived: boolean): RetentionAction {
  // The stored action is overruled here: 'archive' together with `onlyArchived` becomes 'delete'.
  return onlyArchived ? 'delete' : action
}

function isCoolingDown(lastRunAt: number | null | undefined): boolean {
  // The distance counts in both directions. A last run two hours ahead of the clock still blocks,
  // but one three days ahead (72 h against 24 h) does not, so a clock that was once wrong can't
  // hold up passes for long. Without a last run nothing is cooling down.
  return lastRunAt != null && Math.abs(Date.now() - lastRunAt) < cooldown
}

/** For a pass that nobody watches. Sessions bear the times of the server, and this device may have others. */
async function readSafeTime(lastRunAt: number | null | undefined): Promise<number> {
  const { now } = await callServer('/api/system/info', systemInfo)
  // The earliest of the three wins, since a smaller `now` makes sessions look younger. With a last
  // run on day 10 and both clocks at day 40, the pass reckons with day 12. Without a last run,
  // Infinity takes the third bound out.
  return Math.min(now, Date.now(), lastRunAt == null ? Infinity : lastRunAt + longestStep)
}

/** What can change while a pass runs. */
function readFacts(now: number, changed?: RetentionSettings): RetentionFacts {
  // Settings are read again at each call, so a longer cutoff chosen during a pass already spares
  // the sessions still to come. The action, in contrast, is fixed when the pass begins.
  const { cutoffDays, onlyArchived } = readSettings(changed)
  return {
    currentSessionId: useSessionUiStore.getState().currentSessionId,
    activeSessionIds: useSessionStatusStore.getState().activeSessionIds,
    isKept: findUnfinished(),
    cutoffDays,
    onlyArchived,
    now,
  }
}

/** How many sessions a pass would touch now with other settings. */
export function countExpiredSessions(changed: RetentionSettings): number {
  const { action } = readSettings(changed)
  // Counts what the store holds at the moment; nothing is loaded for it.
  const sessions = [...useGlobalSessions.getState().entityById.values()]
  return selectRetentionCandidates({ ...readFacts(Date.now(), changed), action, sessions }).length
}

/** `force`: the user asked for it. Rejects when the sessions can't be listed. */
export async function runSessionRetention({ force = false }: { force?: boolean } = {}): Promise<RetentionResult> {
  const { isEnabled, cutoffDays, lastRunAt, action } = readSettings()
  const result: RetentionResult = { completedIds: [], failedIds: [], action }
  const skip = (skippedReason: SkippedReason): RetentionResult => ({ ...result, skippedReason })
  if (useSessionRetentionRunState.getState().isRunning) return skip('running')
  // `force` replaces only the switch, not the limit: 0, NaN or Infinity days end here even when
  // the user asked.
  if (!(Number.isFinite(cutoffDays) && cutoffDays >= 1) || !(force || isEnabled)) return skip('disabled')
  if (!force && useSessionUiStore.getState().isLoading) return skip('loading')
  if (!force && isCoolingDown(lastRunAt)) return skip('cooldown')

  const runtimeKey = getRuntimeKey()
  // Comparing keys alone would miss a switch from A to B and back to A; the flag stays set after
  // the first change.
  let isSwitched = false
  const stopListening = onRuntimeEndpointWillChange(() => {
    isSwitched = true
  })
  const isAlive = () => !isSwitched && runtimeKey === getRuntimeKey()
  useSessionRetentionRunState.setState({ isRunning: true })
  try {
    const now = force ? Date.now() : await readSafeTime(lastRunAt)
    // Both must be there before anything is judged: with half a list or unknown drafts, a session
    // could be removed that should be kept.
    const [isAllKnown] = await Promise.all([readUnfinished(), loadSessions()])
    // Comes before the status check, because after a switch the store may no longer speak for the
    // server this pass began on.
    if (!isAlive()) return skip('runtime-changed')
    const { status, entityById } = useGlobalSessions.getState()
    if (status !== 'ready' || !isAllKnown) throw new Error('Session retention requires a complete session list')
    const candidates = selectRetentionCandidates({ ...readFacts(now), action, sessions: [...entityById.values()] })
    if (candidates.length === 0) return skip('no-candidates')
    // `clean` pushes into the arrays of `result`, which is why it has nothing to return.
    await clean(candidates, { result, runtimeKey, isAlive, now })
    return result
  } finally {
    // Written after a failure too, and before the running flag falls. Otherwise the effect in the
    // hook would see a pass that is due and not running, and would start the failing one again at
    // once.
    if (isAlive()) useUIStore.getState().setAutoDeleteLastRunAt(Date.now())
    stopListening()
    useSessionRetentionRunState.setState({ isRunning: false })
  }
}

type Pass = { result: RetentionResult; runtimeKey: string; now: number; isAlive(): boolean }

/** One after the other; each is looked at again, since the user goes on working meanwhile. */
async function clean(candidates: readonly string[], { result, runtimeKey, isAlive, now }: Pass): Promise<void> {
  const { completedIds, failedIds, action } = result
  for (const [index, id] of candidates.entries()) {
    await readDraftsWithFiles()
    if (!isAlive()) {
      // What wasn't reached counts as failed: with candidates a, b, c and a switch noticed at b,
      // both b and c are added.
      failedIds.push(...candidates.slice(index))
      return
    }
    const session = useGlobalSessions.getState().entityById.get(id)
    if (!session || isRetained(session, readFacts(now))) continue
    if (action === 'delete') {
      // A parent is not deleted while it has children. If child c has failed, parent p is listed
      // as failed as well; if c was merely kept, p appears in neither list.
      const children = listChildren(id)
      // Whoever goes last takes its parent along in the next pass.
      if (children.some((child) => failedIds.includes(child.id))) failedIds.push(id)
      if (children.length > 0) continue
    }
    const remove = () => (action === 'archive' ? archiveSession(id, runtimeKey) : deleteSession(id, { expectedRuntimeKey: runtimeKey }))
    // Without a known directory no call is made and the session counts as failed.
    const isDone = resolveSessionDirectory(session) !== null && (await remove())
    if (isDone) completedIds.push(id)
    else failedIds.push(id)
  }
}

function listChildren(parentId: string): SessionRecord[] {
  // Active children come from the index by parent, archived ones are found by scanning. An id in
  // the index without a record is dropped.
  const { structure, archivedSessions, entityById } = useGlobalSessions.getState()
  const active = structure.activeChildrenByParentId.get(parentId) ?? []
  return [...active.flatMap((id) => entityById.get(id) ?? []), ...archivedSessions.filter(({ parentID }) => parentID === parentId)]
}

// ---- for views

const noSessions: readonly SessionRecord[] = []

/** `autoRun`: runs passes by itself while the user wants them. */
export function useSessionRetention({ autoRun = true }: { autoRun?: boolean } = {}) {
  const isWanted = useUIStore((state) => state.autoDeleteEnabled)
  const cutoffDays = useUIStore((state) => state.autoDeleteAfterDays)
  const lastRunAt = useUIStore((state) => state.autoDeleteLastRunAt)
  const onlyArchived = useUIStore((state) => state.sessionRetentionOnlyArchived)
  const action = chooseAction(
    useUIStore((state) => state.sessionRetentionAction),
    onlyArchived,
  )
  // With `autoRun` off the lists are read even if the user has switched retention off, so a view
  // can still show what a pass would touch.
  const isActive = !autoRun || isWanted
  // The shared empty array keeps its identity; a new one at each call would look like a change.
  const activeSessions = useGlobalSessions((state) => (isActive ? state.activeSessions : noSessions))
  const archivedSessions = useGlobalSessions((state) => (isActive ? state.archivedSessions : noSessions))
  const status = useGlobalSessions((state) => state.status)
  const currentSessionId = useSessionUiStore((state) => state.currentSessionId)
  const isLoading = useSessionUiStore((state) => state.isLoading)
  const activeSessionIds = useSessionStatusStore((state) => state.activeSessionIds)
  const pins = usePinnedSessionsStore((state) => state.ids)
  const draftsWithFiles = useDraftsWithFiles((state) => state.keys)
  const isRunning = useSessionRetentionRunState((state) => state.isRunning)

  useEffect(() => {
    if (isActive && status === 'idle') void loadSessions()
  }, [isActive, status])
  useEffect(() => {
    if (isActive) void readDraftsWithFiles()
  }, [isActive])

  const candidates = useMemo(
    () =>
      selectRetentionCandidates({
        sessions: [...activeSessions, ...archivedSessions],
        isKept: findUnfinished(pins, draftsWithFiles),
        currentSessionId,
        activeSessionIds,
        cutoffDays,
        onlyArchived,
        action,
      }),
    [activeSessions, archivedSessions, pins, draftsWithFiles, currentSessionId, activeSessionIds, cutoffDays, onlyArchived, action],
  )

  useEffect(() => {
    const isDue = autoRun && isWanted && cutoffDays > 0 && !isLoading && status === 'ready' && !isRunning
    // A failure goes unreported, as nobody asked for this pass; the cooldown it leaves behind
    // prevents an immediate repeat.
    if (isDue && !isCoolingDown(lastRunAt)) runSessionRetention().catch(() => {})
  }, [autoRun, isWanted, cutoffDays, isLoading, status, isRunning, lastRunAt])

  return { candidates, isRunning, status, runCleanup: runSessionRetention, keepRecentCount, action }
}
