import { isFileChangeTool, isShellTool, isSubagentTool, normalizeToolName } from '../../../lib/tool-names'
import type { MessageWithParts, ToolPart } from '../../../runtime/opencode/records'
import { getSubagentChildSessionId } from '../../../runtime/opencode/tool-calls/tool-call-readers'
import { createTally, settleTally, tallyCall } from './changed-file-tally'

export type TurnActivitySummary = {
  files: number
  /** Without counts where some change to the file could not be counted. */
  changedFiles: { path: string; additions?: number; deletions?: number }[]
  additions: number
  deletions: number
  hasCompleteDiff: boolean
  explored: boolean
  commands: number
  researched: boolean
  subagents: number
  /** Calls of any kind that ended badly by themselves. */
  failed: number
  /** Calls and thoughts, for when there is no more to say. */
  steps: number
}

const isExploreTool = (tool: string) => ['read', 'grep', 'glob', 'list'].includes(normalizeToolName(tool))
const isResearchTool = (tool: string) => ['webfetch', 'websearch', 'codesearch'].includes(normalizeToolName(tool))

/** What the tool calls of these answers have done. */
export function summarizeTurnActivity(messages: readonly MessageWithParts[]): TurnActivitySummary {
  const tally = createTally()
  const children = new Set<string>()
  const deeds = { explored: false, commands: 0, researched: false, failed: 0 }
  const calls = messages.flatMap(listCalls)
  const thoughts = messages.flatMap(({ parts }) => parts.filter((part) => part.type === 'reasoning' && part.text.trim()))
  for (const { tool, state } of calls) {
    if (hasFailed(state)) deeds.failed++
    // A command that ended badly has run all the same.
    if (state.status === 'error' && isShellTool(tool) && state.metadata?.exit != null) deeds.commands++
    if (state.status !== 'completed') continue
    if (isShellTool(tool)) deeds.commands++
    deeds.explored ||= isExploreTool(tool)
    deeds.researched ||= isResearchTool(tool)
    const child = isSubagentTool(tool) && getSubagentChildSessionId(state.metadata)
    if (child) children.add(child)
    if (isFileChangeTool(tool)) tallyCall(tally, tool, state.input, state.metadata)
  }
  settleTally(tally)
  const { files, ...lines } = tally
  const changedFiles = [...files.values()].map(({ path, additions, deletions, complete }) =>
    complete ? { path, additions, deletions } : { path },
  )
  return { ...deeds, ...lines, files: files.size, changedFiles, subagents: children.size, steps: calls.length + thoughts.length }
}

/** A command may have run to its end and still say that something went wrong. */
function hasFailed(state: ToolPart['state']): boolean {
  if (state.status === 'error') return !state.halt
  return state.status === 'completed' && typeof state.metadata?.exit === 'number' && state.metadata.exit !== 0
}

function listCalls({ parts }: MessageWithParts): ToolPart[] {
  const seen = new Set<string>()
  return parts.filter((part): part is ToolPart => {
    const key = part.type === 'tool' ? part.callID || part.id : null
    return key !== null && !seen.has(key) && !!seen.add(key)
  })
}
