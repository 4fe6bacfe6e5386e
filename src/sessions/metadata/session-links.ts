import type { MorvalenMetadata } from '../../contract/sessions'
import { opencodeClient } from '../../runtime/opencode/client'
import type { SessionRecord } from '../../runtime/opencode/records'
import { readMorvalenMetadata, withMorvalenMetadata } from './morvalen-metadata'
import { updateSessionMetadata } from './session-metadata'
import { isRuntimeChanged } from '../operations/session-server'

/** A review or side conversation belongs to another session, or this one has such a session of its own. */
export function hasLinkedSessions(session: SessionRecord): boolean {
  const { originalSessionID, reviewSessionID, btwSessionID } = readMorvalenMetadata(session)
  return Boolean(originalSessionID || reviewSessionID || btwSessionID)
}

type Options = { directory: string | null; runtimeKey: string; deleteSession(sessionId: string): Promise<unknown> }

/**
 * Before a session goes: the session that it belongs to forgets it, and its own side conversation is deleted. A failure
 * stops nothing.
 */
export async function clearLinkedSessionsBeforeRemoval(sessionId: string, options: Options): Promise<void> {
  const { directory, runtimeKey, deleteSession } = options
  if (isRuntimeChanged(runtimeKey)) return
  const session = await opencodeClient.getSession(sessionId, directory).catch(() => null)
  if (!session || isRuntimeChanged(runtimeKey)) return

  const { kind, originalSessionID, btwSessionID } = readMorvalenMetadata(session)
  const link = kind === 'review' ? 'reviewSessionID' : kind === 'btw' ? 'btwSessionID' : null
  if (link && originalSessionID) await forgetLink(originalSessionID, { link, sessionId, runtimeKey })
  else if (btwSessionID) {
    try {
      await deleteSession(btwSessionID)
    } catch (error) {
      console.warn('[session-actions] failed to delete btw fork before parent delete', error)
    }
  }
}

type Link = { link: 'reviewSessionID' | 'btwSessionID'; sessionId: string; runtimeKey: string }

async function forgetLink(originalSessionId: string, { link, sessionId, runtimeKey }: Link): Promise<void> {
  const forget = (metadata: Record<string, unknown>) => {
    const isNamed = readMorvalenMetadata({ metadata })[link] === sessionId
    return isNamed ? withMorvalenMetadata(metadata, { [link]: undefined } satisfies Partial<MorvalenMetadata>) : metadata
  }
  try {
    await updateSessionMetadata(originalSessionId, null, forget, runtimeKey)
  } catch (error) {
    if (error instanceof Error && /not found/i.test(error.message)) return
    console.warn('[session-actions] linked-session metadata cleanup failed before delete', error)
  }
}
