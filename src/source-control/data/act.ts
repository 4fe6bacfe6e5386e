import { create } from 'zustand'
import { persist } from 'zustand/middleware'
import type { SourceControlContext } from '../../contract/source-control'
import { actResultSchema, type ActRequest, type ActResult } from '../../contract/tracker-actions'
import { pause } from '../../lib/pause'
import { randomId } from '../../lib/random-id'
import { checkRefusedAccount } from '../../accounts/accounts-store'
import { callServer, ServerCallError } from '../../runtime/call-server'
import { captureRuntime } from '../../runtime/runtime-guard'
import { createWindowStorage, joinEntries } from '../../shell/window-storage'

export type HostAction = ActRequest['action']

type OpenKeys = { keys: Readonly<Record<string, string>> }

/**
 * Of changes whose outcome nobody knows, also after a reload. Whoever tries the same once more asks for the same change, which then
 * happens once.
 */
const useOpenKeys = create<OpenKeys>()(
  persist((): OpenKeys => ({ keys: {} }), {
    name: 'morvalen.host-changes',
    version: 1,
    storage: createWindowStorage<OpenKeys>({ keys: joinEntries }),
  }),
)
const mostOpen = 30

function noteKey(change: string, key: string | null): void {
  useOpenKeys.setState(({ keys: { [change]: _former, ...others } }) => {
    const kept = Object.entries(others).slice(1 - mostOpen)
    return { keys: Object.fromEntries(key ? [...kept, [change, key]] : kept) }
  })
}

/** In milliseconds, between tries of which none was answered. */
const pauses = [500, 2_000]

/** Of changes of which this page has said that they failed: whoever repeats them means the same one. */
const toldAsFailed = new Set<string>()

/** Changes something at the host. "replayed": an earlier page had done it already. Rejects with a sentence for the user. */
export async function act(context: SourceControlContext, action: HostAction): Promise<ActResult> {
  const runtime = captureRuntime()
  const change = JSON.stringify([runtime.runtimeKey, Object.values(context), action])
  const openKey = useOpenKeys.getState().keys[change]
  const idempotencyKey = openKey ?? randomId()
  noteKey(change, idempotencyKey)
  const body: ActRequest = { context, idempotencyKey, action }
  for (let tries = 0; ; tries += 1) {
    try {
      const result = await callServer('/api/source-control/act', actResultSchema, { method: 'POST', body })
      noteKey(change, null)
      return { ...result, replayed: result.replayed && openKey !== undefined && !toldAsFailed.has(openKey) }
    } catch (error) {
      const isRefused = error instanceof ServerCallError && error.status >= 400 && error.status < 500
      if (isRefused) noteKey(change, null)
      checkRefusedAccount(error)
      const wait = pauses[tries]
      if (isRefused || wait === undefined || !runtime.isCurrent()) {
        toldAsFailed.add(idempotencyKey)
        throw error
      }
      await pause(wait)
      runtime.assertCurrent()
    }
  }
}
