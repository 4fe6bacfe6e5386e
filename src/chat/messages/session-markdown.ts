/*
 * Turns the records of a session into one Markdown text. Each writer returns blocks, and only the
 * entry point joins them with blank lines, so a writer may return an empty string for something
 * that has nothing to show. Messages become a speaker followed by blocks, and successive steps of
 * the same assistant are merged under one heading. Subagent sessions follow their parent's
 * conversation, recursively and one heading level deeper each time. Free text is closed or quoted
 * on the way, so that it can't swallow what comes after it.
 */
import { formatAgentLabel } from '../../config/agent-labels'
import { fenceCode, quoteLines } from '../../lib/markdown-text'
import type { MessageWithParts, PartRecord, ToolPart } from '../../runtime/opencode/records'
import { readSubagentRun } from '../../runtime/opencode/tool-calls/background-reports'
import { firstText } from '../../runtime/opencode/tool-calls/tool-call-readers'
import { parseSyntheticSessionMessage } from '../../sessions/metadata/synthetic-session-report'
import { partsToPlainText } from '../context/plain-text'
import { getToolDisplayInfo } from '../tools/tool-registry'
import { foldSyntheticContextMessages } from '../transcript/turns/fold-context'
import { formatExportTimestamp } from '../../i18n/message-time'
import { translateNow as t } from '../../i18n/translate-now'

/**
 * A tree: each session carries its own records and the sessions below it, which are written after
 * its conversation.
 */
export type ExportedSubSession = { title: string; agent?: string; records: readonly MessageWithParts[]; children: ExportedSubSession[] }

/** A conversation as a document: who said what, each tool call in one line, and below it the sessions of its subagents. */
export function buildSessionMarkdown(
  records: readonly MessageWithParts[],
  title: string | null,
  subSessions: readonly ExportedSubSession[] = [],
): string {
  // Level 2 is the session's name, so its speakers are at 3, as are the names of its own children.
  const children = subSessions.flatMap((child) => writeSubSession(child, 2))
  const blocks = [heading(1, title?.trim() || t('chat.export.session')), ...writeConversation(records, 2), ...children]
  // Empty blocks have to go before joining, else they would leave runs of blank lines.
  return `${blocks.filter(Boolean).join('\n\n')}\n`
}

export function sessionExportFileName(title: string | null): string {
  // Keeps runs of letters, marks and digits of any script: "Fix: Login/Logout" gives
  // "fix-login-logout.md". No title, or one of punctuation alone, has no match and becomes
  // "session".
  const words = (title ?? '').toLowerCase().match(/[\p{L}\p{M}\p{N}]+/gu) ?? ['session']
  // Cut by code points, so a character outside the basic plane isn't split in half. The cut may
  // fall right after a hyphen, which is then dropped.
  return `${Array.from(words.join('-')).slice(0, 60).join('').replace(/-$/, '')}.md`
}

function heading(level: number, text: string): string {
  // Markdown knows six levels, so deeper sessions all stay at the sixth. A line break in a title
  // would end the heading early, hence the single line.
  return `${'#'.repeat(Math.min(level, 6))} ${oneLine(text)}`
}

function oneLine(text: string): string {
  return text.replace(/\s+/g, ' ').trim()
}

function writeSubSession({ title, agent, records, children }: ExportedSubSession, level: number): string[] {
  const name = heading(level, `${t('chat.export.subSession', { title })}${agent ? ` (${agent})` : ''}`)
  // The rule is a block of its own: directly below a line of text, `---` would turn that line into
  // a heading.
  return ['---', name, ...writeConversation(records, level + 1), ...children.flatMap((child) => writeSubSession(child, level + 1))]
}

function writeConversation(records: readonly MessageWithParts[], level: number): string[] {
  let lastSpeaker = ''
  return foldSyntheticContextMessages(records).flatMap((message) => {
    // A message that isn't shown yields an empty array, and with it no speaker.
    const [speaker, ...content] = writeMessage(message)
    const blocks = content.filter(Boolean)
    // Left before the last speaker is updated, so an assistant step without visible content
    // doesn't break an answer in two.
    if (!speaker || blocks.length === 0) return []
    // The steps of one answer are messages of their own, and read as one.
    const goesOn = message.info.role === 'assistant' && speaker === lastSpeaker
    // The agent's name is part of the speaker, so a change of agent starts a new heading. Prompts
    // get their own heading even when two follow each other.
    lastSpeaker = speaker
    return goesOn ? blocks : [heading(level, speaker), `*${formatExportTimestamp(message.info.time.created)}*`, ...blocks]
  })
}

