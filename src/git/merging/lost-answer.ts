import type { MergeResult } from '../../contract/git-history'
import { pause } from '../../lib/pause'
import { ServerCallError } from '../../runtime/call-server'
import { isTransientNetworkError } from '../../runtime/opencode/errors'
import { captureRuntime } from '../../runtime/runtime-guard'

/** In milliseconds. Somebody waits before a dialog. */
const pauses = [500, 2_000, 5_000]

/**
 * Brings a branch in, and does so once more when only the answer may have been lost: what is in already changes nothing. Not for
 * what would be done twice.
 */
export async function bringInOnce(begin: () => Promise<MergeResult>, isStopped = () => false): Promise<MergeResult> {
  const runtime = captureRuntime()
  try {
    return await begin()
  } catch (lost) {
    if (!isTransientNetworkError(lost)) throw lost
    for (const wait of pauses) {
      await pause(wait)
      if (isStopped() || !runtime.isCurrent()) break
      try {
        const { isUnchanged: _wasDone, ...result } = await begin()
        return result
      } catch (error) {
        if (error instanceof ServerCallError && error.code === 'operation-in-progress') return { conflict: true, conflictFiles: [] }
        if (!isTransientNetworkError(error)) throw error
      }
    }
    throw lost
  }
}
