import { askSmallModel } from '../../config/models/ask-small-model'
import { renderMagicPrompt } from '../../config/magic-prompts'
import { getGitLog } from '../../git/api/branches-api'
import { getRangeFiles } from '../../git/history/comparison-api'
import { translateNow } from '../../i18n/translate-now'
import { isRecord } from '../../lib/is-record'
import { readJsonReply } from '../../lib/read-json-reply'

const mostCommits = 50
const mostFiles = 100

type Branches = { directory: string; head: string; base: string; remote: string; isMergeRequest: boolean }

/** Has the small model write title and description from the commits of the branch. */
export async function writePullText({ directory, head, base, remote, isMergeRequest }: Branches): Promise<{ title: string; body: string }> {
  const { start, files } = await getRangeFiles(directory, [`refs/remotes/${remote}/${base}`, `refs/heads/${base}`])
  const { all } = await getGitLog(directory, { from: start, to: 'HEAD', maxCount: mostCommits })
  const [system, instructions] = await Promise.all([
    renderMagicPrompt('git.pr.generate.visible', { change_request: isMergeRequest ? 'merge request' : 'pull request' }),
    renderMagicPrompt('git.pr.generate.instructions', {
      base_branch: base,
      head_branch: head,
      commits: all.map(({ message, body }) => `- ${message}${body.trim() ? `\n${body.trim().slice(0, 1_000)}` : ''}`).join('\n') || '(none)',
      changed_files: files.slice(0, mostFiles).map(({ path }) => `- ${path}`).join('\n') || '(none)',
      additional_context_block: '',
      pr_template_block: '',
    }),
  ])
  const reply = readJsonReply(await askSmallModel(directory, system, instructions))
  if (!isRecord(reply) || typeof reply.title !== 'string' || !reply.title.trim()) throw new Error(translateNow('gitView.pr.generateFailed'))
  return { title: reply.title.trim(), body: typeof reply.body === 'string' ? reply.body.trim() : '' }
}
