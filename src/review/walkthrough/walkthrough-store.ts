import { create } from 'zustand'
import type { WalkthroughResult, WalkthroughSource, WalkthroughStage } from '../../contract/walkthroughs'
import { getCurrentLocale } from '../../i18n/i18n-store'
import { ServerCallError } from '../../runtime/call-server'
import { registerRuntimeReset } from '../../runtime/switch-reset'
import { isSameContent, keepIfSame } from '../../sync/same-content'
import {
  cancelWalkthrough,
  generateWalkthrough,
  getWalkthroughProgress,
  loadWalkthrough,
  readTourFailure,
  type TourFailure,
} from './walkthrough-api'
import { readTourChoice, tourKeyOf } from './walkthrough-choices-store'

export type WalkthroughEntry = {
  status: 'idle' | 'loading' | 'generating' | 'cancelling' | 'ready' | 'error'
  stage: WalkthroughStage | null
  /** The last one stays while a new one is read or written, and after a failure. */
  result: WalkthroughResult | null
  error: TourFailure | null
  /** The connection broke while one was being written. */
  isInDoubt?: boolean
}

type WalkthroughState = {
  /** By `tourKeyOf`. */
  entries: Readonly<Record<string, WalkthroughEntry>>
}

const idleEntry: WalkthroughEntry = { status: 'idle', stage: null, result: null, error: null }
const askingInterval = 1_000

/** The tours of this window. The server has the lasting copies. */
const useWalkthroughStore = create<WalkthroughState>()(() => ({ entries: {} }))

const entryOf = (key: string) => useWalkthroughStore.getState().entries[key] ?? idleEntry

export function useWalkthrough(directory: string, source: WalkthroughSource): WalkthroughEntry {
  return useWalkthroughStore(({ entries }) => entries[tourKeyOf(directory, source)] ?? idleEntry)
}

// ---- what is under way

/** By key: the one request of each. */
const requests = new Map<string, AbortController>()

function begin(key: string, change: Partial<WalkthroughEntry>): AbortController {
  requests.get(key)?.abort()
  const request = new AbortController()
  requests.set(key, request)
  write(key, change)
  return request
}

function write(key: string, change: Partial<WalkthroughEntry>): void {
  useWalkthroughStore.setState(({ entries }) => {
    const held = entries[key] ?? idleEntry
    const result = change.result ? keepIfSame(held.result ?? undefined, change.result) : held.result
    return { entries: { ...entries, [key]: { ...held, ...change, result } } }
  })
}

/**
 * Reads what there is, and waits for a tour that is being written: that is never disturbed. `isUnasked`: only the change may be another
 * one by now, so a failure that is shown stays.
 */
export async function loadTour(directory: string, source: WalkthroughSource, { isUnasked = false } = {}): Promise<void> {
  const key = tourKeyOf(directory, source)
  const { status } = entryOf(key)
  if (!directory || status === 'generating' || status === 'cancelling') return
  const isQuiet = isUnasked && status !== 'loading'
  const { signal } = begin(key, isQuiet ? {} : { status: 'loading', stage: null, error: null })
  try {
    const result = await loadWalkthrough(directory, source, readTourChoice(directory, source).model, signal)
    if (signal.aborted) return
    const { isInDoubt, result: former } = entryOf(key)
    // A server that was started again has forgotten it.
    const isCutOff = isInDoubt && !result.generating && isSameContent(result.walkthrough, former?.walkthrough ?? null)
    write(key, { result, isInDoubt: false, ...(!isQuiet && { status: 'ready' }) })
    if (isCutOff) write(key, { status: 'error', error: { error: '', code: 'cut-off' } })
    if (result.generating) await generateTour(directory, source, { joins: true })
  } catch (error) {
    if (!signal.aborted && !isQuiet) write(key, { status: 'error', error: readTourFailure(error) })
  }
}

/** What failed for want of a connection is over. What else has failed can still be read. */
export async function loadTourAfterOutage(directory: string, source: WalkthroughSource): Promise<void> {
  const { error } = entryOf(tourKeyOf(directory, source))
  await loadTour(directory, source, { isUnasked: !error || error.code !== undefined })
}

export async function generateTour(
  directory: string,
  source: WalkthroughSource,
  options: { force?: boolean; joins?: boolean } = {},
): Promise<void> {
  const key = tourKeyOf(directory, source)
  const { signal } = begin(key, { status: 'generating', stage: 'collecting', error: null, isInDoubt: false })
  const timer = setInterval(async () => {
    const stage = await getWalkthroughProgress(directory, source, signal)
    if (stage && !signal.aborted && entryOf(key).stage !== stage) write(key, { stage })
  }, askingInterval)
  const { model, language = getCurrentLocale() } = readTourChoice(directory, source)
  try {
    const result = await generateWalkthrough(directory, { source, ...options, model, language }, signal)
    if (!signal.aborted) write(key, { status: 'ready', stage: null, result })
  } catch (error) {
    if (signal.aborted) return
    const hasAnswered = error instanceof ServerCallError
    write(key, { status: 'error', stage: null, error: readTourFailure(error), isInDoubt: !hasAnswered })
    // The server may go on although the connection to it broke.
    await loadTour(directory, source, { isUnasked: hasAnswered })
  } finally {
    clearInterval(timer)
  }
}

/** The server ends it first: a look before that would find it still being written, and wait for it. */
export async function cancelTour(directory: string, source: WalkthroughSource): Promise<void> {
  const key = tourKeyOf(directory, source)
  begin(key, { status: 'cancelling', stage: null })
  await cancelWalkthrough(directory, source).catch(() => {})
  if (entryOf(key).status !== 'cancelling') return
  write(key, { status: 'idle' })
  await loadTour(directory, source)
}

registerRuntimeReset('caches', () => {
  for (const request of requests.values()) request.abort()
  requests.clear()
  useWalkthroughStore.setState({ entries: {} })
})
