import { useEffect, useState } from 'react'
import { explainFailure } from '../../sessions/describe-failure'
import { checkForUpdates, downloadUpdate, restartToUpdate, showUpdate, tellOfNewerOpenCode } from '../../shell/updates/update-actions'
import { useUpdateStore } from '../../shell/updates/update-store'
import { followEvent } from '../../sync/events/event-followers'
import { LateDialog } from '../../ui/late-view'

const loadDialog = () => import('./update-dialog').then((module) => module.UpdateDialog)

/** Looks for updates now and then, and holds the dialog of the one that this window found. */
export function WindowUpdates() {
  useUpdateCheckScheduler()
  useEffect(() => {
    window.addEventListener('morvalen:check-for-updates', showUpdate)
    return () => window.removeEventListener('morvalen:check-for-updates', showUpdate)
  }, [])
  useEffect(() => followEvent('installation.update-available', tellOfNewerOpenCode), [])
  const { isDialogOpen, error, checking: _checking, available: _available, newerOpenCode: _newerOpenCode, ...update } = useUpdateStore()
  const [wasOpened, setOpened] = useState(false)
  if (isDialogOpen && !wasOpened) setOpened(true)
  const onOpenChange = (open: boolean) => useUpdateStore.setState({ isDialogOpen: open })
  const giveUp = () => {
    onOpenChange(false)
    setOpened(false)
  }
  const props = {
    ...update,
    error: error ? explainFailure(error) : null,
    open: isDialogOpen,
    onOpenChange,
    onDownload: downloadUpdate,
    onRestart: restartToUpdate,
  }
  return wasOpened && <LateDialog load={loadDialog} props={props} isOpen={isDialogOpen} onFailure={giveUp} />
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
