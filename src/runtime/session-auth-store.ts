import { create } from 'zustand'
import { pause } from '../lib/pause'
import { hasHostKeeper } from './hosts/host-keeper'
import { isVSCodeWebView } from './platform'
import { observeRequests, runtimeFetch } from './request'
import { captureRuntime, type RuntimeGuard } from './runtime-guard'

export type SessionAuth = {
  /** "reauthenticating": the window is locked until somebody signs in. */
  state: 'ok' | 'expired' | 'reauthenticating'
  markExpired(): void
  markAuthenticated(): void
  requestAuthentication(): void
}

/** Whether this window may still use its server. Starts out trusting; the first 401 tells otherwise. */
export const SessionAuthState = create<SessionAuth>()((set) => ({
  state: 'ok',
  markExpired: () => set({ state: 'expired' }),
  markAuthenticated: () => set({ state: 'ok' }),
  requestAuthentication: () => set({ state: 'reauthenticating' }),
}))

let running: { runtime: RuntimeGuard; check: Promise<void> } | null = null
const longestCheck = 15_000
const timeToSave = 1_000

/**
 * Asks the server whether the session is valid. Never fails: no answer changes nothing. All who ask meanwhile wait for the one answer. An
 * editor's window is its host's to open and close.
 */
export function checkSessionAuth(): Promise<void> {
  if (isVSCodeWebView()) return Promise.resolve()
  if (running?.runtime.isCurrent()) return running.check
  const runtime = captureRuntime()
  const own = { runtime, check: check(runtime).finally(() => running === own && (running = null)) }
  running = own
  return own.check
}

async function check(runtime: RuntimeGuard): Promise<void> {
  const wasSignedIn = SessionAuthState.getState().state === 'ok'
  try {
    const { ok, status } = await runtimeFetch('/auth/session', { credentials: 'include', signal: AbortSignal.timeout(longestCheck) })
    if (!runtime.isCurrent()) return
    if (status === 401 && hasHostKeeper() && (await findNewerToken())) return await check(runtime)
    if (!runtime.isCurrent()) return
    const { state, markExpired, markAuthenticated } = SessionAuthState.getState()
    // Somebody has signed in since this was asked.
    if (status === 401 && state === 'ok' && !wasSignedIn) return await check(runtime)
    // Whoever is signing in already needs not be told.
    if (status === 401 && state === 'ok') markExpired()
    else if (ok && state !== 'ok') markAuthenticated()
  } catch {
    // Unreachable is not signed out.
  }
}

/** Another window that signs in ends this one's token a moment before it has saved its own. */
async function findNewerToken(): Promise<boolean> {
  const { takeNewerToken } = await import('./hosts/newer-token')
  return (await takeNewerToken()) || (await pause(timeToSave).then(takeNewerToken))
}

/** Checks the session whenever the server refuses a call for want of one. */
export function watchSessionAuth(): () => void {
  return observeRequests({
    answered(address, status, isRuntime) {
      if (isRuntime && status === 401 && !address.includes('/auth/')) void checkSessionAuth()
    },
  })
}
