import type { SessionAuth, TooManyTries } from '../../contract/access'
import { pause } from '../../lib/pause'
import { getRuntimeKey, isTransientRuntimeKey } from '../../runtime/endpoint'
import { hasHostKeeper } from '../../runtime/hosts/host-keeper'
import { isVSCodeWebView } from '../../runtime/platform'
import { runtimeFetch } from '../../runtime/request'
import { captureRuntime } from '../../runtime/runtime-guard'
import { checkSessionAuth, SessionAuthState } from '../../runtime/session-auth-store'

export type Entrance =
  | { kind: 'open' }
  | { kind: 'closed' }
  /** Reached through a tunnel, which takes no password. */
  | { kind: 'tunnel' }
  /** The server has no password, and doesn't know this device any more. */
  | { kind: 'removed' }
  | { kind: 'limited'; retryAfter: number }
  | { kind: 'unknown' }

/** The last server that had no password. Its window is drawn at once. */
const openServerKey = 'mv.access.open'
const longestWait = 1000
const closed = new Set<Entrance['kind']>(['closed', 'tunnel', 'removed'])

/** Whether the window may work with its server. Never fails. */
export async function readEntrance(): Promise<Entrance> {
  const runtimeKey = getRuntimeKey()
  try {
    // A signal of its own: the answer must not be older than the question.
    const response = await runtimeFetch('/auth/session', { credentials: 'include', signal: new AbortController().signal })
    // Read without a schema: the first screen has none of those.
    const answer = ((await response.json().catch(() => null)) ?? {}) as Partial<SessionAuth & TooManyTries>
    if (response.status === 429) return { kind: 'limited', retryAfter: Number(answer.retryAfter) || 60 }
    rememberOpenServer(runtimeKey, response.ok && 'disabled' in answer && answer.disabled === true)
    if (response.ok) return { kind: 'open' }
    if (response.status !== 401) return { kind: 'unknown' }
    if ('tunnelLocked' in answer && answer.tunnelLocked) return { kind: 'tunnel' }
    return { kind: 'noPassword' in answer && answer.noPassword ? 'removed' : 'closed' }
  } catch {
    return { kind: 'unknown' }
  }
}

function rememberOpenServer(runtimeKey: string, isOpen: boolean): void {
  if (isOpen) localStorage.setItem(openServerKey, runtimeKey)
  else if (localStorage.getItem(openServerKey) === runtimeKey) localStorage.removeItem(openServerKey)
}

/** Before the first picture: who has to sign in first shall not see the window for a moment. Where nobody had to, nothing waits. */
export async function awaitEntrance(): Promise<void> {
  // An editor's window is its host's to open and close.
  if (isVSCodeWebView()) return
  if (isTransientRuntimeKey(getRuntimeKey()) || localStorage.getItem(openServerKey) === getRuntimeKey()) return
  const runtime = captureRuntime()
  const check = readEntrance().then(async ({ kind }) => {
    if (!closed.has(kind) || !runtime.isCurrent()) return
    // Another window of this device may have signed in.
    if (hasHostKeeper() && (await (await import('../../runtime/hosts/newer-token')).takeNewerToken())) return checkSessionAuth()
    if (runtime.isCurrent()) SessionAuthState.getState().markExpired()
  })
  await Promise.race([check, pause(longestWait)])
}
