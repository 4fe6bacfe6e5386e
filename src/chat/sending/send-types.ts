import type { NewQueueItem } from '../../contract/message-queue'
import type { SendChoice } from '../../config/choices/send-choice'
import type { HistorySubmission } from '../../sessions/drafts/prompt-history'
import type { NewSessionDraft } from '../../sessions/session-ui-store'
import type { RetryFacts, SendAttempt, SendPlace } from './failed-sends'

/** "shell": the text is run as a command in the session's folder. */
export type InputMode = 'normal' | 'shell'

/** Without an objective of its own the message is what the session works towards. */
export type GoalWish = Omit<MessageGoal, 'objective'> & { objective?: string }
export type MessageGoal = NonNullable<NewQueueItem['goal']>

export type SendAttachment = { mimeType: string; dataUrl: string; filename: string }

/** What the agent reads before the message. `synthetic`: the application wrote it, not the user. */
export type AdditionalPart = { text: string; synthetic?: boolean; metadata?: Record<string, unknown>; attachments?: SendAttachment[] }

export type SendProgress = { sessionId: string; directory: string | null; isShown?: boolean; attempt?: SendAttempt }

export type MessageToSend = {
  /** Whom the message is for: a session, or a draft that becomes one. It is refused when the window talks to another server by then. */
  session: SendPlace | NewSessionDraft
  text: string
  choice: SendChoice
  inputMode?: InputMode
  attachments?: readonly SendAttachment[]
  agentMention?: string
  parts?: readonly AdditionalPart[]
  /** The names of skills that the user wants used. */
  skills?: readonly string[]
  /** "steer" delivers into the running turn. */
  delivery?: 'steer'
  /** Recorded when the message goes out. */
  historySubmissions?: HistorySubmission[]
  retry?: RetryFacts
  /** Told when the session is known, when the message shows in it, and just before it leaves. */
  onProgress?(progress: SendProgress): void
}
