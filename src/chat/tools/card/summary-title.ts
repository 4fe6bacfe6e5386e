/*
 * Turns the summary of a call into the one line of text shown beside the tool's name. Each kind of
 * summary has its own wording, and a call without a summary gets an empty title.
 */
import { formatList } from '../../../i18n/format-list'
import { byCount } from '../../../i18n/plural-forms'
import type { Translate } from '../../../i18n/translate'
import { pathBaseName, relativePath } from '../../../lib/paths'
import type { ToolCallSummary } from '../../../runtime/opencode/tool-calls/tool-call-summary'

export function formatToolSummaryTitle(summary: ToolCallSummary | null, directory: string, t: Translate): string {
  switch (summary?.kind) {
    case undefined:
      return ''
    case 'path': {
      const path = relativePath(summary.value, directory)
      // The working directory itself would read as a bare dot, so its own name is shown: for
      // /home/project that is "project/".
      return path === '.' ? `${pathBaseName(directory)}/` : path
    }
    case 'text':
      return summary.value
    case 'questions':
      return t(byCount(summary.count, 'chat.toolPart.questionAsked', 'chat.toolPart.questionsAsked'), { count: summary.count })
    case 'tasks': {
      const progress = t('chat.toolPart.tasksDone', { done: summary.done, count: summary.count })
      return summary.current ? `${progress} · ${summary.current}` : progress
    }
    case 'files':
      return t('chat.toolPart.filesCount', { count: summary.count })
    case 'tools': {
      // A tool called three times reads "read ×3", one called once just "read". Calls beyond the
      // listed ones are added as a last item.
      const calls = summary.calls.map(({ name, count }) => (count > 1 ? `${name} ×${count}` : name))
      return formatList([...calls, ...(summary.overflow > 0 ? [t('chat.toolPart.moreToolCalls', { count: summary.overflow })] : [])])
    }
  }
}
