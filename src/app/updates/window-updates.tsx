import { lazy, Suspense, useEffect, useState } from 'react'
import { checkForUpdates, downloadUpdate, restartToUpdate, showUpdate } from '../../shell/updates/update-actions'
import { useUpdateStore } from '../../shell/updates/update-store'

const UpdateDialog = lazy(() => import('./update-dialog').then((module) => ({ default: module.UpdateDialog })))

/** Looks for updates now and then, and holds the dialog of the one that this window found. */
export function WindowUpdates() {
  useUpdateCheckScheduler()
  useEffect(() => {
    window.addEventListener('morvalen:check-for-updates', showUpdate)
    return () => window.removeEventListener('morvalen:check-for-updates', showUpdate)
  }, [])
  const { isDialogOpen, checking: _checking, available: _available, ...update } = useUpdateStore()
  const [wasOpened, setOpened] = useState(false)
  if (isDialogOpen && !wasOpened) setOpened(true)
  return wasOpened && (
    <Suspense>
      <UpdateDialog
        {...update}
        open={isDialogOpen}
        onOpenChange={(open) => useUpdateStore.setState({ isDialogOpen: open })}
        onDownload={downloadUpdate}
        onRestart={restartToUpdate}
      />
    </Suspense>
  )
}

const firstDelay = 3_000
/** In seconds. No suggestion of a feed makes the window ask without pause, or never again. */
const interval = { usual: 3_600, shortest: 60, longest: 86_400 }

function useUpdateCheckScheduler(): void {
  useEffect(() => {
    let isMounted = true
    const check = async () => {
      const seconds = (await checkForUpdates()) ?? interval.usual
      if (isMounted) timer = setTimeout(check, Math.min(Math.max(seconds, interval.shortest), interval.longest) * 1_000)
    }
    let timer = setTimeout(check, firstDelay)
    return () => {
      isMounted = false
      clearTimeout(timer)
    }
  }, [])
}
