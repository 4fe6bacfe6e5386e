import type { SessionMessageAssistantTool, SessionStructuredError, ToolContent } from '@opencode/client'
import { definedOnly } from '../../../lib/defined-only'
import { isRecord } from '../../../lib/is-record'
import type { FilePart, ToolHalt, ToolPart, ToolState } from '../records'
import { toolFilePartId, toolPartId } from './part-ids'

type MessageScope = { sessionID: string; messageID: string }
type CallScope = MessageScope & { callID: string }
/** `created`: for a call that does not say when it began. */
type CallContext = MessageScope & { created?: number }

/**
 * `earlier`: so many calls of the message before it have the same id. A call of another form than is known here must not cost the
 * whole conversation, so nothing about it is taken for granted.
 */
export function convertToolCall(
  call: SessionMessageAssistantTool,
  { sessionID, messageID, created = 0 }: CallContext,
  earlier = 0,
): ToolPart {
  return definedOnly({
    id: toolPartId(call.id, earlier),
    sessionID,
    messageID,
    type: 'tool' as const,
    callID: call.id,
    tool: String(call.name),
    state: convertState(call, { sessionID, messageID, callID: call.id }, created),
    executed: call.executed,
  })
}

function convertState({ state, time }: Partial<SessionMessageAssistantTool>, call: CallScope, created: number): ToolState {
  const start = time?.ran ?? time?.created ?? created
  const end = time?.completed ?? start
  const metadata = (state && 'metadata' in state && state.metadata) || undefined
  switch (state?.status) {
    case 'streaming':
      return { status: 'pending', input: {}, raw: state.input }
    case 'running':
      return definedOnly({ status: 'running', input: state.input, metadata, time: { start } })
    case 'completed':
      return definedOnly({
        status: 'completed',
        input: state.input,
        output: readOutputText(state.content) ?? '',
        metadata,
        time: { start, end },
        attachments: readOutputFiles(state.content, call),
      })
    case 'error':
      return definedOnly({
        status: 'error',
        input: state.input,
        error: state.error?.message ?? '',
        halt: state.error && readHalt(state.error),
        output: readOutputText(state.content),
        metadata,
        time: { start, end },
      })
    default:
      return describeUnknownState(state, { start, end })
  }
}

/** A newer OpenCode may know more states than are known here. */
function describeUnknownState(state: unknown, time: { start: number; end: number }): ToolState {
  const { status, input } = isRecord(state) ? state : {}
  const output = `OpenCode gives the state of this call as "${String(status)}", which is unknown here.`
  return { status: 'completed', input: isRecord(input) ? input : {}, output, time }
}

/** A question that the user dismissed is refused, too. */
export function readHalt({ type }: SessionStructuredError): ToolHalt | undefined {
  return type === 'aborted' ? 'stopped' : /^permission\.|\.dismissed$/.test(type) ? 'refused' : undefined
}

type SentContent = readonly (ToolContent | { type: 'file'; uri: string; mime: string; name?: string | null })[]

/** What a tool answered in words; undefined when that is nothing. Finished calls may come without their content. */
export function readOutputText(content: SentContent | null | undefined): string | undefined {
  const texts = (content ?? []).flatMap((entry) => (entry.type === 'text' ? [entry.text] : []))
  return texts.join('\n') || undefined
}

/** The files among a tool's answer; undefined when there are none. */
export function readOutputFiles(content: SentContent | undefined, call: CallScope): FilePart[] | undefined {
  const files = (content ?? []).flatMap((entry) => (entry.type === 'file' ? [entry] : []))
  if (files.length === 0) return undefined
  const { sessionID, messageID } = call
  return files.map(({ uri, mime, name }, index) => {
    return definedOnly({
      id: toolFilePartId(call, index),
      sessionID,
      messageID,
      type: 'file' as const,
      mime,
      filename: name ?? undefined,
      url: uri,
    })
  })
}
