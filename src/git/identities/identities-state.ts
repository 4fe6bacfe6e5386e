import type { GitIdentities, GitIdentity } from '../../contract/git-identities'
import { reloadBindings } from '../../accounts/repository-bindings'
import { captureRuntime } from '../../runtime/runtime-guard'
import { explainFailure } from '../../sessions/describe-failure'
import { keepIfSame } from '../../sync/same-content'
import { useGitIdentitiesStore } from './git-identities-store'
import { deleteIdentity, getIdentities, putIdentity } from './identities-api'

/** The call that was begun last. What an earlier one answers may be out of date. */
let latest: object | null = null

async function show(call: () => Promise<GitIdentities>): Promise<void> {
  const runtime = captureRuntime()
  const own = (latest = {})
  const answer = await call()
  if (!runtime.isCurrent() || latest !== own) return
  useGitIdentitiesStore.setState(({ known }) => ({ known: keepIfSame(known ?? undefined, answer), failure: null }))
}

/** Never rejects: the store holds what went wrong. */
export async function loadIdentities(): Promise<void> {
  const runtime = captureRuntime()
  await show(getIdentities).catch(
    (error: unknown) => runtime.isCurrent() && useGitIdentitiesStore.setState({ failure: explainFailure(error) }),
  )
}

/** Repositories that it was chosen for follow. */
export async function saveIdentity(identity: GitIdentity): Promise<void> {
  await show(() => putIdentity(identity))
  reloadBindings()
}

export const removeIdentity = (id: string): Promise<void> => show(() => deleteIdentity(id))
