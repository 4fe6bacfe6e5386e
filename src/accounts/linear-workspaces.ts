import { useEffect } from 'react'
import { create } from 'zustand'
import { linearSignInSchema, linearStatusSchema, type LinearStatus, type LinearWorkspace } from '../contract/linear'
import { translateNow } from '../i18n/translate-now'
import { callServer, type ServerCall } from '../runtime/call-server'
import { SharedRequests } from '../runtime/opencode/shared-requests'
import { captureRuntime } from '../runtime/runtime-guard'
import { registerRuntimeReset } from '../runtime/switch-reset'
import { explainFailure } from '../sessions/describe-failure'
import { keepIfSame } from '../sync/same-content'
import { onReturnToWindow } from '../ui/after-paint'
import { toast } from '../ui/toast'
import { type BrowserSignIn, followSignIn, windowOrigin } from './follow-sign-in'

type LinearState = {
  /** Null until it is known. */
  status: LinearStatus | null
  failure: string | null
  /** On Linear's own page. It goes on when the settings are closed. */
  signIn: BrowserSignIn | null
}

const initial: LinearState = { status: null, failure: null, signIn: null }

/** The workspaces at Linear that the server is signed in to. */
export const useLinearStore = create<LinearState>()(() => initial)

/** What an earlier call brings may be out of date. */
let lastCall = {}

/** A call that answers how the workspaces stand. Rejects with a sentence for the user. */
export async function callAboutLinear(path: string, call?: ServerCall): Promise<void> {
  const runtime = captureRuntime()
  const own = (lastCall = {})
  const status = await callServer(`/api/linear/auth${path}`, linearStatusSchema, call)
  if (!runtime.isCurrent() || lastCall !== own) return
  useLinearStore.setState(({ status: held }) => ({ status: keepIfSame(held, status), failure: null }))
}

/** Linear is asked whether it still takes each sign-in. */
export async function loadLinear(): Promise<void> {
  const runtime = captureRuntime()
  await callAboutLinear('/status').catch((error: Error) => {
    if (runtime.isCurrent()) useLinearStore.setState({ failure: explainFailure(error) })
  })
}

const none: readonly LinearWorkspace[] = []

const looks = new SharedRequests<void>()

/** For all who ask at the same time. */
export const loadLinearOnce = (): Promise<void> => looks.share('workspaces', loadLinear)

/** For views that only have to know them. They are read again when the user comes back: somebody may have signed in from another window. */
export function useLinearWorkspaces(): readonly LinearWorkspace[] {
  const workspaces = useLinearStore(({ status }) => status?.workspaces ?? none)
  useEffect(() => {
    const look = () => void loadLinearOnce()
    if (!useLinearStore.getState().status) look()
    return onReturnToWindow(look)
  }, [])
  return workspaces
}

// ---- signing in

export const cancelLinearSignIn = () => useLinearStore.setState({ signIn: null })

function show<SignIn extends BrowserSignIn>(signIn: SignIn): SignIn {
  useLinearStore.setState({ signIn })
  return signIn
}

export async function startLinearSignIn(): Promise<void> {
  const runtime = captureRuntime()
  const isStill = (signIn: BrowserSignIn) => runtime.isCurrent() && useLinearStore.getState().signIn === signIn
  const starting = show({ kind: 'starting' })
  try {
    const body = { origin: windowOrigin() }
    const { flowId, authorizationUrl } = await callServer('/api/linear/auth/start', linearSignInSchema, { method: 'POST', body })
    if (!isStill(starting)) return
    const waiting = show({ kind: 'waiting', address: authorizationUrl })
    await waitForEnd(flowId, () => isStill(waiting))
  } catch (error) {
    if (isStill(starting)) show({ kind: 'failed', message: explainFailure(error, translateNow('settings.integrations.code.failed')) })
  }
}

async function waitForEnd(flowId: string, isStill: () => boolean): Promise<void> {
  const end = await followSignIn('/api/linear/auth/complete', { body: { flowId }, isStill })
  if (end?.status === 'failed') show({ kind: 'failed', message: translateNow(`settings.integrations.page.${end.reason}`) })
  if (end?.status !== 'connected') return
  cancelLinearSignIn()
  toast.success(translateNow('settings.integrations.connected', { host: 'Linear' }))
  await loadLinear()
}

registerRuntimeReset('caches', () => {
  looks.clear()
  lastCall = {}
  useLinearStore.setState(initial)
})
