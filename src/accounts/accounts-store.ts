import { useEffect } from 'react'
import { create } from 'zustand'
import {
  authStatusSchema,
  hostsSchema,
  instanceKey,
  originOf,
  type AccountRef,
  type AuthStatus,
  type HostAccount,
  type SourceControlInstance,
} from '../contract/source-control'
import { callServer, ServerCallError } from '../runtime/call-server'
import { SharedRequests } from '../runtime/opencode/shared-requests'
import { captureRuntime } from '../runtime/runtime-guard'
import { registerRuntimeReset } from '../runtime/switch-reset'
import { explainFailure } from '../sessions/describe-failure'
import { keepIfSame } from '../sync/same-content'
import { onReturnToWindow } from '../ui/after-paint'

type AccountsState = {
  /** Null until they are listed. */
  hosts: readonly AuthStatus[] | null
  isLoading: boolean
  /** The server's words, when it could not tell. */
  failure: string | null
}

const initial: AccountsState = { hosts: null, isLoading: false, failure: null }

export const useAccountsStore = create<AccountsState>()(() => initial)

export function findHost(hosts: AccountsState['hosts'], instance: SourceControlInstance): AuthStatus | undefined {
  return hosts?.find((host) => instanceKey(host) === instanceKey(instance))
}

/** By host. What an earlier call brings may be out of date. */
const lastCalls = new Map<string, object>()
let answers = 0

type AccountCall = Parameters<typeof callServer>[2]

/** A call about the accounts of one host, which answers how they stand. Rejects with a sentence for the user. */
export async function callAboutAccounts(instance: SourceControlInstance, path: string, call: AccountCall): Promise<void> {
  const runtime = captureRuntime()
  const key = instanceKey(instance)
  const own = {}
  lastCalls.set(key, own)
  const status = await callServer(`/api/source-control/auth${path}`, authStatusSchema, call)
  if (!runtime.isCurrent() || lastCalls.get(key) !== own) return
  answers += 1
  useAccountsStore.setState(({ hosts }) => {
    const held = findHost(hosts, instance)
    if (!held) return { hosts: [...(hosts ?? []), status] }
    return { hosts: hosts!.map((host) => (host === held ? keepIfSame(held, status) : host)) }
  })
}

/** Asks the host, too, whether it still takes each account. */
export function checkAccounts({ provider, instance }: SourceControlInstance): Promise<void> {
  return callAboutAccounts({ provider, instance }, '/status', { query: { provider, instance } })
}

/** In milliseconds. A host may refuse one call and still take the account for others. */
const checkedFor = 5 * 60_000
let lastCheck = -Infinity

/** A host has refused a sign-in: looks which accounts have ended, so that they show as such wherever they are used. */
export function checkEndedSignIn(): void {
  if (Date.now() - lastCheck < checkedFor) return
  lastCheck = Date.now()
  void loadAccounts()
}

/** Nobody is signed in with the account of a call any more, or somebody else is. */
export const hasLostAccount = (error: unknown): boolean =>
  error instanceof ServerCallError && (error.code === 'ACCOUNT_UNAVAILABLE' || error.code === 'ACCOUNT_SWITCHED')

/** After a call to a host that has failed: who is signed in there may be out of date. */
export function checkRefusedAccount(error: unknown): void {
  const code = error instanceof ServerCallError ? error.code : undefined
  if (code === 'AUTHENTICATION_REQUIRED') checkEndedSignIn()
  // The server has looked already.
  if (hasLostAccount(error)) void looks.share('hosts', lookForHosts)
}

/** The account that counts at a host now. Null: nobody is signed in. */
export async function findAccountInUse(instance: SourceControlInstance): Promise<string | null> {
  await looks.share('hosts', lookForHosts)
  const found = findHost(useAccountsStore.getState().hosts, instance)?.accounts.find(({ current }) => current)
  return found?.status === 'valid' ? found.id : null
}

/** Asks again when something has changed meanwhile. */
async function listHosts(): Promise<AuthStatus[]> {
  const before = answers
  const { hosts } = await callServer('/api/source-control/hosts', hostsSchema)
  return before === answers ? hosts : listHosts()
}

/** A host that was away is most likely still away. */
function showHosts(found: readonly AuthStatus[]): void {
  useAccountsStore.setState(({ hosts }) => ({
    hosts: keepIfSame(
      hosts ?? undefined,
      found.map((host) => {
        const { isUnreachable = false, problem } = findHost(hosts, host) ?? {}
        return { ...host, isUnreachable, problem }
      }),
    ),
  }))
}

const looks = new SharedRequests<void>()

async function lookForHosts(): Promise<void> {
  const runtime = captureRuntime()
  // Without them views go on as before.
  const found = await listHosts().catch(() => null)
  if (found && runtime.isCurrent()) showHosts(found)
}

/**
 * The hosts and accounts, for views that only have to know them. Nobody is asked whether they still hold. They are read again when the
 * user comes back to the window: somebody may have signed in from another one.
 */
export function useKnownHosts(): AccountsState['hosts'] {
  const hosts = useAccountsStore((state) => state.hosts)
  useEffect(() => {
    const look = () => void looks.share('hosts', lookForHosts)
    if (!useAccountsStore.getState().hosts) look()
    return onReturnToWindow(look)
  }, [])
  return hosts
}

/** What the server knows shows at once; a host may take long to answer, or not answer at all. */
export async function loadAccounts(): Promise<void> {
  const runtime = captureRuntime()
  useAccountsStore.setState({ isLoading: true })
  let failure: string | null = null
  try {
    const hosts = await listHosts()
    if (!runtime.isCurrent()) return
    showHosts(hosts)
    // Also where nobody has an account yet: the host's command-line tool may know one.
    await Promise.all(hosts.map(checkAccounts))
  } catch (error) {
    failure = explainFailure(error)
  }
  if (runtime.isCurrent()) useAccountsStore.setState({ isLoading: false, failure })
}

export type ListedAccount = AccountRef & { account: HostAccount }

/** Every account of every host. They are looked at anew whenever a view begins to show them. */
export function useHostAccounts() {
  const { hosts, isLoading, failure } = useAccountsStore()
  useEffect(() => void loadAccounts(), [])
  const accounts = (hosts ?? []).flatMap(({ provider, instance, accounts: own }): ListedAccount[] => {
    return own.map((account) => ({ provider, instance, accountId: account.id, account }))
  })
  return { accounts, isLoading, failure, reload: () => void loadAccounts() }
}

/** "ada · github.com" */
export function accountLabel(instance: SourceControlInstance, { user }: HostAccount): string {
  return `${user.username} · ${hostNameOf(instance)}`
}

export function hostNameOf(instance: SourceControlInstance): string {
  return originOf(instance).replace(/^https?:\/\//, '')
}

/** Changes with who is signed in, and with nothing else. */
export function describeSignIns(hosts: AccountsState['hosts']): string {
  return JSON.stringify(hosts?.map(({ accounts }) => accounts.map(({ id, status, current }) => [id, status, current])) ?? null)
}

registerRuntimeReset('caches', () => {
  looks.clear()
  lastCheck = -Infinity
  lastCalls.clear()
  useAccountsStore.setState(initial)
})
