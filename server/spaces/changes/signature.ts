import type { Checkout } from '../../git/checkout'
import { runChange } from '../../git/run/change-checkout'

/** Who commits in this project, as variables for git. Rejects where git doesn't know. */
export async function readSignature({ root }: Checkout): Promise<Record<string, string>> {
  const variables: Record<string, string> = {}
  for (const role of ['AUTHOR', 'COMMITTER']) {
    const [, name, email] = /^(.*) <(.*)> \d+ \S+$/.exec((await runChange(root, ['var', `GIT_${role}_IDENT`])).trim()) ?? []
    Object.assign(variables, { [`GIT_${role}_NAME`]: name, [`GIT_${role}_EMAIL`]: email })
  }
  return variables
}
