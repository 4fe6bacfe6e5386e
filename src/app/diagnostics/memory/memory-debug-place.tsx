/*
 * Listens for a window event that toggles the debug panel, and keeps the panel's code behind a
 * dynamic import until it is shown.
 */
import { useEffect, useState } from 'react'
import { useI18n } from '../../../i18n/i18n-provider'
import { LateView } from '../../../ui/late-view'
import { toast } from '../../../ui/toast'

const loadPanel = () => import('./memory-debug-panel').then((module) => module.MemoryDebugPanel)

/** Shows and hides the panel when the palette or a menu asks for it. */
export function MemoryDebugPlace() {
  const { t } = useI18n()
  const [isOpen, setOpen] = useState(false)
  const close = () => setOpen(false)
  // Closing puts the state back to false, so the next toggle opens the panel and tries the load
  // again.
  const giveUp = () => {
    close()
    toast.error(t('layout.view.loadFailed'))
  }
  useEffect(() => {
    const toggle = () => setOpen((wasOpen) => !wasOpen)
    window.addEventListener('morvalen:memory-debug-toggle', toggle)
    return () => window.removeEventListener('morvalen:memory-debug-toggle', toggle)
  }, [])
  return isOpen && <LateView load={loadPanel} props={{ onClose: close }} onFailure={giveUp} />
}
