import type { AccountRef } from '../../../src/contract/source-control'
import type { ServicesWith } from '../../services'
import type { AccountBook } from '../accounts'
import { requireInstance } from '../host-api'
import { githubHosting } from './github/github-hosting'
import { gitlabHosting } from './gitlab/gitlab-hosting'
import { HostClient, type HostPauses } from './host-client'
import type { Hosting } from './hosting'

/** A host that wants to be left alone is left alone by all who ask it. */
const pauses = new WeakMap<AccountBook, HostPauses>()

/** What an account can do at its host. */
export function findHosting(
  { accounts, environment }: Pick<ServicesWith<'accounts'>, 'accounts' | 'environment'>,
  account: AccountRef,
): Hosting {
  const { provider, instance } = requireInstance({ provider: account.provider, instance: account.instance })
  const own = pauses.get(accounts) ?? new Map()
  pauses.set(accounts, own)
  const client = new HostClient(accounts, environment, own, { provider, instance, accountId: account.accountId })
  return provider === 'github' ? githubHosting(client) : gitlabHosting(client)
}
