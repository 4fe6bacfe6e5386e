import { runChange } from '../run/change-checkout'
import { tryAskGit } from '../run/run-git'

// Git itself only notes the commit that a branch began at. Its settings keep the branch that somebody chose for that: they go along when
// the new one is renamed, and go with it when it is deleted.

const settingOf = (branch: string) => `branch.${branch}.createdFromBranch`

export async function noteCreatedFrom(root: string, branch: string, from: string): Promise<void> {
  await runChange(root, ['config', settingOf(branch), from])
}

export async function readCreatedFrom(root: string, branch: string): Promise<string | undefined> {
  return (await tryAskGit(root, ['config', '--get', settingOf(branch)])).output.trim() || undefined
}
