import type { FormAnswer, IntegrationCommandAttemptStatus, IntegrationOauthConnectOutput } from '@opencode/client'
import { create } from 'zustand'
import { translateNow } from '../../../i18n/translate-now'
import { spaceIdOfDirectory } from '../../../contract/space-folders'
import { pause } from '../../../lib/pause'
import { opencodeClient } from '../../../runtime/opencode/client'
import { OpenCodeApiError, runOpenCodeOperation } from '../../../runtime/opencode/errors'
import { registerRuntimeReset } from '../../../runtime/switch-reset'
import { openExternalLink } from '../../../ui/external-link'
import { toast } from '../../../ui/toast'
import type { SignInMethod } from './integrations'

// Sign-ins under way. People leave the page, or the settings, to look for the browser's window or their phone: a sign-in ends
// with its answer, with Cancel, or when its time is over, and not before.

type AttemptFields = 'attemptID' | 'mode' | 'url' | 'instructions' | 'paste' | 'time'
export type SignInAttempt = Pick<IntegrationOauthConnectOutput['data'], AttemptFields>

export type SignInPhase = { kind: 'connecting' } | AttemptPhase | { kind: 'failed'; message: string }

/**
 * "waiting": somebody has to agree in a browser, here or elsewhere, or a program is at it. "awaitingCode": the browser shows a code that
 * has to come back here. With `paste` in the attempt the address of the browser's last page is such a code, too: on another device that
 * page leads nowhere.
 */
export type AttemptPhase = { kind: 'waiting' | 'awaitingCode'; attempt: SignInAttempt; isSubmitting: boolean; problem: string | null }

export type SignIn = { methodID: string; phase: SignInPhase }

/** An isolated space has accounts of its own. A folder that is left out is the active one. */
export function signInKey(integrationID: string, directory: string | null | undefined): string {
  const spaceId = spaceIdOfDirectory(opencodeClient.resolveDirectory(directory))
  return spaceId ? `${spaceId} ${integrationID}` : integrationID
}

/** By `signInKey`: each has one at most. */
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

/** A request with the controls to it. Only the newest of its key may say anything. */
type Run = SignInRequest & { key: string; endsAt: number }

const runs = new Map<string, Run>()
/** Integrations whose address opens only when the user asks for it. */
const openedByHand = new Set(['claude-code'])
/** Where OpenCode doesn't say how long it waits. */
const usualWait = 5 * 60_000
const statusInterval = 2_000

const isCurrent = (run: Run) => runs.get(run.key) === run

function show({ key, method }: Run, phase: SignInPhase): void {
  useSignInStore.setState({ [key]: { methodID: method.id, phase } })
}

export async function startSignIn(request: SignInRequest): Promise<void> {
  const { integrationID, method } = request
  // The user may go to another folder, and another space, meanwhile.
  const directory = opencodeClient.resolveDirectory(request.directory)
  const key = signInKey(integrationID, directory)
  await cancelSignIn(key)
  const run: Run = { ...request, directory, key, endsAt: Infinity }
  runs.set(key, run)
  show(run, { kind: 'connecting' })
  if (method.type === 'external') {
    const { connect } = opencodeClient.clientFor(directory).integration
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
    // The clocks of both may differ.
    run.endsAt = Date.now() + (attempt.time.expires - attempt.time.created || usualWait)
    show(run, { kind: attempt.mode === 'code' ? 'awaitingCode' : 'waiting', attempt, isSubmitting: false, problem: null })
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
  return { ...data, mode: 'auto', url: '', instructions: '' }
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
      show(run, { kind: 'waiting', attempt: { ...attempt, instructions: status.message }, isSubmitting: false, problem: null })
    }
    if (status?.status === 'complete') return succeed(run)
    if (status?.status === 'expired') return fail(run, null, 'settings.providers.page.auth.oauth.error.sessionExpired')
    if (status?.status === 'failed') return fail(run, new Error(status.message), 'settings.providers.page.toast.oauthCompleteFailed')
  }
}

/** A wrong code can be corrected. */
export async function submitSignInCode(key: string, code: string): Promise<void> {
  const run = runs.get(key)
  const phase = useSignInStore.getState()[key]?.phase
  if (!run || !phase || !('attempt' in phase) || phase.isSubmitting) return
  const { integrationID } = run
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
export async function cancelSignIn(key: string): Promise<void> {
  const run = runs.get(key)
  const phase = useSignInStore.getState()[key]?.phase
  runs.delete(key)
  useSignInStore.setState({ [key]: undefined })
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
  runs.delete(run.key)
  useSignInStore.setState({ [run.key]: undefined })
  const isExternal = run.method.type === 'external'
  const text = isExternal ? 'settings.providers.page.toast.externalConnected' : 'settings.providers.page.toast.oauthCompleted'
  toast.success(translateNow(text, { provider: run.name }))
  void run.onConnected()
}

function fail(run: Run, error: unknown, fallback: Parameters<typeof translateNow>[0]): void {
  if (!isCurrent(run)) return
  runs.delete(run.key)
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
