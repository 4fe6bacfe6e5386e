import { useEffect } from 'react'
import { translateNow } from '../../i18n/translate-now'
import { isRecord } from '../../lib/is-record'
import { getRuntimeKey } from '../../runtime/endpoint'
import { isUnconfirmed, NotSentError, OpenCodeApiError } from '../../runtime/opencode/errors'
import { describeFailure } from '../../sessions/describe-failure'
import { hasGoalAhead } from '../../sessions/metadata/session-goal'
import { lockNote } from '../../sessions/page-notes'
import { keepQueueHeld } from '../../sessions/queue/message-queue'
import { queueTarget } from '../../sessions/queue/message-queue-store'
import { useSessionUiStore } from '../../sessions/session-ui-store'
import { openInChat } from '../../shell/show-chat'
import { followEvent, followStream } from '../../sync/events/event-followers'
import { toast } from '../../ui/toast'
import { type AutoReviewRun, forgetRun, isStoppedByUser, ownRuns, readRunning, updateRun, useAutoReviewStore } from './auto-review-store'
import { describeEnd } from './describe-review'
import { openReviewSide } from './open-review-side'
import { clearUp, hasBeenLeft, takeStep } from './review-steps'
import { createReviewWorld } from './review-world'

/** In milliseconds, where no event tells that something has happened. */
const longestPause = 5_000
/** In a row, and not for want of a connection. */
const mostFailures = 10

/** The runs that this page looks after, or waits to. */
const looked = new Set<string>()
/** The runs that were begun before this page. */
const found = new Set(Object.values(useAutoReviewStore.getState().runsByOriginalSessionID).map(({ id }) => id))
const wakers = new Set<() => void>()

/** Carries reviews on, for as long as the window lives. */
export function ReviewLoops() {
  useEffect(() => {
    const wake = () => wakers.forEach((waker) => waker())
    const look = () => {
      wake()
      for (const run of Object.values(useAutoReviewStore.getState().runsByOriginalSessionID)) {
        if (run.status === 'running' && run.runtimeKey === getRuntimeKey() && !looked.has(run.id)) void lookAfter(run)
      }
    }
    look()
    const stops = [
      useAutoReviewStore.subscribe((state, before) => {
        for (const run of Object.values(state.runsByOriginalSessionID)) {
          if (run.status !== 'running' && before.runsByOriginalSessionID[run.originalSessionID]?.status === 'running') tellEnd(run)
        }
        look()
      }),
      followStream(({ type }) => type === 'connected' && look()),
      followEvent('session.idle', wake),
      followEvent('session.error', wake),
      followEvent('session.deleted', ({ sessionID }) => {
        const run = useAutoReviewStore.getState().runsByOriginalSessionID[sessionID]
        if (run) forgetRun(run)
        wake()
      }),
    ]
    return () => stops.forEach((stop) => stop())
  }, [])
  return null
}

async function lookAfter(run: AutoReviewRun): Promise<void> {
  looked.add(run.id)
  // One window at a time. When it goes, the next one takes over.
  const unlock = await lockNote(`morvalen.review.${run.id}`)
  ownRuns.add(run.id)
  const target = queueTarget(run.runtimeKey, run.directory, run.originalSessionID)
  let releaseQueue: (() => void) | undefined
  const holdQueue = (isHeld: boolean) => {
    if (isHeld === (releaseQueue !== undefined)) return
    releaseQueue?.()
    releaseQueue = isHeld && target ? keepQueueHeld(target, run.id) : undefined
  }
  try {
    await carryOn(run, holdQueue)
  } finally {
    holdQueue(false)
    ownRuns.delete(run.id)
    unlock?.()
    looked.delete(run.id)
  }
}

async function carryOn(run: AutoReviewRun, holdQueue: (isHeld: boolean) => void): Promise<void> {
  const world = createReviewWorld(run)
  let isLeft = found.has(run.id)
  let failures = 0
  let last = run
  for (;;) {
    const now = readRunning(run)
    if (run.runtimeKey !== getRuntimeKey()) return
    if (!now) return clearUp(last, world).catch((error) => console.warn('[review-flow] an unused session may be left', error))
    last = now
    // Begun before it looks: it would wait in vain for what happens meanwhile.
    const news = awaitNews()
    try {
      // What the user writes until the goal has ended is a part of the work, and the goal itself rests while messages wait.
      const awaitsGoal = now.phase === 'waiting_to_start' && hasGoalAhead(await world.readSession(now.originalSessionID))
      holdQueue(!awaitsGoal)
      if (isLeft && now.phase !== 'waiting_to_start' && (await hasBeenLeft(now, world)))
        return updateRun(now, { status: 'stopped', reason: 'taken-over' })
      isLeft = false
      if ((await takeStep(now, world)) === 'again') continue
      failures = 0
    } catch (error) {
      if (error instanceof NotSentError) return
      const cause = error instanceof Error && error.cause instanceof OpenCodeApiError ? error.cause : error
      // An outage ends no review.
      if (!isUnconfirmed(cause)) failures += 1
      if (isRefusal(cause) || failures === mostFailures) {
        console.error('[review-flow] auto-review loop failed', error)
        return updateRun(now, { status: 'error', error: describeFailure(cause) })
      }
    }
    await news
  }
}

function awaitNews(): Promise<void> {
  return new Promise((resolve) => {
    const wake = () => {
      clearTimeout(timer)
      wakers.delete(wake)
      resolve()
    }
    const timer = setTimeout(wake, longestPause)
    wakers.add(wake)
  })
}

/** What another window does at the same moment may stand in the way, but not for long. A provider or agent that is gone does not come back. */
function isRefusal(error: unknown): boolean {
  const { status = 0, answer } = error instanceof OpenCodeApiError ? error : {}
  if (isRecord(answer) && (answer.code === 'provider-needs-key' || answer.code === 'agent-gone')) return true
  return status >= 400 && status < 500 && ![408, 409, 429].includes(status)
}

/** Above the composer of its session it stands until it is read. Who looks at something else learns it here. */
function tellEnd(run: AutoReviewRun): void {
  if (isStoppedByUser(run)) return
  const hasOnlyBegun = !run.autoReview && run.status === 'completed'
  if (hasOnlyBegun) forgetRun(run)
  const isShown = useSessionUiStore.getState().currentSessionId === run.originalSessionID
  if (document.visibilityState !== 'visible' || (isShown && !hasOnlyBegun)) return
  const { text, tone } = describeEnd(run, translateNow)
  // Before it was asked anything there is no reviewer.
  const side = run.lastPrompts.review ? 'review' : 'original'
  toast[tone](text, {
    duration: 10_000,
    action: { label: translateNow('common.open'), onClick: () => openInChat(() => openReviewSide(run, side)) },
  })
}
