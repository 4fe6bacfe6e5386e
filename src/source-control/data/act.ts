import type { SourceControlContext } from '../../contract/source-control'
import { actResultSchema, type ActRequest, type ActResult } from '../../contract/tracker-actions'
import { pause } from '../../lib/pause'
import { randomId } from '../../lib/random-id'
import { callServer, ServerCallError } from '../../runtime/call-server'
import { captureRuntime } from '../../runtime/runtime-guard'

export type HostAction = ActRequest['action']

/** Of changes whose outcome nobody knows. Whoever tries the same once more asks for the same change, which then happens once. */
const openKeys = new Map<string, string>()

/** In milliseconds, between tries of which none was answered. */
const pauses = [500, 2_000]

/** Changes something at the host. Rejects with a sentence for the user. */
export async function act(context: SourceControlContext, action: HostAction): Promise<ActResult> {
  const runtime = captureRuntime()
  const change = JSON.stringify([runtime.runtimeKey, Object.values(context), action])
  const idempotencyKey = openKeys.get(change) ?? randomId()
  openKeys.set(change, idempotencyKey)
  const body: ActRequest = { context, idempotencyKey, action }
  for (let tries = 0; ; tries += 1) {
    try {
      const result = await callServer('/api/source-control/act', actResultSchema, { method: 'POST', body, failure: 'The change failed' })
      openKeys.delete(change)
      return result
    } catch (error) {
      const isRefused = error instanceof ServerCallError && error.status >= 400 && error.status < 500
      if (isRefused) openKeys.delete(change)
      const wait = pauses[tries]
      if (isRefused || wait === undefined || !runtime.isCurrent()) throw error
      await pause(wait)
      runtime.assertCurrent()
    }
  }
}
