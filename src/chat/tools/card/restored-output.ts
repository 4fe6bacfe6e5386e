import { useEffect, useState } from 'react'
import { opencodeClient } from '../../../runtime/opencode/client'
import type { ToolPart } from '../../../runtime/opencode/records'
import { getCompactedOutputInfo } from '../../../runtime/opencode/tool-calls/finished-tool-output'
import { captureRuntime } from '../../../runtime/runtime-guard'
import { findSessionChildStoreDirectory } from '../../../sessions/lists/child-store-sessions'
import type { ChildStoreRegistry } from '../../../sync/directories/child-store-registry'
import { mergeMessagePage } from '../../../sync/messages/page-merge'
import { useSyncContext } from '../../../sync/sync-context'

export type RestoredOutputState = { status: 'whole' } | { status: 'loading'; showProgress: boolean } | { status: 'failed'; retry(): void }

const slowAfter = 200

/** Long outputs are dropped from memory. While `enabled`, this brings that of the part back. */
export function useRestoredToolOutput(part: ToolPart, enabled: boolean): RestoredOutputState {
  const { childStores } = useSyncContext()
  const { sessionID, messageID } = part
  const isDropped = getCompactedOutputInfo(part) !== null
  const [attempt, setAttempt] = useState(0)
  const [stage, setStage] = useState<'asked' | 'slow' | 'over'>('asked')

  useEffect(() => {
    if (!enabled || !isDropped) return undefined
    let isCurrent = true
    const timer = setTimeout(() => setStage('slow'), slowAfter)
    const finish = () => {
      clearTimeout(timer)
      if (isCurrent) setStage('over')
    }
    const directory = findSessionChildStoreDirectory(sessionID)
    if (directory) loadFullSessionMessage(childStores, { directory, sessionID }, messageID).then(finish, finish)
    else finish()
    return () => {
      isCurrent = false
      clearTimeout(timer)
      setStage('asked')
    }
  }, [enabled, isDropped, childStores, sessionID, messageID, attempt])

  if (!isDropped) return { status: 'whole' }
  if (stage === 'over') return { status: 'failed', retry: () => setAttempt(attempt + 1) }
  return { status: 'loading', showProgress: stage === 'slow' }
}

const loads = new Map<string, Promise<void>>()

function loadFullSessionMessage(
  childStores: ChildStoreRegistry,
  { directory, sessionID }: { directory: string; sessionID: string },
  messageID: string,
): Promise<void> {
  const runtime = captureRuntime()
  const key = [runtime.runtimeKey, directory, sessionID, messageID].join('\0')
  async function load(): Promise<void> {
    const message = await opencodeClient.getSessionMessage(sessionID, messageID, directory)
    if (!runtime.isCurrent()) return
    const store = childStores.ensureChild(directory, { bootstrap: false })
    const state = store.getState()
    if (!state.message[sessionID]?.some(({ id }) => id === messageID)) return
    const merged = mergeMessagePage(state, sessionID, [message], { mode: 'merge' })
    if (merged.messagesChanged || merged.partsChanged) store.setState({ message: merged.message, part: merged.part })
  }
  if (!loads.has(key))
    loads.set(
      key,
      load().finally(() => loads.delete(key)),
    )
  return loads.get(key)!
}
