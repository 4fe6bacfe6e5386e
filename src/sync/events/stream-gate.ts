import { waitForInitialReconnect } from '../../runtime/bootstrap'
import { SessionAuthState } from '../../runtime/session-auth-store'

/** Resolves when a connection has a chance: the page has found its server and is signed in. Also when `signal` aborts. */
export async function awaitStreamConnectGate(signal: AbortSignal): Promise<void> {
  const aborted = whenAborted(signal)
  await Promise.race([waitForInitialReconnect(), aborted])
  await Promise.race([whenSignedIn(signal), aborted])
}

function whenAborted(signal: AbortSignal): Promise<void> {
  return new Promise((resolve) => {
    if (signal.aborted) resolve()
    else signal.addEventListener('abort', () => resolve(), { once: true })
  })
}

function whenSignedIn(signal: AbortSignal): Promise<void> {
  return new Promise((resolve) => {
    if (SessionAuthState.getState().state === 'ok') return resolve()
    const unsubscribe = SessionAuthState.subscribe(({ state }) => {
      if (state !== 'ok') return
      unsubscribe()
      resolve()
    })
    signal.addEventListener('abort', unsubscribe, { once: true })
  })
}
