import type { AssistantMessage, MessageRecord, MessageWithParts, SyntheticMessage, UserMessage } from '../../runtime/opencode/records'
import { isContextMessage, readPrompt } from '../sending/prompt-messages'

/** A question of the user, what was attached to it, and the agent's answer. */
export type TitleTurn = {
  user: MessageWithParts & { info: UserMessage }
  context: SyntheticMessage[]
  assistant: MessageWithParts & { info: AssistantMessage }
}

const wantedTurns = 3

/** The last finished turns, the oldest first. What was reverted does not count. */
export function collectTitleTurns(records: readonly MessageWithParts[], revertMessageID: string | undefined): TitleTurn[] {
  const end = revertMessageID ? records.findIndex(({ info }) => info.id === revertMessageID) : records.length
  const turns: TitleTurn[] = []
  let context: SyntheticMessage[] = []
  let open: (Pick<TitleTurn, 'user' | 'context'> & Partial<TitleTurn>) | null = null
  const close = () => {
    if (open?.assistant && isFinished(open as TitleTurn)) turns.push(open as TitleTurn)
  }
  for (const { info, parts } of records.slice(0, Math.max(0, end))) {
    if (isContext(info)) context.push(info)
    else if (info.role === 'user') {
      close()
      open = { user: { info, parts }, context }
      context = []
    } else if (info.role === 'assistant' && open) open.assistant = { info, parts }
  }
  close()
  return turns.slice(-wantedTurns)
}

export function hasEnoughTurns(turns: readonly TitleTurn[]): boolean {
  return turns.length >= wantedTurns
}

function isContext(message: MessageRecord): message is SyntheticMessage {
  return isContextMessage(message)
}

function isFinished({ user, context, assistant }: TitleTurn): boolean {
  const { finish, error, time } = assistant.info
  const isAnswered = finish === 'stop' && time.completed !== undefined && !error && readPrompt(assistant.parts).text !== ''
  return isAnswered && (context.length > 0 || readPrompt(user.parts).text !== '')
}

// ---- for the model

/** Characters of one text: what a conversation is about shows at its beginning. */
const longestText = 4_000

export function writeTranscript(turns: readonly TitleTurn[]): string {
  return turns
    .map(({ user, context, assistant }) =>
      [
        ...context.map(({ text }) => `**Attached:** ${shorten(text)}`),
        `**User:** ${shorten(readPrompt(user.parts).text)}`,
        `**Assistant:** ${shorten(readPrompt(assistant.parts).text)}`,
      ].join('\n\n'),
    )
    .join('\n\n')
}

function shorten(text: string): string {
  return text.length > longestText ? `${text.slice(0, longestText)} …` : text
}

const longestTitle = 100

/** The answer's first line of text, without what models like to put around it. Null when there is none. */
export function readTitle(answer: unknown): string | null {
  const lines = typeof answer === 'string' ? answer.split('\n') : []
  const titles = lines.map((line) =>
    line
      .replace(/^[\s"'`*#]+|[\s"'`*]+$/g, '')
      .replace(/^title:\s*/i, '')
      .trim(),
  )
  return titles.find(Boolean)?.slice(0, longestTitle) ?? null
}
