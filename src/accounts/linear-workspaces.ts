import { useEffect } from 'react'
import { create } from 'zustand'
import { linearSignInSchema, linearStatusSchema, type LinearStatus, type LinearWorkspace } from '../contract/linear'
import { deviceResultSchema } from '../contract/source-control'
import { translateNow } from '../i18n/translate-now'
import { pause } from '../lib/pause'
import { callServer } from '../runtime/call-server'
import { getApiBaseUrl } from '../runtime/endpoint'
import { captureRuntime } from '../runtime/runtime-guard'
import { originOf, pageOrigin } from '../runtime/server-address'
import { registerRuntimeReset } from '../runtime/switch-reset'
import { keepIfSame } from '../sync/same-content'
import { toast } from '../ui/toast'

/** On Linear's own page. It goes on when the settings are closed. */
export type LinearSignIn = { kind: 'starting' } | { kind: 'waiting'; address: string } | { kind: 'failed'; message: string }

type LinearState = {
  /** Null until it is known. */
  status: LinearStatus | null
  failure: string | null
  signIn: LinearSignIn | null
}

const initial: LinearState = { status: null, failure: null, signIn: null }

/** The workspaces at Linear that the server is signed in to. */
export const useLinearStore = create<LinearState>()(() => initial)

/** What an earlier call brings may be out of date. */
let lastCall = {}

/** A call that answers how the workspaces stand. Rejects with a sentence for the user. */
export async function callAboutLinear(path: string, call: Parameters<typeof callServer>[2]): Promise<void> {
  const runtime = captureRuntime()
  const own = (lastCall = {})
  const status = await callServer(`/api/linear/auth${path}`, linearStatusSchema, call)
  if (!runtime.isCurrent() || lastCall !== own) return
  useLinearStore.setState(({ status: held }) => ({ status: keepIfSame(held, status), failure: null }))
}

/** Linear is asked whether it still takes each sign-in. */
export async function loadLinear(): Promise<void> {
  const runtime = captureRuntime()
  await callAboutLinear('/status', { failure: 'Failed to check the workspaces at Linear' }).catch((error: Error) => {
    if (runtime.isCurrent()) useLinearStore.setState({ failure: error.message })
  })
}

const none: readonly LinearWorkspace[] = []

/** For views that only have to know them. */
export function useLinearWorkspaces(): readonly LinearWorkspace[] {
  const workspaces = useLinearStore(({ status }) => status?.workspaces ?? none)
  useEffect(() => {
    if (!useLinearStore.getState().status) void loadLinear()
  }, [])
  return workspaces
}

// ---- signing in

export const cancelLinearSignIn = () => useLinearStore.setState({ signIn: null })

function show<SignIn extends LinearSignIn>(signIn: SignIn): SignIn {
  useLinearStore.setState({ signIn })
  return signIn
}

export async function startLinearSignIn(): Promise<void> {
  const runtime = captureRuntime()
  const isStill = (signIn: LinearSignIn) => runtime.isCurrent() && useLinearStore.getState().signIn === signIn
  const starting = show({ kind: 'starting' })
  try {
    // Linear leads the browser back to the server by the address that this window knows it by.
    const body = { origin: originOf(getApiBaseUrl()) ?? pageOrigin() }
    const { flowId, authorizationUrl } = await callServer('/api/linear/auth/start', linearSignInSchema, { method: 'POST', body, failure: translateNow('settings.integrations.code.failed') })
    if (!isStill(starting)) return
    const waiting = show({ kind: 'waiting', address: authorizationUrl })
    await waitForEnd(flowId, () => isStill(waiting))
  } catch (error) {
    if (isStill(starting)) show({ kind: 'failed', message: (error as Error).message })
  }
}

async function waitForEnd(flowId: string, isStill: () => boolean): Promise<void> {
  for (let seconds = 1; ;) {
    await pause(seconds * 1000)
    if (!isStill()) return
    // A connection that breaks meanwhile ends nothing.
    const result = await callServer('/api/linear/auth/complete', deviceResultSchema, { method: 'POST', body: { flowId }, failure: '' }).catch(() => null)
    if (!isStill()) return
    if (result?.status === 'pending') seconds = result.interval
    if (result?.status === 'failed') return void show({ kind: 'failed', message: translateNow(`settings.integrations.linear.${result.reason}`) })
    if (result?.status === 'connected') {
      cancelLinearSignIn()
      toast.success(translateNow('settings.integrations.connected', { host: 'Linear' }))
      return loadLinear()
    }
  }
}

registerRuntimeReset('linear-status', () => {
  lastCall = {}
  useLinearStore.setState(initial)
})