/** The speaker, then what is said. Nothing for a message that the transcript doesn't show either. */
function writeMessage({ info, parts }: MessageWithParts): string[] {
  switch (info.role) {
    case 'user': {
      const files = parts.flatMap((part) =>
        part.type === 'file' ? `- ${t('chat.export.attached', { file: inlineCode(part.filename || part.mime) })}` : [],
      )
      return [t('chat.export.user'), partsToPlainText(parts, { user: true }), files.join('\n')]
    }
    case 'assistant': {
      const speaker = `${t('chat.export.assistant')}${info.agent ? ` (${formatAgentLabel([], info.agent)})` : ''}`
      // Parts keep their order, and an error comes after whatever was said before it.
      return [speaker, ...parts.map(writeAnswerPart), info.error ? quoteLines(t('chat.export.error', { message: info.error.message })) : '']
    }
    case 'shell':
      // Command and output share one block, as in a terminal. Trimming the end removes the line
      // break that a command without output would leave.
      return [t('chat.export.shell'), fenceCode(`$ ${info.command}\n${info.output?.output ?? ''}`.trimEnd(), 'console')]
    case 'compaction':
      return [t('chat.export.summary'), closeOpenFence(info.summary.trim())]
    default: {
      // Other roles are written only if one of the two readers recognizes a report in them.
      const report = readSubagentRun(info) ?? parseSyntheticSessionMessage(info)
      return report ? [t('chat.export.report'), closeOpenFence(report.output.trim())] : []
    }
  }
}

function writeAnswerPart(part: PartRecord): string {
  if (part.type === 'tool') return writeToolCall(part)
  // Other kinds of part, such as reasoning, give an empty string and are filtered out later.
  return part.type === 'text' ? closeOpenFence(part.text.trim()) : ''
}

/**
 * Keyed by the reason a call was halted; a call that failed without one counts as `failed`.
 */
const endings = {
  refused: 'chat.export.notAllowed',
  stopped: 'chat.toolPart.background.stopped',
  failed: 'chat.export.failed',
} as const

function writeToolCall({ tool, state }: ToolPart): string {
  const subject = oneLine(firstText(state.input, 'command', 'pattern', 'path', 'filePath', 'url', 'query', 'description', 'name') ?? '')
  // An empty subject stays an empty string, so nothing follows the tool's name. One of 200
  // characters is cut to 160 and an ellipsis.
  const shown = subject && ` ${inlineCode(subject.length > 160 ? `${subject.slice(0, 160)}…` : subject)}`
  return `- **${getToolDisplayInfo(tool).displayName}**${shown}${state.status === 'error' ? ` (${t(endings[state.halt ?? 'failed'])})` : ''}`
}

function inlineCode(text: string): string {
  // The delimiter must be longer than any run of backticks inside: a text with two in a row gets
  // three around it. The spaces then keep a backtick at either edge apart from the delimiter, and
  // Markdown removes them when drawing.
  const marks = '`'.repeat(Math.max(0, ...(text.match(/`+/g) ?? []).map((run) => run.length)) + 1)
  return marks.length > 1 ? `${marks} ${text} ${marks}` : `\`${text}\``
}

/** An answer that was stopped within code would make code of the rest of the document. */
function closeOpenFence(text: string): string {
  // Holds the marks of the fence that is open at this point, or nothing between fences.
  let open = ''
  for (const [, marks = '', rest = ''] of text.matchAll(/^ {0,3}(`{3,}|~{3,})(.*)$/gm)) {
    // A line with backticks after its marks is inline code and opens nothing. A fence is closed
    // only by the same sign, at least as long and with nothing behind it: after three backticks,
    // three tildes are content, while four backticks close.
    if (!open && !rest.includes('`')) open = marks
    else if (open && marks.startsWith(open) && !rest.trim()) open = ''
  }
  // The opening marks are repeated, so the added fence fits its kind and length.
  return open ? `${text}\n${open}` : text
}
