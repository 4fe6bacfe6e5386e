import { transportOfIdentity, type GitIdentity } from '../../../contract/git-identities'
import type { ListedAccount } from '../../../source-control/accounts-store'

/** Nothing that it signs in with is missing. */
export function isIdentityComplete(identity: GitIdentity): boolean {
  return transportOfIdentity(identity) !== null
}

/** While nobody knows the accounts, none counts as gone. */
export function isAccountGone({ transport, account }: GitIdentity, accounts: readonly ListedAccount[] | null): boolean {
  if (transport !== 'account' || !account || !accounts) return false
  return !accounts.some(({ provider, instance, accountId }) => {
    return provider === account.provider && instance === account.instance && accountId === account.accountId
  })
}
