import type { HistorySubmission } from '../../sessions/drafts/prompt-history'
import type { NewSessionDraft } from '../../sessions/session-ui-store'
import type { RetryFacts, SendAttempt } from './failed-sends'

/** "shell": the text is run as a command in the session's folder. */
export type InputMode = 'normal' | 'shell'

export type SendAttachment = { mimeType: string; dataUrl: string; filename: string }

/** What the agent reads before the message. `synthetic`: the application wrote it, not the user. */
export type AdditionalPart = { text: string; synthetic?: boolean; metadata?: Record<string, unknown>; attachments?: SendAttachment[] }

export type SendChoice = { providerID: string; modelID: string; agent?: string; variant?: string }

export type SendSkills = { names: string[]; instructionFor: (names: string[]) => string | null | undefined }

/** Where a message goes, whether the transcript shows it, and once it leaves, under which ids. */
export type SendProgress = { sessionId: string; directory: string | null; isShown?: boolean; attempt?: SendAttempt }

export type SendOptions = {
  /** The send is refused when the window talks to another server. */
  target?: { runtimeKey: string; sessionId: string; directory: string }
  sessionId?: string
  directory?: string
  /** The draft that becomes the session, in place of the one on screen. */
  draftSnapshot?: NewSessionDraft
  /** "steer" delivers into the running turn. */
  delivery?: 'steer'
  /** The choice is the window's own, and not one that a chat beside it has for itself. */
  isWindowChoice?: boolean
  /** Recorded when the message goes out. */
  historySubmissions?: HistorySubmission[]
  skills?: SendSkills
  retry?: RetryFacts
  /** Told when the session is known, when the message shows in it, and just before it leaves. */
  onProgress?(progress: SendProgress): void
}
