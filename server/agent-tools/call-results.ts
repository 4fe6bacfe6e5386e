import type { SessionMessageInfo, ToolContent } from '@opencode/client'
import { agentToolPrefix } from '../../src/contract/agent-tools'
import type { OpenCodeEvent } from '../opencode/link/open-code-link'

// OpenCode keeps only the text that our tools answer. Windows get it as `metadata.morvalen`, in messages and in events.

function withResult<Call extends { content?: unknown; metadata?: unknown }>(call: Call): Call {
  const text = (call.content as ToolContent[] | undefined)?.find((entry) => entry.type === 'text')?.text ?? ''
  return { ...call, metadata: { ...(call.metadata as object), morvalen: { ok: true, ...readAnswer(text) } } }
}

function readAnswer(text: string): { answer?: unknown } {
  try {
    return { answer: (JSON.parse(text) as { answer?: unknown }).answer }
  } catch {
    return {}
  }
}

export function addResultsToMessage(message: SessionMessageInfo): SessionMessageInfo {
  if (message.type !== 'assistant') return message
  const content = message.content.map((part) => {
    const isOurs = part.type === 'tool' && String(part.name).startsWith(agentToolPrefix) && part.state?.status === 'completed'
    return isOurs ? { ...part, state: withResult(part.state as { content?: unknown }) as typeof part.state } : part
  })
  return { ...message, content }
}

/** To be given every event, in order: only the first of a call names its tool. Answers the event itself when it adds nothing. */
export function createResultAdder(): (event: OpenCodeEvent) => OpenCodeEvent {
  const ours = new Set<unknown>()
  return (event) => {
    const { type, data } = event
    if (type === 'session.tool.input.started' && String(data.name).startsWith(agentToolPrefix)) ours.add(data.id)
    else if (type === 'session.tool.failed') ours.delete(data.id)
    else if (type === 'session.tool.success' && ours.delete(data.id)) return { ...event, data: withResult(data) }
    return event
  }
}
