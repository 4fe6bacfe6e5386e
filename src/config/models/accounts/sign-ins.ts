import type { FormAnswer, IntegrationCommandAttemptStatus, IntegrationOauthConnectOutput } from '@opencode/client'
import { create } from 'zustand'
import { translateNow } from '../../../i18n/translate-now'
import { pause } from '../../../lib/pause'
import { opencodeClient } from '../../../runtime/opencode/client'
import { OpenCodeApiError, runOpenCodeOperation } from '../../../runtime/opencode/errors'
import { registerRuntimeReset } from '../../../runtime/switch-reset'
import { openExternalLink } from '../../../ui/external-link'
import { toast } from '../../../ui/toast'
import type { SignInMethod } from './integrations'

// Sign-ins under way. People leave the page, or the settings, to look for the browser's window or their phone: a sign-in ends
// with its answer, with Cancel, or when its time is over, and not before.

export type SignInAttempt = Pick<IntegrationOauthConnectOutput['data'], 'attemptID' | 'mode' | 'url' | 'instructions'>

export type SignInPhase =
  | { kind: 'connecting' }
  /** Somebody has to agree in a browser, here or elsewhere, or a program is at it. */
  | { kind: 'waiting'; attempt: SignInAttempt }
  /** The browser shows a code that has to come back here. */
  | { kind: 'awaitingCode'; attempt: SignInAttempt; isSubmitting: boolean; problem: string | null }
  | { kind: 'failed'; message: string }

export type SignIn = { methodID: string; phase: SignInPhase }

/** By integration: each has one at most. */
export const useSignInStore = create<Readonly<Record<string, SignIn | undefined>>>()(() => ({}))

type SignInRequest = {
  integrationID: string
  /** What the integration is called. */
  name: string
  method: SignInMethod
  answer?: FormAnswer
  /** Also when whoever began it has gone. */
  onConnected: () => unknown
  directory?: string | null
}

/** A request with the controls to it. Only the newest of an integration may say anything. */
type Run = SignInRequest & { endsAt: number }

const runs = new Map<string, Run>()
/** Integrations whose address opens only when the user asks for it. */
const openedByHand = new Set(['claude-code'])
const longestSignIn = 5 * 60_000
const statusInterval = 2_000

const isCurrent = (run: Run) => runs.get(run.integrationID) === run

function show({ integrationID, method }: Run, phase: SignInPhase): void {
  useSignInStore.setState({ [integrationID]: { methodID: method.id, phase } })
}

export async function startSignIn(request: SignInRequest): Promise<void> {
  const { integrationID, method } = request
  await cancelSignIn(integrationID)
  const run: Run = { ...request, endsAt: Date.now() + longestSignIn }
  runs.set(integrationID, run)
  show(run, { kind: 'connecting' })
  if (method.type === 'external') {
    const { connect } = opencodeClient.clientFor(request.directory).integration
    const input = { integrationID, methodID: method.id, answer: request.answer }
    return runOpenCodeOperation('integration.connect.external', () => connect.external(input)).then(
      () => succeed(run),
      (error: unknown) => fail(run, error, 'settings.providers.page.toast.externalConnectFailed'),
    )
  }
  try {
    const attempt = await beginAttempt(run)
    // Cancelled while it began: OpenCode shall not wait for it either.
    if (!isCurrent(run)) return void cancelAttempt(run, attempt)
    if (attempt.url && !openedByHand.has(integrationID)) void openExternalLink(attempt.url)
    if (attempt.mode === 'code') show(run, { kind: 'awaitingCode', attempt, isSubmitting: false, problem: null })
    else show(run, { kind: 'waiting', attempt })
    void follow(run, attempt)
  } catch (error) {
    fail(run, error, 'settings.providers.page.toast.oauthStartFailed')
  }
}

async function beginAttempt({ integrationID, method, answer, directory }: Run): Promise<SignInAttempt> {
  const { oauth, command } = opencodeClient.clientFor(directory).integration
  const methodID = method.id
  if (method.type !== 'command') {
    return (await runOpenCodeOperation('integration.oauth.connect', () => oauth.connect({ integrationID, methodID, answer }))).data
  }
  const { data } = await runOpenCodeOperation('integration.command.connect', () => command.connect({ integrationID, methodID }))
  return { attemptID: data.attemptID, mode: 'auto', url: '', instructions: '' }
}

