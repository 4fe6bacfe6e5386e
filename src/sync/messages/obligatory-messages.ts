/*
 * Turns the message list in a session's metadata into checked, ordered entries; no session, or a
 * value that is not an array, gives an empty list.
 */
import { z } from 'zod'
import type { SessionRecord } from '../../runtime/opencode/records'
import { readMorvalenMetadata } from '../morvalen-metadata'
import { compareIds } from './message-order'

const obligatoryMessage = z.object({ id: z.string(), createdAt: z.number(), role: z.enum(['user', 'assistant']) })
export type ObligatoryMessage = z.output<typeof obligatoryMessage>

/** The messages that stay in the agent's context when the conversation is compacted, oldest first. */
export function readContextObligatoryMessages(session: Pick<SessionRecord, 'metadata'> | null | undefined): ObligatoryMessage[] {
  const entries: unknown = session && readMorvalenMetadata(session).context_obligatory_messages
  if (!Array.isArray(entries)) return []
  // An entry that fails the schema has no data and drops out alone. Equal creation times are
  // ordered by id.
  return entries
    .flatMap((entry) => obligatoryMessage.safeParse(entry).data ?? [])
    .sort((one, other) => one.createdAt - other.createdAt || compareIds(one.id, other.id))
}
