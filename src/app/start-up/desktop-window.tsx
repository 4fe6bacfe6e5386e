import { useEffect, useRef } from 'react'
import { useConfigStore } from '../../config/config-store'
import { FramelessWindow } from '../../desktop/window-controls/frameless-window'
import { useI18n } from '../../i18n/i18n-provider'
import { toast } from '../../ui/toast'
import type { DesktopBoot } from './use-desktop-boot'

/** What only a window of the desktop shell has. */
export function DesktopWindow(boot: DesktopBoot) {
  useFallbackNotice(boot)
  return <FramelessWindow />
}

/** The window's usual server was out of reach, so the shell took the one on this computer. */
function useFallbackNotice({ outcome }: DesktopBoot): void {
  const { t } = useI18n()
  const isInitialized = useConfigStore((state) => state.isInitialized)
  const isTold = useRef(false)
  const isFallback = outcome?.target === 'local' && outcome.status === 'ok' && Boolean(outcome.sshStartupFallbackHostId)
  useEffect(() => {
    if (!isInitialized || !isFallback || isTold.current) return
    isTold.current = true
    toast.error(t('desktopHostSwitcher.startup.title'), { description: t('desktopHostSwitcher.startup.fellBackToLocal') })
  }, [isInitialized, isFallback, t])
}
