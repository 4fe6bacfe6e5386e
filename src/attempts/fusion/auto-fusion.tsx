import { useEffect, useState } from 'react'
import { create } from 'zustand'
import { translateNow } from '../../i18n/translate-now'
import { useMultiRunIndex, type MultiRunGroup } from '../../sessions/attempts/run-index'
import { readText, writeText } from '../../runtime/browser-storage'
import { useMessageQueueStore } from '../../sessions/queue/message-queue-store'
import { toast } from '../../ui/toast'
import { launcherId } from '../launch/launcher-id'
import { useRun } from '../overview/use-run'
import { NothingToFuseError, RunChangedError, startFusion } from './start-fusion'

const storageKey = 'morvalen.settledRuns'

/** The runs that got their result, or shall get none by themselves any more: also not when that is archived, or after a reload. */
const useSettledRuns = create<ReadonlySet<string>>()(() => new Set(readText(storageKey, 'sessionStorage')?.split(' ')))

const settle = (runKey: string) => useSettledRuns.setState((settled) => new Set(settled).add(runKey), true)

function settleForGood(runKey: string): void {
  settle(runKey)
  writeText(storageKey, [...useSettledRuns.getState()].join(' '), 'sessionStorage')
}

/** One result of all is still to come, without anybody doing anything. */
export function useIsFusionPending(run: MultiRunGroup | undefined): boolean {
  const isSettled = useSettledRuns((settled) => run !== undefined && settled.has(run.key))
  return run?.autoFusion?.launcherId === launcherId && run.fusions.length === 0 && !isSettled
}

/** Makes one result of the attempts that this window has begun, where that was wished for, as soon as the last one is done. */
export function AutoFusion() {
  const { groups } = useMultiRunIndex()
  return [...groups.values()]
    .filter(({ autoFusion }) => autoFusion?.launcherId === launcherId)
    .map((run) => <RunFollower key={run.key} run={run} />)
}

function RunFollower({ run }: { run: MultiRunGroup }) {
  const isPending = useIsFusionPending(run)
  const isFused = run.fusions.length > 0
  useEffect(() => {
    if (isFused) settleForGood(run.key)
  }, [isFused, run.key])
  return isPending ? <PendingFusion run={run} /> : null
}

/** A tab that was made as a copy of another one takes itself for that one: the first of them keeps the others from doing the same. */
function claim(name: string): Promise<boolean> {
  const locks = globalThis.navigator?.locks
  if (!locks) return Promise.resolve(true)
  return new Promise((resolve) => {
    void locks.request(name, { ifAvailable: true }, (lock) => {
      resolve(lock !== null)
      return lock ? new Promise(() => {}) : undefined
    })
  })
}

async function fuseOnce(run: MultiRunGroup): Promise<void> {
  if (!(await claim(`morvalen.autoFusion.${run.key}`))) return
  const { providerID, modelID, variant, agent } = run.autoFusion!
  await startFusion({ run, sources: run.lanes, judge: { providerID, modelID, variant }, agent })
}

const settledStatuses = ['finished', 'failed', 'noReply']

function PendingFusion({ run }: { run: MultiRunGroup }) {
  const { lanes, starting } = useRun(run.key)
  const isQueued = useMessageQueueStore(({ queues }) => lanes.some(({ sessionId }) => (queues[sessionId]?.messages.length ?? 0) > 0))
  const [mostLanes, setMostLanes] = useState(0)
  if (lanes.length > mostLanes) setMostLanes(lanes.length)
  // Whoever stops an attempt or puts it away has something else in mind.
  const isCalledOff = lanes.length < mostLanes || lanes.some(({ status }) => status === 'stopped')
  const isDue = starting.length === 0 && !isQueued && lanes.length > 1 && lanes.every(({ status }) => settledStatuses.includes(status))
  useEffect(() => {
    if (isCalledOff) settleForGood(run.key)
    else if (isDue) {
      settle(run.key)
      // A page that goes away before the result is on its way leaves it to the next one.
      fuseOnce(run)
        .finally(() => settleForGood(run.key))
        .catch((error: unknown) => {
          if (error instanceof RunChangedError) return
          console.warn('[MultiRun] Auto-fusion failed to start', error)
          toast.error(
            translateNow(error instanceof NothingToFuseError ? 'multirun.fusion.toast.noOutputs' : 'multirun.fusion.toast.failed'),
          )
        })
    }
  }, [isCalledOff, isDue, run])
  return null
}
