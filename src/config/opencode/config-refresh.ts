import { translateNow } from '../../i18n/translate-now'
import { pause } from '../../lib/pause'
import { opencodeClient } from '../../runtime/opencode/client'
import { captureRuntime } from '../../runtime/runtime-guard'
import { registerRuntimeReset } from '../../runtime/switch-reset'
import { toast } from '../../ui/toast'

// OpenCode reads its configuration when it starts, so after some changes the server starts it anew. Here the window waits
// for it, with one notice that tells the user what is going on.

// ---- the notice

const noticeId = 'config-refresh'
let isShown = false

/** Shows the notice, or changes its text. */
export function showConfigRefreshNotice(text: string): void {
  isShown = true
  toast.loading(text, { id: noticeId })
}

export function dismissConfigRefreshNotice(): void {
  if (isShown) toast.dismiss(noticeId)
  isShown = false
}

export const isConfigRefreshNoticeShown = (): boolean => isShown

registerRuntimeReset('caches', dismissConfigRefreshNotice)

// ---- waiting

/** The first delay and the pauses after the first attempts: OpenCode mostly needs only a moment. */
const shortPause = 800
const fastAttempts = 15
const basePause = 1_500
const pauseStep = 500
const longestPause = 5_000
const longestWait = 60_000

/** Resolves when OpenCode is healthy and rejects when that takes too long. */
async function waitForOpenCodeReady(delayMs?: number): Promise<void> {
  const runtime = captureRuntime()
  const start = Date.now()
  if (delayMs && delayMs > 0) await pause(Math.min(delayMs, shortPause))
  let lastError: unknown
  for (let attempt = 1; Date.now() - start < longestWait; attempt += 1) {
    runtime.assertCurrent()
    showConfigRefreshNotice(translateNow('settings.morvalen.opencodeCli.refresh.waiting', { attempt }))
    try {
      if (await opencodeClient.checkHealth()) return
      lastError = new Error('OpenCode health check reported not ready')
    } catch (error) {
      lastError = error
    }
    const later = attempt - fastAttempts
    await pause(later <= 0 ? shortPause : Math.min(basePause + later * pauseStep, longestPause))
  }
  throw lastError ?? new Error('OpenCode did not become ready in time')
}

// ---- reading again

const timeToReadFailure = 1_500

type Refresh = {
  /** Replaces the first text. */
  message?: string
  delayMs?: number
  text: string
  failureText: string
  reload(): Promise<unknown>
}

/** Waits for OpenCode, then reads again what may have changed. Ends quietly when the window moves to another server. */
export async function refreshAfterRestart({ message, delayMs, text, failureText, reload }: Refresh): Promise<void> {
  const runtime = captureRuntime()
  showConfigRefreshNotice(message || text)
  try {
    await waitForOpenCodeReady(delayMs)
    runtime.assertCurrent()
    showConfigRefreshNotice(text)
    await reload()
  } catch (error) {
    if (!runtime.isCurrent()) return
    showConfigRefreshNotice(failureText)
    await pause(timeToReadFailure)
    throw error
  } finally {
    if (runtime.isCurrent()) dismissConfigRefreshNotice()
  }
}
