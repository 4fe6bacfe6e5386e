/*
 * Has the shell download and install an update while its progress events are turned into running
 * totals for the caller. The subscription is made before the command is sent, so that the first
 * events aren't missed, and it ends whether the command succeeds or fails.
 */
import { isRecord } from '../lib/is-record'
import { getDesktopBridge } from './desktop-bridge'

export type UpdateProgress = { downloaded: number; total?: number }

/** Answers true once the shell has taken the download, false outside the desktop shell; fails as the shell does. */
export async function downloadAndInstallDesktopUpdate(onProgress?: (progress: UpdateProgress) => void): Promise<boolean> {
  const bridge = getDesktopBridge()
  if (!bridge) return false
  let unlisten: (() => void | Promise<void>) | undefined
  try {
    if (onProgress) unlisten = await bridge.listen('morvalen:update-progress', progressReader(onProgress))
    await bridge.invoke('desktop_download_and_install_update')
    return true
  } catch (error) {
    throw error instanceof Error ? error : new Error(String(error))
  } finally {
    // Starting from a resolved promise catches a synchronous throw as well as a rejection, so a
    // failing unsubscribe can't replace the outcome of the download.
    await Promise.resolve()
      .then(() => unlisten?.())
      .catch(() => {})
  }
}

function progressReader(report: (progress: UpdateProgress) => void) {
  let progress: UpdateProgress = { downloaded: 0 }
  return ({ payload }: { payload: unknown }) => {
    if (!isRecord(payload)) return
    const data = isRecord(payload.data) ? payload.data : {}
    if (payload.event === 'Started') {
      progress = { downloaded: 0, ...(typeof data.contentLength === 'number' && { total: data.contentLength }) }
    } else if (payload.event === 'Progress') {
      // A number missing from the event keeps its last value: after a start with a total of 100,
      // an event with only `downloaded: 40` reports 40 of 100.
      progress = {
        downloaded: typeof data.downloaded === 'number' ? data.downloaded : progress.downloaded,
        total: typeof data.total === 'number' ? data.total : progress.total,
      }
    } else if (payload.event !== 'Finished') {
      return
    }
    // "Finished" carries nothing over and repeats the last progress.
    report(progress)
  }
}
