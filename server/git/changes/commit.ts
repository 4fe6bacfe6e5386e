import type { CommitRequest, CreatedCommit } from '../../../src/contract/git-changes'
import { HttpFailure } from '../../http/failure'
import type { Checkout } from '../checkout'
import { findCommit, readCurrentBranch } from '../repository'
import { runChange } from '../run/change-checkout'
import { askGit } from '../run/run-git'
import { stageFiles, unstageFiles } from './stage'
import { findUnfinishedWork, readStatus } from './status'

/** Commits the index as it stands. Naming the files to git would take their unstaged lines along. */
export async function commit(
  checkout: Checkout,
  { message, files, stage, amend }: CommitRequest,
  signal: AbortSignal,
): Promise<CreatedCommit> {
  const { root, ownData } = checkout
  const unfinished = findUnfinishedWork(ownData)
  if (unfinished && (stage || amend)) {
    throw new HttpFailure(409, 'Finish or abort what is in progress here first.', { code: 'operation-in-progress' })
  }
  if (amend && (await findCommit(root, 'HEAD')) !== amend) {
    throw new HttpFailure(409, 'Another commit is the last one by now.', { code: 'changed' })
  }
  if (stage) await stageFiles(checkout, files, { isBulk: true, signal })
  try {
    const staged = (await readStatus(checkout)).files.filter(({ index }) => !' ?U'.includes(index)).map(({ path }) => path)
    const seen = new Set(files)
    // Of files that were to be staged here, some may not differ after all, as when only their times have changed.
    if ((!stage && staged.length !== seen.size) || staged.some((path) => !seen.has(path))) {
      throw new HttpFailure(409, 'Other files have been staged meanwhile. Look at the list again, then commit.', { code: 'changed' })
    }
    if (staged.length === 0 && !unfinished && !amend) {
      throw new HttpFailure(409, 'Somebody else has committed or taken back these changes.', { code: 'changed' })
    }
    const text = message.trim()
    if (!text && !unfinished) throw new HttpFailure(400, 'A commit needs a message.', { code: 'message-missing' })
    const how = text ? ['--file=-'] : ['--no-edit', '--cleanup=strip']
    await runChange(root, ['commit', ...(amend ? ['--amend'] : []), ...how], { input: text, signal })
  } catch (error) {
    // Whoever commits all has staged nothing, and finds it so again.
    if (stage) await unstageFiles(checkout, files).catch(() => {})
    throw error
  }
  const [hash, branch] = await Promise.all([askGit(root, ['rev-parse', 'HEAD']), readCurrentBranch(root)])
  return { commit: hash.trim(), branch }
}
