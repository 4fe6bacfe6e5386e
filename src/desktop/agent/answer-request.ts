import { z } from 'zod'
import { browserClaimAnswer, type BrowserOutcome } from '../../contract/browser-control'
import { pause } from '../../lib/pause'
import { callServer } from '../../runtime/call-server'
import { captureRuntime } from '../../runtime/runtime-guard'
import type { AppEvent } from '../../sync/events/app-event-stream'
import { planRequest, type RequestPlan } from './plan-request'

type BrowserRequest = Extract<AppEvent, { type: 'browser-control-request' }>

/** What this window works on. */
const running = new Map<string, { stop: AbortController; isClaimed: boolean }>()

/**
 * Every window hears of every request. The one that can do it best asks for it first, and the server gives it to one alone; the others
 * wait their turn, so that a window that can't help only says so when there is no better one.
 */
export async function answerBrowserRequest(
  request: BrowserRequest,
  plan: (request: BrowserRequest) => RequestPlan = planRequest,
): Promise<void> {
  const { requestId } = request
  if (running.has(requestId)) return
  const runtime = captureRuntime()
  const entry = { stop: new AbortController(), isClaimed: false }
  running.set(requestId, entry)
  try {
    await pause(plan(request).delay)
    if (entry.stop.signal.aborted || !runtime.isCurrent() || !(await claim(requestId))) return
    entry.isClaimed = true
    // While it waited, the user may have opened, closed or turned to a tab.
    const outcome = await plan(request)
      .run(entry.stop.signal)
      .then(
        (data): BrowserOutcome => ({ ok: true, data }),
        (error: unknown): BrowserOutcome => ({ ok: false, error: error instanceof Error ? error.message : String(error) }),
      )
    if (!entry.stop.signal.aborted && runtime.isCurrent()) await sendResult(requestId, outcome)
  } finally {
    running.delete(requestId)
  }
}

/** Nobody waits for the answer any more: what hasn't happened yet must not happen. */
export function stopBrowserRequest(requestId: string): void {
  running.get(requestId)?.stop.abort()
}

/** The window is closing. Without this the agent would wait for it. */
export function leaveBrowserRequests(): void {
  for (const [requestId, { stop, isClaimed }] of running) {
    stop.abort()
    if (isClaimed) void sendResult(requestId, { ok: false, error: 'The window that worked on this was closed. Try again.' })
  }
}

async function claim(requestId: string): Promise<boolean> {
  const call = { method: 'POST', body: { requestId } }
  return callServer('/api/browser-control/claim', browserClaimAnswer, call).then(
    ({ granted }) => granted,
    () => false,
  )
}

async function sendResult(requestId: string, outcome: BrowserOutcome): Promise<void> {
  const call = { method: 'POST', body: { requestId, ...outcome }, keepalive: !outcome.ok }
  await callServer('/api/browser-control/result', z.unknown(), call).catch((error: unknown) => {
    console.warn(`[browser-control] could not deliver the result for ${requestId}:`, error)
  })
}
