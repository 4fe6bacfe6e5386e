/*
 * Builds what the agent gets to resolve a conflict: a visible text and hidden parts with
 * instructions and the details as JSON. One builder serves an operation stopped in the folder
 * itself, the other a pick that waits in a directory of its own and needs its details and patch
 * read first. In both, one failed read or prompt rejects the whole handoff.
 */
import { renderMagicPrompt } from '../../config/magic-prompts'
import type { ConflictDetails, GitOperation, WaitingPick } from '../../contract/git-history'
import { getWholeGitDiff } from '../api/changes-api'
import type { Handoff } from '../../sessions/drafts/composer-input-store'
import { getConflictDetails } from './merging-api'

/**
 * Typed by GitOperation, so a new operation doesn't compile until it has a command. For a merge,
 * --no-edit keeps the prepared message and opens no editor.
 */
const continueCommands: Record<GitOperation, string> = {
  merge: 'git commit --no-edit',
  rebase: 'git rebase --continue',
  'cherry-pick': 'git cherry-pick --continue',
  revert: 'git revert --continue',
}

export async function buildConflictHandoff(directory: string, details: ConflictDetails): Promise<Handoff> {
  const { operation, headInfo } = details
  // Without head info, "cherry-pick" gives "CHERRY_PICK_HEAD" and "merge" gives "MERGE_HEAD".
  const head = headInfo || `${operation.replace('-', '_').toUpperCase()}_HEAD`
  const [text, instructions] = await Promise.all([
    renderMagicPrompt('git.conflict.resolve.visible', { operation_label: operation, head_ref: head }),
    renderMagicPrompt('git.conflict.resolve.instructions', {
      operation_label: operation,
      directory,
      operation,
      head_info: headInfo || 'N/A',
      continue_cmd: continueCommands[operation],
    }),
  ])
  return { text, hidden: [instructions, `${operation} conflict context (JSON)\n${JSON.stringify({ directory, ...details }, null, 2)}`] }
}

/** In letters. The agent can read the rest itself. */
const longestPatch = 60_000

/** Of commits on their way from `directory` to another branch. */
export async function buildPickHandoff(directory: string, waiting: WaitingPick): Promise<Handoff> {
  const { directory: pickDirectory, sourceBranch, targetBranch, currentCommit } = waiting
  // Empty while no commit is named; the prompts then get an empty string.
  const commit = currentCommit?.slice(0, 8) ?? ''
  const [{ statusPorcelain, diff }, { diff: patch }, text, instructions] = await Promise.all([
    getConflictDetails(pickDirectory),
    getWholeGitDiff(pickDirectory, { commit: currentCommit }),
    renderMagicPrompt('git.integrate.cherrypick.resolve.visible', { current_commit: commit, target_branch: targetBranch }),
    renderMagicPrompt('git.integrate.cherrypick.resolve.instructions', {
      repo_root: directory,
      temp_worktree_path: pickDirectory,
      source_branch: sourceBranch,
      target_branch: targetBranch,
      current_commit: commit,
    }),
  ])
  // A patch of exactly 60,000 letters stays whole. From 60,001 on it is cut, and the marker tells
  // the agent so.
  const currentPatch = patch.length > longestPatch ? `${patch.slice(0, longestPatch)}\n[patch truncated]` : patch
  return {
    text,
    hidden: [
      instructions,
      `Cherry-pick conflict context (JSON)\n${JSON.stringify({ ...waiting, statusPorcelain, currentPatch, diff }, null, 2)}`,
    ],
  }
}
