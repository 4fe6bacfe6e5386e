import { newGoalPatch } from '../../contract/session-goals'
import { translateNow } from '../../i18n/translate-now'
import { pause } from '../../lib/pause'
import { randomId } from '../../lib/random-id'
import { opencodeClient } from '../../runtime/opencode/client'
import { isTransientNetworkError } from '../../runtime/opencode/errors'
import { describeFailure } from '../../sessions/describe-failure'
import type { DraftIdentity } from '../../sessions/drafts/composer-drafts'
import { keepObjective } from '../../sessions/metadata/goal-objective'
import { readSessionGoal } from '../../sessions/metadata/session-goal'
import { patchSessionMetadata } from '../../sessions/operations/session-server'
import { whenOpenCodeAnswers } from '../../sessions/sending/await-connection'
import { toast } from '../../ui/toast'
import type { MessageGoal } from '../sending/send-types'
import type { OutgoingMessage } from './outbox'

/** In milliseconds. */
const askingInterval = 1_000

/**
 * Once the message has arrived: one that was refused leaves no goal behind. Never rejects, or the message would come back.
 * `isSecondTry`: an earlier page may have begun it, and it may even have ended since.
 */
export async function beginGoal(
  { target: { identity }, attempt }: Pick<OutgoingMessage, 'target' | 'attempt'>,
  goal: MessageGoal,
  isSecondTry = false,
): Promise<void> {
  const { sessionId, directory } = identity
  if (!sessionId) return
  // A command's own message has an id that nobody knows here. What the agent is told of the goal stands right before it.
  const beginning = attempt?.messageId ?? attempt?.context.at(-1)?.id
  // The same in each try.
  const id = beginning ?? randomId()
  const isThere = () => hasGoal({ ...identity, sessionId }, id).catch(() => false)
  if (isSecondTry && (await isThere())) return
  try {
    const objective = await keepObjective(sessionId, directory, goal.objective)
    const patch = newGoalPatch({
      ...goal,
      id,
      objective,
      lastAccountedMessageID: beginning,
      promptId: goal.isCut && attempt?.messageId,
    })
    await patchSessionMetadata(sessionId, { morvalen: { goal: patch } }, directory)
  } catch (error) {
    // Only the answer may have been lost.
    if (await isThere()) return
    toast.error(translateNow('chat.outbox.goalFailed'), { description: describeFailure(error) })
  }
}

/** Asks once the server can be reached again, however long that takes: a phone that wakes has no network yet. */
async function hasGoal({ runtimeKey, sessionId, directory }: DraftIdentity & { sessionId: string }, goalId: string): Promise<boolean> {
  for (;;) {
    await whenOpenCodeAnswers(runtimeKey)
    try {
      return readSessionGoal(await opencodeClient.getSession(sessionId, directory))?.id === goalId
    } catch (error) {
      if (!isTransientNetworkError(error)) throw error
    }
    await pause(askingInterval)
  }
}
