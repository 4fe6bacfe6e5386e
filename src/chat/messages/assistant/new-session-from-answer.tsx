/*
 * Connects the fork dialog to `startFromAnswer`: the dialog collects the choices, and this
 * component holds the submitting state and reports a failure.
 */
import { useState } from 'react'
import { getDirectoryForSession } from '../../../sessions/directories/session-directory'
import { ForkSessionDialog } from '../../sending/fork-session-dialog'
import { showActionFailure } from '../../sending/action-failure'
import { startFromAnswer, type ForkSessionChoices } from '../../outbox/start-from-answer'
import type { ChatDialogProps } from '../../tools/dialog/chat-dialog'

type NewSessionFromAnswerProps = ChatDialogProps & { sessionId: string; text: string }

/** Asks how a new session should begin with this answer, and starts it. */
export function NewSessionFromAnswer({ open, onOpenChange, sessionId, text }: NewSessionFromAnswerProps) {
  const [isSubmitting, setSubmitting] = useState(false)
  const directory = getDirectoryForSession(sessionId)
  const start = async (choices: ForkSessionChoices) => {
    setSubmitting(true)
    try {
      // The dialog closes after this has succeeded. A failure skips the closing, so the dialog
      // stays open beneath the message.
      await startFromAnswer({ sessionId, text, directory }, choices)
      onOpenChange(false)
    } catch (error) {
      showActionFailure('chat.messageBody.toast.newSessionFailed', error)
    } finally {
      // Runs after success and failure alike; otherwise the dialog would remain in its submitting
      // state after an error.
      setSubmitting(false)
    }
  }
  return (
    <ForkSessionDialog
      open={open}
      onOpenChange={onOpenChange}
      projectDirectory={directory}
      sourceSessionId={sessionId}
      submitting={isSubmitting}
      onConfirm={(choices) => void start(choices)}
    />
  )
}
