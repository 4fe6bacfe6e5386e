/*
 * Replays OpenCode events into a map from message id to message and parts. The map is changed in
 * place, event by event in the order given, and objects out of the events are stored uncopied and
 * written to by later events, so a list that was applied once may no longer hold its first values.
 * A message has to be there before its patches, parts and tool transitions, else these throw. The
 * order of the map's entries matters, too: the newest compaction is found by it.
 */
import type { OpenCodeEvent, ToolTransition } from './events'
import type { MessageRecord, PartRecord, ToolPart, ToolState } from './records'

// The least that a store must do with events to hold a session's messages.

export type History = Map<string, { message: MessageRecord; parts: PartRecord[] }>

export function applyToHistory(history: History, events: readonly OpenCodeEvent[]): void {
  for (const event of events) apply(history, event)
}

function apply(history: History, event: OpenCodeEvent): void {
  switch (event.type) {
    case 'message.updated': {
      const { info } = event.properties
      const running = lastCompaction(history)
      // The end of a compaction may come under another id than its start. It takes over the id and
      // time of the last compaction held: with "c1" held, a finished "c2" is stored as "c1" and no
      // second entry appears.
      const isEnd = info.role === 'compaction' && info.status !== 'running' && running !== undefined
      const message = isEnd ? { ...info, id: running.id, time: running.time } : info
      // Parts gathered so far survive a new version of their message, and setting a known key
      // leaves the entry at its place in the map.
      history.set(message.id, { message, parts: history.get(message.id)?.parts ?? [] })
      return
    }
    case 'message.removed':
      history.delete(event.properties.messageID)
      return
    case 'message.compaction.delta': {
      const message = lastCompaction(history)
      // Without a compaction in the map the delta is dropped silently, unlike a delta for an
      // unknown part, which throws.
      if (message?.role === 'compaction') message.summary += event.properties.delta
      return
    }
    case 'message.patched': {
      const {
        messageID,
        patch: { shell, snapshot, retry, time, ...fields },
      } = event.properties
      // A shell message can also be addressed by its shell: "shell:a" finds the one whose shellID
      // is "a" when no entry has that id.
      const entry =
        history.get(messageID) ??
        [...history.values()].find(({ message }) => {
          return message.role === 'shell' && messageID === `shell:${message.shellID}`
        })
      if (!entry) throw new Error(`no message ${messageID}`)
      // The shell's fields land directly on the message. Times are merged, so that a patch with
      // only an end keeps the time of creation.
      Object.assign(entry.message, fields, shell, { time: { ...entry.message.time, ...time } })
      if (entry.message.role !== 'assistant') return
      if (snapshot) entry.message.snapshot = { ...entry.message.snapshot, ...snapshot }
      // Three cases: an object sets the retry, null removes it, and a patch without one leaves it
      // as it was.
      if (retry) entry.message.retry = retry
      if (retry === null) delete entry.message.retry
      return
    }
    case 'message.parts.replaced':
      entryOf(history, event.properties.messageID).parts = event.properties.parts
      return
    case 'message.part.updated': {
      const { part } = event.properties
      const { parts } = entryOf(history, part.messageID)
      const index = parts.findIndex(({ id }) => id === part.id)
      // A known part is replaced at its index, so the order of parts stays that of their first
      // arrival.
      if (index < 0) parts.push(part)
      else parts[index] = mergeTime(parts[index]!, part)
      return
    }
    case 'message.part.delta': {
      const { messageID, partID, field, delta } = event.properties
      const part = entryOf(history, messageID).parts.find(({ id }) => id === partID)
      // Raw input grows only while the call is pending. Once it has been called, the state has no
      // raw text and such a delta throws.
      if (field === 'raw' && part?.type === 'tool' && part.state.status === 'pending') part.state.raw += delta
      else if (field === 'text' && (part?.type === 'text' || part?.type === 'reasoning')) part.text += delta
      else throw new Error(`no ${field} in part ${partID}`)
      return
    }
    case 'message.tool.transition': {
      const { messageID, partID, transition } = event.properties
      const part = entryOf(history, messageID).parts.find((one): one is ToolPart => one.id === partID)
      if (!part) throw new Error(`no part ${partID}`)
      // Tested by key, so that a transition that doesn't mention it leaves the part's value alone.
      if ('executed' in transition) part.executed = transition.executed
      part.state = nextState(part.state, transition)
    }
  }
}

function nextState(state: ToolState, transition: ToolTransition): ToolState {
  // Only a running call hands its metadata on to its end. Metadata in the result itself wins, as
  // it is spread later.
  const metadata = state.status === 'running' ? state.metadata : undefined
  switch (transition.kind) {
    case 'input':
      return { status: 'pending', input: {}, raw: transition.raw }
    case 'called':
      return { status: 'running', input: transition.input, time: { start: transition.start } }
    case 'progress':
      // Progress replaces the metadata as a whole; nothing of the earlier progress is merged in.
      return { ...state, metadata: transition.metadata } as ToolState
    default: {
      const { kind, executed: _executed, end, ...result } = transition
      // A call that ends without having run gets its end as start, too: ending at 9 gives 9 to 9,
      // while one running since 4 gives 4 to 9.
      const start = state.status === 'running' ? state.time.start : end
      const status = kind === 'success' ? 'completed' : 'error'
      return { status, input: state.input, ...(metadata && { metadata }), ...result, time: { start, end } } as ToolState
    }
  }
}

/**
 * Keeps times that the new version leaves out: held { start: 1 } and new { end: 5 } give both.
 * Where both name a time, the new one wins.
 */
function mergeTime(held: PartRecord, part: PartRecord): PartRecord {
  return 'time' in held && 'time' in part ? { ...part, time: { ...held.time, ...part.time } } : part
}

function lastCompaction(history: History): MessageRecord | undefined {
  return [...history.values()].findLast(({ message }) => message.role === 'compaction')?.message
}

function entryOf(history: History, messageID: string) {
  const entry = history.get(messageID)
  if (!entry) throw new Error(`no message ${messageID}`)
  return entry
}

/** Texts have no times of their own in the history: there they get those of their message. */
export function withoutTextTimes(history: History) {
  // Builds new text parts and leaves the history untouched. The key stays with the value
  // undefined, which toEqual treats like a missing one.
  return [...history.values()].map(({ message, parts }) => {
    return { message, parts: parts.map((part) => (part.type === 'text' ? { ...part, time: undefined } : part)) }
  })
}
