/*
 * Turns the parts of an answer into a translated phrase, and finds the answer and model that a
 * status belongs to. A question to the user comes first, then the last unfinished part, then a
 * generic phrase. Tools get their phrase through two tables, of which the first also tells one
 * call from several.
 */
import type { Translate } from '../../../i18n/translate'
import { isShellTool, isSubagentTool, normalizeToolName } from '../../../lib/tool-names'
import type { MessageRecord, PartRecord, SessionRecord, ToolPart } from '../../../runtime/opencode/records'
import { getHtmlQuestionCardState } from '../../../runtime/opencode/tool-calls/html-question-card'
import { isFinishedToolStatus } from '../../../runtime/opencode/tool-calls/tool-call-readers'
import { getToolDisplayInfo } from '../../tools/tool-registry'

export type MessageActivity = {
  /** Follows "is": "thinking". */
  statusText: string
  /** No part is being written, so there is nothing particular to say. */
  isGenericStatus: boolean
  /** A page of the agent has asked the user something. */
  isWaitingForUser: boolean
  /**
   * True while a shell or subagent tool has the status `running`, even if the phrase is about
   * another part.
   */
  canBackground: boolean
}

/**
 * Tools that share a word are counted together, and each word here also needs a translation key
 * that ends in `Many`.
 */
const countedActivities = {
  edit: 'editing',
  patch: 'editing',
  write: 'editing',
  read: 'reading',
  shell: 'running',
  subagent: 'delegating',
} as const
const plainActivities = {
  grep: 'searching',
  glob: 'searching',
  websearch: 'researching',
  codesearch: 'researching',
  webfetch: 'fetching',
  execute: 'scripting',
  morvalen_render: 'drawing',
  todo: 'planning',
} as const

/** What the agent is doing, by the last part of its answer that has not ended. */
export function describeMessageActivity(parts: readonly PartRecord[], t: Translate): MessageActivity {
  const tools = parts.filter((part) => part.type === 'tool')
  // Stricter than `isActivePart`, which takes in any tool status that isn't finished.
  const canBackground = tools.some(({ tool, state }) => state.status === 'running' && (isShellTool(tool) || isSubagentTool(tool)))
  const isWaitingForUser = tools.some(({ tool, state }) => getHtmlQuestionCardState(tool, state)?.ask.kind === 'waiting')
  if (isWaitingForUser) return { statusText: t('chat.statusRow.activity.asking'), isGenericStatus: false, isWaitingForUser, canBackground }
  const active = parts.findLast(isActivePart)
  const statusText =
    active?.type === 'tool'
      ? describeTool(active, tools, t)
      : t(`chat.statusRow.activity.${!active ? 'working' : active.type === 'reasoning' ? 'thinking' : 'composing'}`)
  return { statusText, isGenericStatus: !active, isWaitingForUser, canBackground }
}

function isActivePart(part: PartRecord): boolean {
  if (part.type === 'tool') return !isFinishedToolStatus(part.state.status)
  if (part.type === 'reasoning') return part.time.end === undefined
  // Text that is still blank doesn't count as composing, so an earlier open part or the generic
  // phrase shows instead. Other kinds of part are never active.
  return part.type === 'text' && part.time.end === undefined && /\S/.test(part.text)
}

function lookUp<Table extends object>(table: Table, tool: string): Table[keyof Table] | undefined {
  const name = normalizeToolName(tool)
  // `hasOwn` keeps a tool named like an inherited property, such as `constructor`, from finding
  // something that isn't an entry.
  return Object.hasOwn(table, name) ? table[name as keyof Table] : undefined
}

function describeTool({ tool }: ToolPart, tools: readonly ToolPart[], t: Translate): string {
  const counted = lookUp(countedActivities, tool)
  if (counted) {
    // Finished calls count too: after one completed `edit`, a running `write` makes two, which
    // gives `editingMany`.
    const count = tools.filter((other) => lookUp(countedActivities, other.tool) === counted).length
    return t(`chat.statusRow.activity.${counted}${count > 1 ? 'Many' : ''}`)
  }
  const plain = lookUp(plainActivities, tool)
  // A tool in neither table falls back to `using`, with its display name filled in.
  return t(`chat.statusRow.activity.${plain ?? 'using'}`, { tool: getToolDisplayInfo(tool).displayName })
}

export type StatusModel = { providerId: string; modelId: string }

/** The last answer and the model at work. A prompt that came after that answer goes to the session's model. */
export function findStatusAssistant(messages: readonly MessageRecord[], sessionModel: SessionRecord['model']) {
  const answer = messages.findLast((message) => message.role === 'assistant')
  // A completed answer keeps its own model while it is the last message. Once anything follows it,
  // the session's model counts. An unfinished answer keeps its model even with a prompt after it.
  const isOver = !answer || (answer.time.completed !== undefined && messages.at(-1) !== answer)
  const ids = isOver ? [sessionModel?.providerID, sessionModel?.id] : [answer.providerID, answer.modelID]
  const [providerId, modelId] = ids.map((id) => id?.trim())
  // Half a pair is no use: if either id is missing or blank after trimming, the model is null.
  const model: StatusModel | null = providerId && modelId ? { providerId, modelId } : null
  return { assistant: answer ?? null, model }
}
