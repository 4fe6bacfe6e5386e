/*
 * Copies a session export with its texts, file contents, commands, tool results and folders
 * replaced by a placeholder or left out, while ids, times and the order of messages stay. The
 * input is not changed. Cases that spread the message pass on a field that is not named there;
 * those that list their fields drop it.
 */
import type { JsonValue, SessionMessageAssistantTool, SessionMessageInfo, SessionTransferData, ToolContent } from '@opencode/client'

const removed = '[removed]'

/** An export to hand on: it shows what happened and when, without what was said, read or written. */
export function sanitizeTransfer({ info, messages }: SessionTransferData): SessionTransferData {
  const { title: _title, revert: _revert, subpath: _subpath, ...rest } = info
  return { info: { ...rest, title: removed, location: { directory: '/' } }, messages: messages.map(sanitizeMessage) }
}

function sanitizeMessage(message: SessionMessageInfo): SessionMessageInfo {
  const { metadata: _metadata, ...own } = message
  switch (own.type) {
    case 'user': {
      const { files, agents: _agents, skills: _skills, ...rest } = own
      // Two attached files stay two entries, each with its mime type and empty data; their names
      // go.
      const emptied = files?.map(({ mime }) => ({ data: '', mime, source: { type: 'inline' as const } }))
      return { ...rest, text: removed, ...(emptied && { files: emptied }) }
    }
    case 'synthetic':
    case 'system':
      return { type: own.type, id: own.id, time: own.time, text: removed }
    case 'skill':
      return { ...own, text: removed }
    case 'shell':
      return { ...own, command: removed, ...(own.output && { output: { ...own.output, output: removed } }) }
    case 'location-switched':
      return { type: own.type, id: own.id, time: own.time, location: { directory: '/' } }
    case 'compaction':
      if (own.status === 'failed') return { ...own, error: { type: own.error.type, message: removed } }
      return { ...own, summary: removed }
    case 'assistant':
      // Set after the spread, the undefined snapshot overrides the one that tells which files the
      // message changed.
      return {
        ...own,
        content: own.content.map((entry) =>
          entry.type === 'tool' ? { ...entry, state: sanitizeToolState(entry.state) } : { ...entry, text: removed },
        ),
        snapshot: undefined,
        ...(own.error && { error: { type: own.error.type, message: removed } }),
      }
    default:
      return own
  }
}

type ToolState = SessionMessageAssistantTool['state']

function sanitizeToolState(state: ToolState): ToolState {
  const content: [ToolContent] = [{ type: 'text', text: removed }]
  switch (state.status) {
    case 'streaming':
      // Input is a plain string at this stage, without keys to keep.
      return { status: 'streaming', input: removed }
    case 'running':
      return { status: 'running', input: keysOnly(state.input), metadata: {} }
    case 'completed':
      return { status: 'completed', input: keysOnly(state.input), content }
    case 'error':
      return { status: 'error', input: keysOnly(state.input), error: { type: state.error.type, message: removed } }
  }
}

function keysOnly(input: Record<string, JsonValue>): Record<string, JsonValue> {
  // Shows which arguments were given, not their values: path 'a.txt' and limit 5 both become
  // '[removed]' under their keys, and a nested object is replaced whole.
  return Object.fromEntries(Object.keys(input).map((key) => [key, removed]))
}
