import { renderMagicPrompt } from '../../config/magic-prompts'
import type { ConflictDetails, GitOperation } from '../../contract/git-history'
import type { Handoff } from './hand-to-agent'

const continueCommands: Record<GitOperation, string> = {
  merge: 'git commit --no-edit', rebase: 'git rebase --continue', 'cherry-pick': 'git cherry-pick --continue', revert: 'git revert --continue',
}

export async function buildConflictHandoff(directory: string, details: ConflictDetails): Promise<Handoff> {
  const { operation, headInfo } = details
  const head = headInfo || `${operation.replace('-', '_').toUpperCase()}_HEAD`
  const [text, instructions] = await Promise.all([
    renderMagicPrompt('git.conflict.resolve.visible', { operation_label: operation, head_ref: head }),
    renderMagicPrompt('git.conflict.resolve.instructions', {
      operation_label: operation, directory, operation, head_info: headInfo || 'N/A', continue_cmd: continueCommands[operation],
    }),
  ])
  return { text, hidden: [instructions, `${operation} conflict context (JSON)\n${JSON.stringify({ directory, ...details }, null, 2)}`] }
}
