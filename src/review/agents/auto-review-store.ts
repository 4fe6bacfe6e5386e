import { create } from 'zustand'
import { translateNow } from '../../i18n/translate-now'
import { isRecord } from '../../lib/is-record'
import { registerRuntimeReset } from '../../runtime/switch-reset'
import { readJson, removeText, writeText } from '../../runtime/browser-storage'

/** A session reviews the work of another one. */
export type AutoReviewRun = {
  /** Tells it from an earlier one of the same session. */
  id: string
  /** Counts its changes: nobody may change it who knows only an older state. */
  revision: number
  /** In milliseconds, by this device's clock. */
  startedAt: number
  /** Whose work is reviewed. */
  originalSessionID: string
  /** The session of the reviewer, which is made when there is something for it to read. */
  reviewSessionID: string
  directory: string
  runtimeKey: string
  /** For the reviewer. */
  choice: { providerID: string; modelID: string; agent?: string; variant?: string }
  /** The first session says beforehand what it did. */
  generateHandoff: boolean
  /** Answers go to and fro. Else the run is over once the reviewer has been asked. */
  autoReview: boolean
  status: 'running' | 'stopped' | 'completed' | 'error'
  phase: ReviewPhase
  /** The first session was at work when the review was begun. */
  awaitsWork?: true
  /** Answers of the first session that the reviewer got. */
  iteration: number
  maxIterations: number
  /** The last message that went to each of them; at first, the last one that the first session had. */
  lastPrompts: { original?: string; review?: string }
  /** Why it ended, where the status alone doesn't say. Stopped without one: by the user, who needn't be told. */
  reason?: ReviewEnd
  /** Of a failure, for the user. */
  error?: string
}

/** "waiting_to_start": until the first session has ended its turn. */
export type ReviewPhase = 'waiting_to_start' | 'waiting_for_handoff' | 'waiting_for_reviewer' | 'waiting_for_implementer'

/** "taken-over": somebody else has written to one of them. "interrupted": somebody has stopped its turn. "moved": to other files. */
export type ReviewEnd = 'limit' | 'taken-over' | 'interrupted' | 'gone' | 'moved' | 'server'

type Runs = Readonly<Record<string, AutoReviewRun>>

const storageKey = 'auto-review-store'

function readRuns(): Runs {
  const stored = readJson(storageKey)
  return isRecord(stored) ? (Object.fromEntries(Object.entries(stored).filter(([, run]) => isRecord(run))) as Runs) : {}
}

/** By the session whose work is reviewed. All windows share them, so each change begins with what is stored at that moment. */
export const useAutoReviewStore = create<{ runsByOriginalSessionID: Runs }>()(() => ({ runsByOriginalSessionID: readRuns() }))

globalThis.window?.addEventListener?.('storage', ({ key }) => {
  if (key === storageKey || key === null) useAutoReviewStore.setState({ runsByOriginalSessionID: readRuns() })
})

function write(runs: Runs): void {
  if (writeText(storageKey, JSON.stringify(runs))) return useAutoReviewStore.setState({ runsByOriginalSessionID: runs })
  // What can't be noted could take the same step for ever, and nobody could stop it. So all of them end here, and say why.
  removeText(storageKey)
  const end = { status: 'error', error: translateNow('chat.autoReview.end.noRoom') } as const
  const ended = Object.entries(runs).map(([id, run]) => [id, run.status === 'running' ? { ...run, ...end } : run])
  useAutoReviewStore.setState({ runsByOriginalSessionID: Object.fromEntries(ended) as Runs })
}

/** This very run as it is now, whatever window has changed it. Null: it has ended. */
export function readRunning({ id, originalSessionID }: AutoReviewRun): AutoReviewRun | null {
  const stored = readRuns()[originalSessionID]
  return stored?.id === id && stored.status === 'running' ? stored : null
}

/** Whether a review that goes on has this session as its reviewer. */
export function isReviewer(sessionId: string): boolean {
  return Object.values(readRuns()).some(({ reviewSessionID, status }) => reviewSessionID === sessionId && status === 'running')
}

/** A run takes the place of an earlier one of the session. */
export function upsertRun(run: AutoReviewRun): void {
  write({ ...readRuns(), [run.originalSessionID]: run })
}

/** Changes nothing when the run has ended meanwhile, or gone on. */
export function updateRun(run: AutoReviewRun, change: Partial<AutoReviewRun>): void {
  const stored = readRunning(run)
  if (stored?.revision !== run.revision) return
  write({ ...readRuns(), [run.originalSessionID]: { ...stored, ...change, revision: stored.revision + 1 } })
}

/** By the user, who means it however far another window has gone on. */
export function stopRun({ id, originalSessionID }: AutoReviewRun): void {
  const stored = readRuns()[originalSessionID]
  if (stored?.id === id)
    write({ ...readRuns(), [originalSessionID]: { ...stored, status: 'stopped', reason: undefined, revision: stored.revision + 1 } })
}

export const isStoppedByUser = ({ status, reason }: AutoReviewRun) => status === 'stopped' && reason === undefined

/** The same for this very run as it is now, whatever window has changed it. */
export function wasStopped({ id, originalSessionID }: AutoReviewRun): boolean {
  const stored = readRuns()[originalSessionID]
  return stored?.id === id && isStoppedByUser(stored)
}

/** The user has read how it ended. */
export function forgetRun({ originalSessionID }: AutoReviewRun): void {
  const { [originalSessionID]: _ended, ...others } = readRuns()
  write(others)
}

/** The runs that this window carries on, by id. Another one at their server may have them. */
export const ownRuns = new Set<string>()

registerRuntimeReset('put-aside', ({ previousRuntimeKey }) => {
  for (const run of Object.values(readRuns())) {
    if (run.runtimeKey === previousRuntimeKey && ownRuns.has(run.id)) updateRun(run, { status: 'stopped', reason: 'server' })
  }
})
