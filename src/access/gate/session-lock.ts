import { useEffect } from 'react'
import { useConfigStore } from '../../config/config-store'
import { translateNow } from '../../i18n/translate-now'
import { isVSCodeWebView } from '../../runtime/platform'
import { checkSessionAuth, SessionAuthState } from '../../runtime/session-auth-store'
import { toast } from '../../ui/toast'

export type SessionLock =
  | 'open'
  /** The session has ended while somebody works: they are told, and sign in when it suits them. */
  | 'expired'
  /** The workspace stays as it is, below a screen to sign in. */
  | 'locked'
  /** Nobody has been signed in yet: there is no workspace. */
  | 'closed'

/** Whether the window may be used. Only a server that refuses the session closes it, never one that doesn't answer. */
export function useSessionLock(): SessionLock {
  // An editor's window is its host's to open and close.
  const state = SessionAuthState((auth) => (isVSCodeWebView() ? 'ok' : auth.state))
  const hasBeenOpen = useConfigStore((config) => config.isInitialized)
  useEffect(checkWhenShown, [])
  const hasExpired = state === 'expired' && hasBeenOpen
  useEffect(() => (hasExpired ? offerSignIn() : undefined), [hasExpired])
  if (state === 'ok') return 'open'
  if (!hasBeenOpen) return 'closed'
  return hasExpired ? 'expired' : 'locked'
}

/** Whether a screen to sign in hides everything else, for code outside the views. */
export function isWindowLocked(): boolean {
  const { state } = SessionAuthState.getState()
  return state === 'reauthenticating' || (state === 'expired' && !useConfigStore.getState().isInitialized)
}

/** Above dialogs, too. Whoever is writing finishes the sentence first. */
function offerSignIn(): () => void {
  const id = 'session-expired'
  toast.error(translateNow('sessionAuth.expired.banner'), {
    id,
    duration: Infinity,
    action: { label: translateNow('sessionAuth.expired.loginAction'), onClick: SessionAuthState.getState().requestAuthentication },
  })
  return () => toast.dismiss(id)
}

/** A user who comes back to a window whose session is over isn't writing yet: it is locked at once. */
function checkWhenShown(): (() => void) | undefined {
  if (isVSCodeWebView()) return undefined
  const check = async () => {
    if (document.visibilityState !== 'visible') return
    await checkSessionAuth()
    const { state, requestAuthentication } = SessionAuthState.getState()
    if (state === 'expired') requestAuthentication()
  }
  document.addEventListener('visibilitychange', check)
  return () => document.removeEventListener('visibilitychange', check)
}
