import { misfitOf, transportOfIdentity, type GitIdentity } from '../../contract/git-identities'
import type { AuthStatus } from '../../contract/source-control'
import { findHost } from '../../accounts/accounts-store'

type Misfit = 'needs-ssh' | 'needs-https' | 'other-host' | 'incomplete' | 'gone'

/** `hosts`: the accounts, as the store of accounts holds them. */
type Hosts = readonly AuthStatus[] | null

/** Why this identity can't sign in at any of these addresses. Null: it can. */
export function findMisfit(identity: GitIdentity, addresses: readonly string[], hosts: Hosts): Misfit | null {
  const transport = transportOfIdentity(identity)
  if (!transport) return 'incomplete'
  if (isAccountGone(identity, hosts)) return 'gone'
  return addresses.map((address) => misfitOf(transport, address)).find((misfit) => misfit !== null) ?? null
}

/** The account was removed, or its host doesn't take its sign-in any more. While nobody knows the accounts, none counts as gone. */
export function isAccountGone({ transport, account }: GitIdentity, hosts: Hosts): boolean {
  if (transport !== 'account' || !account || !hosts) return false
  return findHost(hosts, account)?.accounts.find(({ id }) => id === account.accountId)?.status !== 'valid'
}
