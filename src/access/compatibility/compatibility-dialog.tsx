import { useEffect, useState } from 'react'
import { useConfigStore } from '../../config/config-store'
import { openCodeCompatibility, type OpenCodeCompatibility } from '../../contract/opencode'
import { useI18n } from '../../i18n/i18n-provider'
import { callServer } from '../../runtime/call-server'
import { isDesktopShell } from '../../runtime/platform'
import { captureRuntime } from '../../runtime/runtime-guard'
import { InstallOpenCode } from '../../settings/pages/general/install-opencode'
import { OpenCodeProgramCard } from '../../settings/pages/general/opencode-program-card'
import { StatusBadge } from '../../ui/badges'
import { Dialog, DialogContent, DialogDescription, DialogHeader, DialogTitle } from '../../ui/dialogs/dialog'
import { ServerSwitcher } from '../servers/server-switcher'

const readCompatibility = () => callServer('/api/opencode/compatibility', openCodeCompatibility, { failure: '' })

/** Says which OpenCode is needed, and lets people choose another one, when the window can't start with the one that is there. */
export function CompatibilityDialog() {
  const { t } = useI18n()
  const hasTrouble = useConfigStore(({ lastInitFailure, isInitialized }) => lastInitFailure !== null && !isInitialized)
  const [found, setFound] = useState<OpenCodeCompatibility | null>(null)
  const [isClosed, setClosed] = useState(false)
  useEffect(() => {
    if (!hasTrouble) return
    const runtime = captureRuntime()
    readCompatibility().then((report) => runtime.isCurrent() && setFound(report), () => {})
    return () => {
      setFound(null)
      setClosed(false)
    }
  }, [hasTrouble])

  const { installation = 'local', minimumVersion = '2' } = found ?? {}
  return (
    <Dialog open={found?.state === 'incompatible' && !isClosed} onOpenChange={(isOpen) => !isOpen && setClosed(true)}>
      <DialogContent>
        <DialogHeader>
          <DialogTitle>{t('opencodeCompatibility.title')}</DialogTitle>
          <DialogDescription>{t(`opencodeCompatibility.${installation}`, { minimum: minimumVersion })}</DialogDescription>
        </DialogHeader>
        {found?.version && (
          <p aria-hidden="true"><StatusBadge><bdi dir="ltr">{found.version} → {found.minimumVersion ? `${minimumVersion}+` : '2.x'}</bdi></StatusBadge></p>
        )}
        {found?.binary && <p dir="ltr" className="rounded-md bg-muted px-2 py-1 font-mono text-code wrap-anywhere select-text">{found.binary}</p>}
        {found && installation !== 'bundled' && <InstallOpenCode canInstall={found.canInstall} onInstalled={() => setClosed(true)} />}
        <OpenCodeProgramCard onRestarted={() => setClosed(true)} />
        {isDesktopShell() && <div className="border-t pt-3"><ServerSwitcher onSwitched={() => setClosed(true)} /></div>}
      </DialogContent>
    </Dialog>
  )
}
