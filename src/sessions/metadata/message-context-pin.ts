import { oneAtATime } from '../../lib/in-turn'
import { getRuntimeKey } from '../../runtime/endpoint'
import { type ObligatoryMessage, readContextObligatoryMessages } from '../../sync/messages/obligatory-messages'
import { withMorvalenMetadata } from '../../sync/morvalen-metadata'
import { updateSessionMetadata } from './session-metadata'

/** They are written as one list, in which a pin that is still on its way would be missing. */
const inTurn = oneAtATime()

/** A pinned message stays in the agent's context when the conversation is compacted. Rejects when the server refuses. */
export async function setMessageContextPin(sessionId: string, directory: string | null, message: ObligatoryMessage, pinned: boolean) {
  const update = (metadata: Record<string, unknown>) => {
    const others = readContextObligatoryMessages({ metadata }).filter(({ id }) => id !== message.id)
    const pins = pinned ? [...others, message] : others
    return withMorvalenMetadata(metadata, { context_obligatory_messages: pins.length > 0 ? pins : undefined })
  }
  const runtimeKey = getRuntimeKey()
  await inTurn(() => updateSessionMetadata(sessionId, directory, update, runtimeKey))
}
