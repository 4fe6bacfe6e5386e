import { type ObligatoryMessage, readContextObligatoryMessages } from '../../sync/messages/obligatory-messages'
import { withMorvalenMetadata } from '../../sync/morvalen-metadata'
import { updateSessionMetadata } from './session-metadata'

/** A pinned message stays in the agent's context when the conversation is compacted. Rejects when the server refuses. */
export async function setMessageContextPin(sessionId: string, directory: string | null, message: ObligatoryMessage, pinned: boolean) {
  await updateSessionMetadata(sessionId, directory, (metadata) => {
    const others = readContextObligatoryMessages({ metadata }).filter(({ id }) => id !== message.id)
    const pins = pinned ? [...others, message] : others
    return withMorvalenMetadata(metadata, { context_obligatory_messages: pins.length > 0 ? pins : undefined })
  })
}
