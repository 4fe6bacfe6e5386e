import { useContextSurfaceViews } from '../../shell/context-panel/context-surface-views'
import { useLayoutViews } from '../../shell/layout-views'
import { usePaletteCommands } from '../../shell/palette-commands'
import { fetchViewAhead } from '../../ui/late-view'

const longestWait = 10_000
const waitWithoutIdleCallbacks = 3000

/** Fetches the views that the user may open next, one after the other, so that the browser has them. */
async function prefetchViews(signal: AbortSignal): Promise<void> {
  // Somebody who needs these may be without a network.
  await Promise.allSettled([
    import('../../runtime/lost-database'),
    import('../../runtime/repeatable-changes'),
    import('../../sync/events/server-sent-events'),
  ])
  const { sessionViews, pages, settings, dialogs } = useLayoutViews.getState()
  const { surfaces, fileTree } = useContextSurfaceViews.getState()
  const surfaceLoads = Object.values(surfaces).map((surface) => surface?.load)
  const dialogLoads = dialogs.map((dialog) => dialog.load)
  for (const load of [...sessionViews, ...surfaceLoads, fileTree, settings, ...dialogLoads, ...Object.values(pages)]) {
    if (signal.aborted) return
    if (load) await fetchViewAhead(load)
  }
  await usePaletteCommands
    .getState()
    .loadSettings()
    .catch(() => {})
}

/** Waits until the browser has nothing better to do. Answers how to stop. */
export function prefetchWhenIdle(): () => void {
  const stopped = new AbortController()
  const cancel = scheduleIdle(() => void prefetchViews(stopped.signal))
  return () => {
    cancel()
    stopped.abort()
  }
}

function scheduleIdle(task: () => void): () => void {
  if ('requestIdleCallback' in window) {
    const handle = requestIdleCallback(task, { timeout: longestWait })
    return () => cancelIdleCallback(handle)
  }
  const timer = setTimeout(task, waitWithoutIdleCallbacks)
  return () => clearTimeout(timer)
}
