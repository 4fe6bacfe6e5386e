import { getRuntimeKey } from '../runtime/endpoint'
import { runtimeChangedError } from '../runtime/runtime-guard'
import { setSessionPinOnServer } from '../sessions/lists/pinned-sessions'
import { sessionPinKey, usePinnedSessionsStore } from '../sessions/lists/pinned-sessions-store'

/** By pin key, the last change that is on its way. The changes of one session reach the server in their order. */
const tails = new Map<string, Promise<unknown>>()

/** The pin shows at once. Rejects when the server did not take the change; the pin is then as the server has it. */
export async function toggleSessionPin({ directory, sessionId }: { directory: string | null; sessionId: string }): Promise<void> {
  const runtimeKey = getRuntimeKey()
  const key = sessionPinKey(runtimeKey, directory, sessionId)
  if (!key) return
  const { ids, markSessionPinPending } = usePinnedSessionsStore.getState()
  const isPinned = !ids.has(key)
  markSessionPinPending(key, isPinned)

  const change = (tails.get(key) ?? Promise.resolve()).then(async () => {
    if (getRuntimeKey() !== runtimeKey) throw runtimeChangedError()
    if (!(await setSessionPinOnServer(sessionId, directory, isPinned))) throw new Error('The server did not take the pin')
  })
  const tail = change.catch(() => {})
  tails.set(key, tail)
  try {
    await change
  } finally {
    if (tails.get(key) === tail) {
      tails.delete(key)
      markSessionPinPending(key, null)
    }
  }
}
