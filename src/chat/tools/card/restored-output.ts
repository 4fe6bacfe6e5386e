/*
 * Fetches a tool output that was dropped from memory and puts the whole part back into the child
 * store. The hook does not hand the output over: success shows in the store, where the part no
 * longer counts as dropped and the state turns 'whole'. Requests for the same part share one
 * promise, so several cards cause a single fetch.
 */
import { useEffect, useState } from 'react'
import { opencodeClient } from '../../../runtime/opencode/client'
import type { ToolPart } from '../../../runtime/opencode/records'
import { getCompactedOutputInfo } from '../../../runtime/opencode/tool-calls/finished-tool-output'
import { captureRuntime } from '../../../runtime/runtime-guard'
import { findSessionChildStoreDirectory } from '../../../sessions/lists/child-store-sessions'
import type { ChildStoreRegistry } from '../../../sync/directories/child-store-registry'
import { useSyncContext } from '../../../sync/sync-context'

export type RestoredOutputState = { status: 'whole' } | { status: 'loading'; showProgress: boolean } | { status: 'failed'; retry(): void }

/**
 * In milliseconds. A load that settles sooner never reports progress, which spares a brief
 * flicker.
 */
const slowAfter = 200

/** Long outputs are dropped from memory. While `enabled`, this brings that of the part back. */
export function useRestoredToolOutput(part: ToolPart, enabled: boolean): RestoredOutputState {
  const { childStores } = useSyncContext()
  const { sessionID, messageID, id: partID } = part
  const isDropped = getCompactedOutputInfo(part) !== null
  const [attempt, setAttempt] = useState(0)
  const [stage, setStage] = useState<'asked' | 'slow' | 'over'>('asked')

  // The attempt count is not read inside; it is a dependency only so that a retry runs the effect
  // again. The cleanup sets the stage back to 'asked', so a retry or another part does not start
  // out as failed.
  useEffect(() => {
    if (!enabled || !isDropped) return undefined
    let isCurrent = true
    const timer = setTimeout(() => setStage('slow'), slowAfter)
    // Runs after success and failure alike. If the part is still dropped once the stage is 'over',
    // the hook reports 'failed'; after success isDropped is false and the stage no longer matters.
    const finish = () => {
      clearTimeout(timer)
      if (isCurrent) setStage('over')
    }
    const directory = findSessionChildStoreDirectory(sessionID)
    if (directory) loadWholePart(childStores, { directory, sessionID, messageID, partID }).then(finish, finish)
    else finish()
    return () => {
      isCurrent = false
      clearTimeout(timer)
      setStage('asked')
    }
  }, [enabled, isDropped, childStores, sessionID, messageID, partID, attempt])

  if (!isDropped) return { status: 'whole' }
  if (stage === 'over') return { status: 'failed', retry: () => setAttempt(attempt + 1) }
  return { status: 'loading', showProgress: stage === 'slow' }
}

/**
 * Holds only loads under way. Each entry goes when its load settles, so a retry after a failure
 * asks anew.
 */
const loads = new Map<string, Promise<void>>()

type PartPlace = { directory: string; sessionID: string; messageID: string; partID: string }

function loadWholePart(childStores: ChildStoreRegistry, { directory, sessionID, messageID, partID }: PartPlace): Promise<void> {
  const runtime = captureRuntime()
  const key = [runtime.runtimeKey, directory, sessionID, messageID, partID].join('\0')
  async function load(): Promise<void> {
    const message = await opencodeClient.getSessionMessage(sessionID, messageID, directory)
    const whole = message.parts.find(({ id }) => id === partID)
    // The runtime may have changed during the request, and an answer from the former one must not
    // reach the present store. Returning quietly leaves the part dropped, which the hook then
    // shows as failed. A message the store does not hold is not added either.
    if (!whole || !runtime.isCurrent()) return
    // The rest of the message may still be written, and events go on from what is held of it.
    childStores
      .ensureChild(directory, { bootstrap: false })
      .setState(({ part }) =>
        part[messageID] ? { part: { ...part, [messageID]: part[messageID].map((held) => (held.id === partID ? whole : held)) } } : {},
      )
  }
  if (!loads.has(key))
    loads.set(
      key,
      load().finally(() => loads.delete(key)),
    )
  // The entry is there: it was found or set just above, and its removal runs only after the load
  // settles, never within this same call.
  return loads.get(key)!
}
