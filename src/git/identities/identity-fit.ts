import { misfitOf, transportOfIdentity, type GitIdentity } from '../../contract/git-identities'

type Misfit = 'needs-ssh' | 'needs-https' | 'other-host' | 'incomplete'

/** Why this identity can't sign in at any of these addresses. Null: it can. */
export function findMisfit(identity: GitIdentity, addresses: readonly string[]): Misfit | null {
  const transport = transportOfIdentity(identity)
  if (!transport) return 'incomplete'
  return addresses.map((address) => misfitOf(transport, address)).find((misfit) => misfit !== null) ?? null
}
