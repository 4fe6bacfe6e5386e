import type { RefObject } from 'react'
import type { SendChoice } from '../../config/choices/send-choice'
import type { ContentPlace } from '../../sessions/drafts/content-place'
import type { QueueTarget } from '../../sessions/queue/message-queue-store'
import type { NewSessionDraft } from '../../sessions/session-ui-store'
import type { ComposerEditorHandle } from '../../kit/editor/editor-types'

/** Whom a composer writes to at one moment. A send keeps the one it began with. */
export type ComposerTarget = ContentPlace & {
  runtimeKey: string
  /** The session of the chat, also while a side question is written; null in a draft. */
  sessionId: string | null
  /** Where commands and skills are looked up. */
  directory: string
  /** What mentioned paths are relative to; in the draft of a chat that is the active project. */
  mentionDirectory: string
  /** The composer belongs to a chat beside the main one. */
  isPinned: boolean
  /** The opening of the draft that is shown. */
  draftId: number | null
  /** Null in a draft, and for side questions. */
  queueTarget: QueueTarget | null
  /** The session's side conversation; it has no session before its first question. */
  side: { place: ContentPlace; sessionId: string | null; isActive: boolean } | null
  /** The session began as a side conversation. */
  isPromotedSide: boolean
}

/** What the steps of sending and typing need of the view. */
export type Composer = {
  target: ComposerTarget
  editor: RefObject<ComposerEditorHandle | null>
  /** Null while no model is chosen. */
  readChoice(): SendChoice | null
  /** Answers whether the readback took the message. */
  offerToReadback(text: string, force: boolean): boolean
  /**
   * A message left the composer: it shrinks, and the transcript goes to its end, where the message is. `keepsPlace`: it isn't there yet.
   * `keepsFocus`: the user writes elsewhere by then.
   */
  onSent(options?: { keepsFocus?: boolean; keepsPlace?: boolean }): void
  openTimeline(): void
  /** The draft that it was for, when the window shows something else by now. */
  leftDraft?: NewSessionDraft
  /** The agent has asked something since the user sent: the message is no answer to that. */
  keepsRequests?: boolean
  /** The user has sent a while ago: what is being written in a comment field since belongs to the next message. */
  leavesOpenComments?: boolean
}

export type ComposerSendRequest = {
  /** Sends what is queued, and nothing of the composer. */
  queuedOnly?: boolean
  queuedMessageId?: string
  delivery?: 'steer'
  /** Even if the agent turns out to be at work. */
  isAtOnce?: boolean
  /** Goes out in place of the composer's text, which stays. */
  presetText?: string
  /** The composer's text goes out behind the preset one, as if that had been typed before it. */
  takesWords?: boolean
  /** Nothing of the composer goes along, neither words nor files. */
  isAlone?: boolean
  /** "force": even while it is switched off. */
  readback?: 'force' | 'skip'
}
