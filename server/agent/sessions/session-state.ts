import type {
  JsonValue,
  SessionInboxInfo,
  SessionInfo,
  SessionMessageAssistant,
  SessionMessageAssistantTool,
  SessionMessageInfo,
  ShellInfo,
} from '@opencode/client'

/** What a session's log amounts to. Messages are changed in place while they grow; the record is replaced. */
export type SessionState = {
  info: SessionInfo
  messages: SessionMessageInfo[]
  /** Work that was accepted and not yet delivered, in the order of its arrival. */
  inbox: SessionInboxInfo[]
  /** Instruction entries set through the API, by key. */
  entries: Record<string, JsonValue>
  /** Hashes of the instructions the conversation has been told of; null until its first step. */
  announced: Record<string, string> | null
  /** An execution has started and not ended. */
  executing: boolean
  /** Commands the user started and that still run. */
  shells: Map<string, ShellInfo>
  /** Texts whose end is still to come: `<message id>:<kind>:<ordinal>`. */
  openTexts: Set<string>
}

export function newSessionState(info: SessionInfo): SessionState {
  return {
    info,
    messages: [],
    inbox: [],
    entries: {},
    announced: null,
    executing: false,
    shells: new Map(),
    openTexts: new Set(),
  }
}

/** Something was at work when this state came about. Found in a log at start, it means that the agent was killed. */
export function hasOpenWork(state: SessionState): boolean {
  return state.executing || state.shells.size > 0 || openAssistant(state) !== null || runningCompaction(state) !== null
}

/** Looked for from the end: what changes is almost always the newest message. */
export function findMessage(state: SessionState, messageID: string): SessionMessageInfo | null {
  for (let index = state.messages.length - 1; index >= 0; index--) {
    const message = state.messages[index]
    if (message?.id === messageID) return message
  }
  return null
}

export function findAssistant(state: SessionState, messageID: string): SessionMessageAssistant | null {
  const message = findMessage(state, messageID)
  return message?.type === 'assistant' ? message : null
}

export function findTool(state: SessionState, messageID: string, callID: string): SessionMessageAssistantTool | null {
  const call = findAssistant(state, messageID)?.content.findLast((entry) => entry.type === 'tool' && entry.id === callID)
  return call?.type === 'tool' ? call : null
}

export function openAssistant(state: SessionState): SessionMessageAssistant | null {
  const last = state.messages.findLast((message) => message.type === 'assistant')
  return last?.type === 'assistant' && last.time.completed === undefined ? last : null
}

export function runningCompaction(state: SessionState) {
  const last = state.messages.findLast((message) => message.type === 'compaction')
  return last?.type === 'compaction' && last.status === 'running' ? last : null
}

/** What a model would read now: the last finished summary and everything after it, without reverted messages. */
export function contextMessages(state: SessionState): SessionMessageInfo[] {
  const revertFrom = state.info.revert && state.messages.findIndex((message) => message.id === state.info.revert?.messageID)
  const visible = revertFrom === undefined || revertFrom < 0 ? state.messages : state.messages.slice(0, revertFrom)
  const summary = visible.findLastIndex((message) => message.type === 'compaction' && message.status === 'completed')
  return visible.slice(Math.max(0, summary))
}
