import { z } from 'zod'
import { create } from 'zustand'
import { getRuntimeKey, onRuntimeEndpointWillChange } from '../../runtime/endpoint'
import { registerPageHideFlush } from '../../runtime/storage'
import { registerRuntimeReset } from '../../runtime/switch-reset'
import { readJson, writeText } from '../../runtime/browser-storage'
import type { SessionLifecycleObservation } from './session-status-store'

// How long the agent has been at work on a prompt, and how long the last one took.

export type TurnActivityState = {
  /** When the turn that is running began, by session. */
  startedAt: ReadonlyMap<string, number>
  /** How many ms the last finished turn took. */
  settledMs: ReadonlyMap<string, number>
}

const initial: TurnActivityState = { startedAt: new Map(), settledMs: new Map() }

export const useTurnActivityStore = create<TurnActivityState>()(() => initial)

export function useTurnStart(sessionId: string): number | undefined {
  return useTurnActivityStore(({ startedAt }) => startedAt.get(sessionId))
}

export function useLastTurnDuration(sessionId: string): number | undefined {
  return useTurnActivityStore(({ settledMs }) => settledMs.get(sessionId))
}

// ---- changes

/** When those turns began whose end this window found out only later. */
const unheardEnds = new Map<string, number>()

class Draft {
  readonly #held = useTurnActivityStore.getState()
  readonly #now = Date.now()
  readonly startedAt = new Map(this.#held.startedAt)
  readonly #settledMs = new Map(this.#held.settledMs)
  /** Whatever was stored of them is of a turn that is over. */
  readonly #ended = new Set<string>()
  #startsChanged = false
  #durationsChanged = false

  start(sessionId: string): void {
    if (this.startedAt.has(sessionId)) return
    this.startedAt.set(sessionId, readStoredStart(sessionId, this.#now) ?? this.#now)
    this.#startsChanged = true
    if (this.#settledMs.delete(sessionId)) this.#durationsChanged = true
    unheardEnds.delete(sessionId)
  }

  settle(sessionId: string, isHeard: boolean): void {
    this.#ended.add(sessionId)
    const start = this.startedAt.get(sessionId)
    if (start === undefined) return
    if (!isHeard) unheardEnds.set(sessionId, start)
    this.startedAt.delete(sessionId)
    this.#settledMs.set(sessionId, Math.max(0, this.#now - start))
    this.#startsChanged = this.#durationsChanged = true
  }

  forget(sessionId: string): void {
    this.#ended.add(sessionId)
    if (this.startedAt.delete(sessionId)) this.#startsChanged = true
    if (this.#settledMs.delete(sessionId)) this.#durationsChanged = true
  }

  publish(): void {
    if (this.#startsChanged || this.#durationsChanged) {
      useTurnActivityStore.setState({
        ...(this.#startsChanged && { startedAt: this.startedAt }),
        ...(this.#durationsChanged && { settledMs: this.#settledMs }),
      })
    }
    if (this.#startsChanged || this.#ended.size > 0) storeStarts(this.#ended)
  }
}

/** `covers`: the sessions that were asked for. Those among them that are not active have come to rest. */
export function syncTurnActivity(active: ReadonlySet<string>, covers?: (sessionId: string) => boolean): void {
  const draft = new Draft()
  for (const sessionId of active) draft.start(sessionId)
  const known = covers ? new Set([...draft.startedAt.keys(), ...listStoredSessions()]) : []
  for (const sessionId of known) if (!active.has(sessionId) && covers?.(sessionId)) draft.settle(sessionId, false)
  draft.publish()
}

export function applyTurnActivityObservations(observations: readonly SessionLifecycleObservation[]): void {
  if (observations.length === 0) return
  const draft = new Draft()
  for (const observation of observations) {
    if (observation.type === 'remove') draft.forget(observation.sessionId)
    else if (observation.phase === 'active') draft.start(observation.sessionId)
    else draft.settle(observation.sessionId, true)
  }
  draft.publish()
}

/** A turn that ended unheard lasted until OpenCode noted its end. `endOf` answers that time, where it is known. */
export function correctUnheardTurns(endOf: (sessionId: string, startedAt: number) => number | undefined): void {
  const settledMs = new Map(useTurnActivityStore.getState().settledMs)
  for (const [sessionId, startedAt] of unheardEnds) {
    const end = endOf(sessionId, startedAt)
    const counted = settledMs.get(sessionId)
    if (end !== undefined && counted !== undefined) settledMs.set(sessionId, Math.min(counted, end - startedAt))
  }
  if (unheardEnds.size > 0) useTurnActivityStore.setState({ settledMs })
  unheardEnds.clear()
}

// ---- over a reload

const storageKey = 'mv.sync.turn-starts'
/** After a longer absence the turn that runs may well be another one. */
const longestAbsence = 5 * 60_000

const storedStarts = z.record(z.string(), z.object({ startedAt: z.number(), seenAt: z.number() })).catch({})

function keyOf(sessionId: string): string {
  return `${getRuntimeKey()} ${sessionId}`
}

function readStarts(now: number): z.output<typeof storedStarts> {
  const recent = Object.entries(storedStarts.parse(readJson(storageKey))).filter(([, { seenAt }]) => now - seenAt < longestAbsence)
  return Object.fromEntries(recent)
}

function readStoredStart(sessionId: string, now: number): number | undefined {
  return readStarts(now)[keyOf(sessionId)]?.startedAt
}

function listStoredSessions(): string[] {
  const prefix = keyOf('')
  return Object.keys(readStarts(Date.now())).flatMap((key) => (key.startsWith(prefix) ? key.slice(prefix.length) : []))
}

/** What is stored of other sessions stays: after a reload they report one project after the other. */
function storeStarts(ended: ReadonlySet<string> = new Set()): void {
  const now = Date.now()
  const stored = readStarts(now)
  const starts = { ...stored }
  for (const id of ended) delete starts[keyOf(id)]
  for (const [id, startedAt] of useTurnActivityStore.getState().startedAt) starts[keyOf(id)] = { startedAt, seenAt: now }
  if (Object.keys(starts).length + Object.keys(stored).length > 0) writeText(storageKey, JSON.stringify(starts))
}

function noteAbsence(): void {
  if (useTurnActivityStore.getState().startedAt.size > 0) storeStarts()
}

registerPageHideFlush(noteAbsence)
onRuntimeEndpointWillChange(noteAbsence)
registerRuntimeReset('caches', () => {
  unheardEnds.clear()
  useTurnActivityStore.setState(initial)
})
