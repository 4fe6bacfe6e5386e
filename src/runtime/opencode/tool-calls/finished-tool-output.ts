import { bulkyTools, leftOutOutputKey, type LeftOutOutput } from '../../../contract/opencode'
import { isRecord } from '../../../lib/is-record'
import { normalizeToolName } from '../../../lib/tool-names'
import type { ToolPart } from '../records'

/** How long the output was that the server or `compactFinishedToolOutput` left out; null when the part is whole. */
export function getCompactedOutputInfo(part: ToolPart): LeftOutOutput | null {
  const metadata = 'metadata' in part.state ? part.state.metadata : undefined
  const info = metadata?.[leftOutOutputKey]
  return isRecord(info) && typeof info.chars === 'number' ? { chars: info.chars } : null
}

/**
 * Drops the output of a finished call whose tool answers at length: a long session would fill the memory with texts
 * that hardly anybody opens. Answers the part itself when there is nothing to drop.
 */
export function compactFinishedToolOutput(part: ToolPart): ToolPart {
  const { state } = part
  if (state.status !== 'completed' && state.status !== 'error') return part
  if (!bulkyTools.has(normalizeToolName(part.tool)) || getCompactedOutputInfo(part)) return part
  const hasFiles = state.status === 'completed' && state.attachments !== undefined && state.attachments.length > 0
  if (!state.output && !hasFiles) return part

  const leftOut: LeftOutOutput = { chars: state.output?.length ?? 0 }
  const metadata = { ...state.metadata, [leftOutOutputKey]: leftOut }
  if (state.status === 'error') {
    const { output: _output, ...rest } = state
    return { ...part, state: { ...rest, metadata } }
  }
  const { attachments: _attachments, ...rest } = state
  return { ...part, state: { ...rest, output: '', metadata } }
}
