import { transportOfIdentity, type GitIdentity } from '../../../contract/git-identities'

/** Nothing that it signs in with is missing. */
export function isIdentityComplete(identity: GitIdentity): boolean {
  return transportOfIdentity(identity) !== null
}
