/*
 * Shows the diagnostic report in a dialog and lets the user copy or download it. The text isn't
 * kept here: on mount the hook starts `collectReport` and hands it the store's setter, and the
 * view reads the text back from the store. Component state holds only whether the collecting still
 * goes on. Unmounting aborts the signal given to the run.
 */
import { useEffect, useEffectEvent, useState } from 'react'
import { useI18n } from '../../../i18n/i18n-provider'
import { copyTextToClipboard } from '../../../runtime/clipboard'
import { saveFile } from '../../../runtime/files/save-file'
import { useUIStore } from '../../../shell/ui-store'
import { Button } from '../../../ui/button'
import { Dialog, DialogContent, DialogDescription, DialogHeader, DialogTitle } from '../../../ui/dialogs/dialog'
import { Icon } from '../../../ui/icons/icon'
import { ScrollableOverlay } from '../../../ui/scrolling/scroll-area'
import { Spinner } from '../../../ui/spinner'
import { toast } from '../../../ui/toast'
import { collectReport } from './collect-report'

/** The report that somebody with a problem sends along. */
export function OpenCodeStatusDialog() {
  const { t } = useI18n()
  const isOpen = useUIStore((state) => state.isOpenCodeStatusDialogOpen)
  const setOpen = useUIStore((state) => state.setOpenCodeStatusDialogOpen)
  return (
    <Dialog open={isOpen} onOpenChange={(open) => setOpen(open)}>
      <DialogContent className="max-w-3xl">
        <DialogHeader>
          <DialogTitle>{t('openCodeStatusDialog.title')}</DialogTitle>
          <DialogDescription>{t('openCodeStatusDialog.description')}</DialogDescription>
        </DialogHeader>
        <Report />
      </DialogContent>
    </Dialog>
  )
}

/** Shows at once what the window knows by itself, then what comes in. */
function Report() {
  const { t } = useI18n()
  // The buttons below depend on this text alone, so a report can be copied or saved while the
  // collecting still goes on; it then holds what has come in so far.
  const text = useUIStore((state) => state.openCodeStatusText)
  const isCollecting = useCollecting()
  const copy = async () => {
    const { ok } = await copyTextToClipboard(text)
    if (ok) toast.success(t('openCodeStatusDialog.toast.copiedTitle'), { description: t('openCodeStatusDialog.toast.copiedDescription') })
    else toast.error(t('openCodeStatusDialog.toast.copyFailed'))
  }
  const download = () => {
    // Windows allows no colons in file names, so `03:04:05.678Z` becomes `03-04-05-678Z`.
    const time = new Date().toISOString().replace(/[:.]/g, '-')
    saveFile(new Blob([text], { type: 'text/plain;charset=utf-8' }), `morvalen-diagnostics-${time}.log`).catch((error: unknown) =>
      toast.failure(t('common.toast.fileNotSaved'), error),
    )
  }
  return (
    <>
      <div className="flex flex-wrap items-center justify-end gap-2">
        <p role="status" className="me-auto flex items-center gap-2 text-muted-foreground">
          {isCollecting && <Spinner />}
          {t(isCollecting ? 'openCodeStatusDialog.collecting' : 'openCodeStatusDialog.complete')}
        </p>
        <Button variant="outline" disabled={!text} onClick={() => void copy()}>
          <Icon name="file-copy" />
          {t('openCodeStatusDialog.actions.copy')}
        </Button>
        <Button variant="outline" disabled={!text} onClick={download}>
          <Icon name="download" />
          {t('openCodeStatusDialog.actions.download')}
        </Button>
      </div>
      <ScrollableOverlay
        outerClassName="min-h-0 max-h-[60vh] rounded-lg border bg-muted"
        fillContainer={false}
        tabIndex={0}
        aria-label={t('openCodeStatusDialog.title')}
      >
        <pre dir="ltr" className="px-3 py-2 font-mono text-code whitespace-pre-wrap wrap-anywhere select-text">
          {text || t('openCodeStatusDialog.empty.noData')}
        </pre>
      </ScrollableOverlay>
    </>
  )
}

/** With a change of server the whole dialog is made anew, and so is the report. */
function useCollecting(): boolean {
  const { t } = useI18n()
  // Starts as true, so the spinner is there from the first paint, before the effect has run.
  const [isCollecting, setCollecting] = useState(true)
  // An effect event sees the current `t` without being a dependency, so a change of language
  // doesn't start the collecting again.
  const complain = useEffectEvent(() => toast.error(t('openCodeStatusDialog.toast.collectFailed')))
  useEffect(() => {
    // Each run of the effect has its own controller. React's strict mode runs the effect twice in
    // development; the first run is aborted by then and must not end the spinner of the second.
    const stopped = new AbortController()
    const { signal } = stopped
    collectReport(useUIStore.getState().setOpenCodeStatusText, signal)
      .catch((error: unknown) => {
        console.error('The report could not be written:', error)
        // A run that was broken off still reaches the console but raises no toast.
        if (!signal.aborted) complain()
      })
      .finally(() => signal.aborted || setCollecting(false))
    return () => stopped.abort()
  }, [])
  return isCollecting
}