/** The calls about an attempt that has begun. */
function callsOf({ method, directory }: Run) {
  const { oauth, command } = opencodeClient.clientFor(directory).integration
  return method.type === 'command' ? command : oauth
}

async function follow(run: Run, attempt: SignInAttempt): Promise<void> {
  const { integrationID } = run
  const { attemptID } = attempt
  for (;;) {
    await pause(statusInterval)
    if (!isCurrent(run)) return
    if (Date.now() > run.endsAt) {
      void cancelAttempt(run, attempt)
      return fail(run, null, 'settings.providers.page.auth.oauth.error.sessionExpired')
    }
    if (attempt.mode === 'code') continue
    // One question without an answer says nothing about the sign-in: the next one may have it.
    const status: IntegrationCommandAttemptStatus | null = await callsOf(run)
      .status({ integrationID, attemptID })
      .then(
        ({ data }) => data,
        () => null,
      )
    if (!isCurrent(run)) return
    // What the program has to say, such as where to agree.
    if (status?.status === 'pending' && status.message) {
      show(run, { kind: 'waiting', attempt: { ...attempt, instructions: status.message } })
    }
    if (status?.status === 'complete') return succeed(run)
    if (status?.status === 'expired') return fail(run, null, 'settings.providers.page.auth.oauth.error.sessionExpired')
    if (status?.status === 'failed') return fail(run, new Error(status.message), 'settings.providers.page.toast.oauthCompleteFailed')
  }
}

/** A wrong code can be corrected. */
export async function submitSignInCode(integrationID: string, code: string): Promise<void> {
  const run = runs.get(integrationID)
  const phase = useSignInStore.getState()[integrationID]?.phase
  if (!run || phase?.kind !== 'awaitingCode' || phase.isSubmitting) return
  show(run, { ...phase, isSubmitting: true, problem: null })
  const { attemptID } = phase.attempt
  const client = opencodeClient.clientFor(run.directory)
  try {
    await runOpenCodeOperation('integration.oauth.complete', () => client.integration.oauth.complete({ integrationID, attemptID, code }))
    if (isCurrent(run)) succeed(run)
  } catch (error) {
    if (!isCurrent(run)) return
    show(run, {
      ...phase,
      isSubmitting: false,
      problem: messageOf(error) || translateNow('settings.providers.page.toast.oauthCompleteFailed'),
    })
  }
}

/** Also takes away the words of one that has failed. */
export async function cancelSignIn(integrationID: string): Promise<void> {
  const run = runs.get(integrationID)
  const phase = useSignInStore.getState()[integrationID]?.phase
  runs.delete(integrationID)
  useSignInStore.setState({ [integrationID]: undefined })
  if (run && phase && 'attempt' in phase) await cancelAttempt(run, phase.attempt)
}

/** Without it OpenCode gives up a little later. */
async function cancelAttempt(run: Run, { attemptID }: SignInAttempt): Promise<void> {
  await callsOf(run)
    .cancel({ integrationID: run.integrationID, attemptID })
    .catch(() => {})
}

function succeed(run: Run): void {
  if (!isCurrent(run)) return
  runs.delete(run.integrationID)
  useSignInStore.setState({ [run.integrationID]: undefined })
  const isExternal = run.method.type === 'external'
  const text = isExternal ? 'settings.providers.page.toast.externalConnected' : 'settings.providers.page.toast.oauthCompleted'
  toast.success(translateNow(text, { provider: run.name }))
  void run.onConnected()
}

function fail(run: Run, error: unknown, fallback: Parameters<typeof translateNow>[0]): void {
  if (!isCurrent(run)) return
  runs.delete(run.integrationID)
  if (error) console.warn('OAuth flow failed:', error)
  show(run, { kind: 'failed', message: messageOf(error) || translateNow(fallback) })
}

/** OpenCode's own words. A broken connection has none that help. */
function messageOf(error: unknown): string {
  if (error instanceof OpenCodeApiError) return error.status === undefined ? '' : error.detail
  return error instanceof Error ? error.message : ''
}

/** Providers tell a device code only within their instructions. */
export function extractDeviceCode(instructions: string): string | undefined {
  return /(?<![A-Z\d-])[A-Z\d]{4}-[A-Z\d]{4,5}(?![A-Z\d-])/.exec(instructions)?.[0]
}

registerRuntimeReset('caches', () => {
  runs.clear()
  useSignInStore.setState({}, true)
})
