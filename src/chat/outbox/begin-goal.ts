import { newGoalPatch } from '../../contract/session-goals'
import { translateNow } from '../../i18n/translate-now'
import { randomId } from '../../lib/random-id'
import { describeFailure } from '../../sessions/describe-failure'
import { keepObjective } from '../../sessions/metadata/goal-objective'
import { patchSessionMetadata } from '../../sessions/operations/session-server'
import { toast } from '../../ui/toast'
import type { MessageGoal } from '../sending/send-types'
import type { OutgoingMessage } from './outbox'

/** Once the message has arrived: one that was refused leaves no goal behind. Never rejects, or the message would come back. */
export async function beginGoal(
  { target: { identity }, attempt }: Pick<OutgoingMessage, 'target' | 'attempt'>,
  goal: MessageGoal,
): Promise<void> {
  const { sessionId, directory } = identity
  if (!sessionId) return
  try {
    const objective = await keepObjective(sessionId, directory, goal.objective)
    const patch = newGoalPatch({
      ...goal,
      id: randomId(),
      objective,
      lastAccountedMessageID: attempt?.messageId,
      promptId: goal.isCut && attempt?.messageId,
    })
    await patchSessionMetadata(sessionId, { morvalen: { goal: patch } }, directory)
  } catch (error) {
    toast.error(translateNow('chat.outbox.goalFailed'), { description: describeFailure(error) })
  }
}
