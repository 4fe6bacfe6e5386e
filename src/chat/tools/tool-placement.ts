import { isRenderedPageTool, normalizeToolName } from '../../lib/tool-names'
import type { PartRecord, ToolPart } from '../../runtime/opencode/records'
import { getHtmlQuestionCardState } from '../../runtime/opencode/tool-calls/html-question-card'

/** Calls that only look at something: one line says all about them. */
const oneLineTools = new Set(['read', 'grep', 'glob', 'webfetch', 'skill'])

/** A page that is still being written has nothing to show. One that failed must be seen to have. */
export function isToolPartShown(part: ToolPart): boolean {
  return !isRenderedPageTool(part.tool) || part.state.status === 'error' || getHtmlQuestionCardState(part.tool, part.state) !== null
}

export function hasExpandableToolCard(toolName: string): boolean {
  return !oneLineTools.has(normalizeToolName(toolName))
}

/** Whether the part is one of the rows that tell what the agent did. Pages belong to its answer. */
export function countsAsActivityRow(part: PartRecord): boolean {
  if (part.type === 'reasoning') return part.text.trim() !== ''
  return part.type === 'tool' && !isRenderedPageTool(part.tool)
}
