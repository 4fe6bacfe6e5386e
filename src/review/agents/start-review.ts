/*
 * Starts a review by storing a run with status `running` and phase `waiting_to_start`. Before that
 * it waits for the connection, looks for a reviewer to reuse and reads the original session's
 * messages. No session is created here; a new reviewer gets just an id.
 */
import { createMessageId, createSessionId } from '../../lib/message-id'
import { opencodeClient } from '../../runtime/opencode/client'
import { captureRuntime } from '../../runtime/runtime-guard'
import { awaitOpenCodeConnection } from '../../sessions/sending/await-connection'
import { type AutoReviewRun, upsertRun } from './auto-review-store'
import { findReviewer } from './review-world'

const mostRounds = 5
const messagesPerPage = 30

export type ReviewFlowChoice = Pick<AutoReviewRun, 'choice' | 'generateHandoff' | 'autoReview'>

/** Only writes down what is to be done: the loops of this or another window do it, also after a reload. */
export async function startReviewFlow(originalSessionID: string, directory: string, choice: ReviewFlowChoice): Promise<void> {
  const runtime = captureRuntime()
  await awaitOpenCodeConnection()
  const [reviewer, { items }] = await Promise.all([
    findReviewer(originalSessionID, directory),
    opencodeClient.getSessionMessages(originalSessionID, { limit: messagesPerPage, partShells: true }, directory),
  ])
  // Both answers belong to the runtime captured at the start. If it changed during the wait, no
  // run may be stored.
  runtime.assertCurrent()
  // Undefined when none of the 30 messages is from the user; `lastPrompts` then stays empty.
  const lastPrompt = items.findLast(({ info }) => info.role === 'user')?.info.id
  upsertRun({
    id: createMessageId('review'),
    revision: 0,
    startedAt: Date.now(),
    originalSessionID,
    reviewSessionID: reviewer ?? createSessionId(),
    directory,
    runtimeKey: runtime.runtimeKey,
    ...choice,
    status: 'running',
    phase: 'waiting_to_start',
    iteration: 0,
    maxIterations: mostRounds,
    lastPrompts: { ...(lastPrompt && { original: lastPrompt }) },
  })
}
