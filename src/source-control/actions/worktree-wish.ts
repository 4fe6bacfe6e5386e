/*
 * Describes the worktree in which work on an item is to begin: for an issue a preferred branch
 * name made of its number and title, for a pull request the place, branch and commit that it has
 * already.
 */
import type { SourceControlContext } from '../../contract/source-control'
import type { RepositoryReference } from '../../contract/trackers'
import { normalizeBranchName } from '../../git/branches/branch-name'
import type { WorktreeWish } from '../../sessions/worktrees/awaited-worktree'
import { placeOfItem } from '../data/host-place'

/**
 * Counts the characters of the title part; the label in front comes on top.
 */
const longestName = 40

/** A new branch that is called after an issue: "12-the-lamp-is-dark". */
export function wishForIssue(label: string, title: string): WorktreeWish {
  // The hyphens at the ends go last, because the cut may itself end on one. "The lamp is dark!"
  // becomes "the-lamp-is-dark-" and then "the-lamp-is-dark". Letters and digits of any script are
  // kept.
  const words = title
    .toLowerCase()
    .replace(/[^\p{L}\p{N}]+/gu, '-')
    .slice(0, longestName)
    .replace(/^-|-$/g, '')
  return { preferredName: normalizeBranchName(`${label}-${words}`) }
}

/** A pull request brings its own commits along. */
export function wishForItem(item: RepositoryReference, context: SourceControlContext): WorktreeWish {
  if (item.kind === 'issue') return wishForIssue(String(item.number), item.title)
  const { number, head, headSha, headRepo } = item
  return {
    pull: {
      context: placeOfItem(context, item.sourceRepo),
      number,
      head,
      headSha,
      headRepo: headRepo && { owner: headRepo.owner, repo: headRepo.repo },
    },
  }
}
