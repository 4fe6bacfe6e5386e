import type { SessionMessageAssistantTool, SessionMessageInfo, ToolContent } from '@opencode/client'
import { bulkyTools, leftOutOutputKey, type LeftOutOutput } from '../../../src/contract/opencode'

/** Leaves the long outputs out of a page of messages; in their place stands how long they were. */
export function leaveOutOutputs(messages: SessionMessageInfo[]): SessionMessageInfo[] {
  return messages.map((message) => {
    if (message.type !== 'assistant') return message
    return { ...message, content: message.content.map((part) => (part.type === 'tool' ? toShell(part) : part)) }
  })
}

function toShell(call: SessionMessageAssistantTool): SessionMessageAssistantTool {
  const { state } = call
  if (!bulkyTools.has(call.name) || (state?.status !== 'completed' && state?.status !== 'error') || !state.content) return call
  const { content, ...rest } = state
  const leftOut: LeftOutOutput = { chars: outputLength(content) }
  const shell = { ...rest, metadata: { ...state.metadata, [leftOutOutputKey]: leftOut } }
  return { ...call, state: shell as SessionMessageAssistantTool['state'] }
}

/** The length of the text entries, joined by line breaks. */
function outputLength(content: ToolContent[]): number {
  const texts = content.filter((entry) => entry.type === 'text')
  return texts.reduce((length, { text }) => length + text.length, Math.max(0, texts.length - 1))
}
