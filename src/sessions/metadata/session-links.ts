import type { MorvalenMetadata } from '../../contract/sessions'
import { opencodeClient } from '../../runtime/opencode/client'
import { readMorvalenMetadata, withMorvalenMetadata } from '../../sync/morvalen-metadata'
import { updateSessionMetadata } from './session-metadata'
import { isRuntimeChanged } from '../operations/session-server'

type Options = { directory: string | null; runtimeKey: string; deleteSession(sessionId: string): Promise<unknown> }

/**
 * Reads, while a session still exists, which others it is linked to. When it is gone, the answered function lets the session
 * that it belonged to forget it, and deletes its own side conversation. Neither of them fails.
 */
export async function readSessionLinks(sessionId: string, options: Options): Promise<() => Promise<void>> {
  const { directory, runtimeKey, deleteSession } = options
  const session = await opencodeClient.getSession(sessionId, directory).catch(() => null)
  const { kind, originalSessionID, btwSessionID } = readMorvalenMetadata(session)
  const link = kind === 'review' ? 'reviewSessionID' : kind === 'btw' ? 'btwSessionID' : null
  return async () => {
    if (isRuntimeChanged(runtimeKey)) return
    if (link && originalSessionID) await forgetLink(originalSessionID, { link, sessionId, runtimeKey })
    else if (btwSessionID) await deleteSession(btwSessionID)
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
    console.warn('[session-actions] linked-session metadata cleanup failed', error)
  }
}
