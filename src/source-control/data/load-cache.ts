import { useEffect, useMemo, useRef } from 'react'
import { create } from 'zustand'
import { captureRuntime } from '../../runtime/runtime-guard'
import { registerRuntimeReset } from '../../runtime/switch-reset'
import { explainFailure } from '../../sessions/describe-failure'
import { onReturnToWindow } from '../../ui/after-paint'

/** In milliseconds. So long an answer serves all views that ask the same. */
const freshTime = 60_000
const mostKept = 40
/** In milliseconds. Whoever goes down a list by keys passes many items and reads one. */
const browsingPace = 250

export type Loaded<Value> = {
  /** Undefined until it has been read once. It stays when reading it again fails. */
  value?: Value
  failure?: string
  isLoading: boolean
  /** 0: not yet. */
  loadedAt: number
  /** It was asked for past what the server remembered. */
  isFresh?: boolean
}

/** `isFresh`: nothing from the server's memory. */
type ReadOptions<Value> = { held: Value | undefined; isFresh: boolean }

const unread = { isLoading: true, loadedAt: 0 }

/**
 * What was read from a host, by the question that was asked, which has to be plain data. Each question goes out once, however many
 * views wait for its answer. `isBrowsed`: one view shows one after the other, and what it shows for a moment only isn't read.
 */
export function createLoadCache<Question, Value>(
  read: (question: Question, options: ReadOptions<Value>) => Promise<Value>,
  { isBrowsed = false } = {},
) {
  let shownAt = 0
  const useEntries = create<Readonly<Record<string, Loaded<Value>>>>()(() => ({}))
  const running = new Map<string, { done: Promise<void> }>()
  const watchers = new Map<string, number>()

  function show(key: string, change: Partial<Loaded<Value>>): void {
    useEntries.setState((entries) => {
      const { [key]: held = unread, ...others } = entries
      // The newest stands at the end.
      const next = { ...others, [key]: { ...held, ...change } }
      const spare = Object.keys(others).filter((other) => !watchers.has(other))
      for (const old of spare.slice(0, Math.max(0, Object.keys(next).length - mostKept))) delete next[old]
      return next
    }, true)
  }

  async function run(key: string, work: (held: Value | undefined) => Promise<Value>, isFresh = false): Promise<void> {
    const runtime = captureRuntime()
    const earlier = running.get(key)?.done
    const own = { done: Promise.resolve() }
    const isLast = () => runtime.isCurrent() && running.get(key) === own
    running.set(key, own)
    own.done = (async () => {
      await earlier
      if (!runtime.isCurrent()) return
      show(key, { isLoading: true })
      const change = await work(useEntries.getState()[key]?.value).then(
        (value): Partial<Loaded<Value>> => ({ value, failure: undefined, loadedAt: Date.now(), isFresh }),
        (error: unknown) => ({ failure: explainFailure(error) }),
      )
      if (runtime.isCurrent()) show(key, { ...change, isLoading: !isLast() })
      if (isLast()) running.delete(key)
    })()
    return own.done
  }

  /** Settles when it is there, or has failed. `isFresh`: something has changed, so an answer that is under way is too old. */
  async function load(question: Question, { isFresh = false } = {}): Promise<void> {
    const key = JSON.stringify(question)
    const held = useEntries.getState()[key]
    if (!isFresh && running.has(key)) return running.get(key)!.done
    if (!isFresh && held && !held.failure && Date.now() - held.loadedAt < freshTime) return
    await run(key, (value) => read(question, { held: value, isFresh }), isFresh)
  }

  /** Null: there is nothing to ask yet. It is read again when the user comes back to the window, or to a view that was hidden. */
  function useLoaded(question: Question | null, isVisible = true): Loaded<Value> & { reload(): Promise<void> } {
    const key = question === null ? null : JSON.stringify(question)
    useEffect(() => {
      if (key === null) return undefined
      watchers.set(key, (watchers.get(key) ?? 0) + 1)
      const look = () => void load(JSON.parse(key) as Question)
      const isHurried = isBrowsed && Date.now() - shownAt < browsingPace
      shownAt = Date.now()
      const begin = isHurried ? setTimeout(look, browsingPace) : undefined
      if (!isHurried) look()
      return () => {
        clearTimeout(begin)
        const left = watchers.get(key)! - 1
        if (left > 0) watchers.set(key, left)
        else watchers.delete(key)
      }
    }, [key])
    const wasVisible = useRef(isVisible)
    useEffect(() => {
      const hasReturned = isVisible && !wasVisible.current
      wasVisible.current = isVisible
      if (key === null || !isVisible) return undefined
      const look = () => void load(JSON.parse(key) as Question)
      if (hasReturned) look()
      return onReturnToWindow(look)
    }, [key, isVisible])
    const entry = useEntries((entries) => (key === null ? unread : (entries[key] ?? unread)))
    return useMemo(() => {
      const reload = async () => void (key !== null && (await load(JSON.parse(key) as Question, { isFresh: true })))
      return { ...entry, reload }
    }, [entry, key])
  }

  registerRuntimeReset('caches', () => {
    running.clear()
    useEntries.setState({}, true)
  })

  return {
    load,
    useLoaded,
    /** Changes what is known, after what is under way. */
    change: (question: Question, work: (held: Value | undefined) => Promise<Value>) => run(JSON.stringify(question), work),
    get: (question: Question) => useEntries.getState()[JSON.stringify(question)],
  }
}
