import { isConversationRole } from '../../../runtime/opencode/message-roles'
import type { MessageRecord, MessageWithParts } from '../../../runtime/opencode/records'
import { readSubagentRun } from '../../../runtime/opencode/tool-calls/background-reports'
import { parseSyntheticSessionMessage } from '../../../sessions/metadata/synthetic-session-report'

/** No part of the conversation, but it gets a row: a compaction, a command of the user, a report of work done elsewhere. */
function isSpecialMessage(info: MessageRecord): boolean {
  if (info.role === 'compaction' || info.role === 'shell') return true
  return readSubagentRun(info) !== undefined || parseSyntheticSessionMessage(info) !== null
}

/** Notes to the agent and records of switches: never shown by themselves. */
export function hasHiddenRole(info: MessageRecord): boolean {
  return !isConversationRole(info.role) && !isSpecialMessage(info)
}

/** A message of the user in which there is nothing to see. */
export function isHiddenUserMessage({ info, parts }: MessageWithParts): boolean {
  return info.role === 'user' && parts.every((part) => part.type === 'text' && !part.metadata && part.text.trim() === '')
}

/** An answer that the agent is still writing, or never finished. */
export function isOpenAnswer({ info }: MessageWithParts): boolean {
  return info.role === 'assistant' && info.time.completed === undefined
}

/**
 * The agent does not only answer prompts: it goes on after a compaction, and wakes up when work in the background ends. What
 * it then writes belongs below that message, in a turn of its own. The tracker is told every message in order, and answers for
 * each the index of the earlier one that must open a turn right before it, or -1.
 */
export function createHiddenParentTracker(): (message: MessageWithParts, index: number) => number {
  let parent = -1
  let isParentShown = false
  let isAnswerOver = true
  return ({ info }, index) => {
    if (isConversationRole(info.role)) {
      const named = info.role === 'assistant' ? parent : -1
      parent = -1
      isParentShown = false
      isAnswerOver = info.role === 'assistant' && (info.finish === 'stop' || info.error !== undefined)
      return named
    }
    const isShown = isSpecialMessage(info)
    // A note in the middle of a run does not cut it in two.
    if (isShown || (isAnswerOver && !isParentShown)) parent = index
    isParentShown ||= isShown
    return -1
  }
}
