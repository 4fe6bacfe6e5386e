import type { WorktreeSnapshot } from '../../contract/git-worktrees'
import { getWholeGitDiff } from '../../git/api/changes-api'
import { listPatchedFiles } from '../../lib/patched-files'
import { holdsSecret, isSecretPath } from '../../lib/secret-files'

/** In characters, of all attempts together. They take about a quarter of what a model can read at once. */
const longestOf = (contextLimit: number | undefined) => Math.min(contextLimit || 64_000, 400_000)

/** What each attempt has changed, for the judge. Where all of it is too long, none is there: the judge reads it with git. */
export async function readAttemptDiffs(
  directory: string,
  snapshots: readonly WorktreeSnapshot[],
  contextLimit: number | undefined,
): Promise<(string | undefined)[]> {
  const answers = await Promise.all(snapshots.map(({ start, commit }) => getWholeGitDiff(directory, { since: start, until: commit })))
  const diffs = answers.map(({ diff }) => withoutSecrets(diff))
  const length = diffs.reduce((sum, diff) => sum + diff.length, 0)
  return answers.some(({ isCut }) => isCut) || length > longestOf(contextLimit) ? snapshots.map(() => undefined) : diffs
}

/** Files that hold keys or passwords are only named. */
export function withoutSecrets(diff: string): string {
  return listPatchedFiles(diff)
    .map(({ path, from = path, patch }) => {
      const [header = ''] = patch.split('\n')
      return isSecretPath(path) || isSecretPath(from) || holdsSecret(patch) ? `${header}\n(holds secrets, not shown)\n` : patch
    })
    .join('')
}
