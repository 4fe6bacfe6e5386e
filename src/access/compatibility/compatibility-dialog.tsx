/*
 * Shows a dialog when the window has failed to start and the server reports an incompatible
 * OpenCode. While the trouble lasts, the server is asked again and again, and its last usable
 * report decides what is shown. Installing, restarting, switching servers or closing by hand all
 * settle the reported version, which hides the dialog until a report names another one.
 */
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

/** The server may learn it later than the window, and another program may be in its place by then. */
const period = 3_000

const readCompatibility = () => callServer('/api/opencode/compatibility', openCodeCompatibility)

function nameKind(version: string) {
  // "1.4.0" and "v1.4.0" are `first`, even with a suffix; "2.0.0-beta.1" is `beta`; anything else
  // is `old`, also "10.0.0", since a dot must follow the 1, and an empty version.
  return /^v?1\./.test(version) ? 'first' : version.includes('-') ? 'beta' : 'old'
}

/** Says which OpenCode is needed, and lets people choose another one, when the window can't start with the one that is there. */
export function CompatibilityDialog() {
  const { t } = useI18n()
  // A failure after a successful start doesn't count.
  const hasTrouble = useConfigStore(({ lastInitFailure, isInitialized }) => lastInitFailure !== null && !isInitialized)
  const [found, setFound] = useState<OpenCodeCompatibility | null>(null)
  /** The version that nobody needs to hear of again. */
  const [settled, setSettled] = useState<string | null>(null)
  useEffect(() => {
    if (!hasTrouble) return
    // An answer that arrives after the runtime has changed is about another server and must not be
    // shown.
    const runtime = captureRuntime()
    const read = async () => {
      // A failed call or an `unavailable` report leaves the last finding in place, so the dialog
      // doesn't flicker away between two reads.
      const report = await readCompatibility().catch(() => null)
      if (report && report.state !== 'unavailable' && runtime.isCurrent()) setFound(report)
    }
    // The interval waits a full period before its first call, so one is made at once.
    void read()
    const timer = setInterval(() => void read(), period)
    // Runs when the trouble is over, too: both states are forgotten, and the same version is
    // reported again if the trouble returns.
    return () => {
      clearInterval(timer)
      setFound(null)
      setSettled(null)
    }
  }, [hasTrouble])

  // Stand in until there is a report, and for fields that it leaves out.
  const { installation = 'local', minimumVersion = '2', version = '' } = found ?? {}
  // Settles this version only. If the next report is incompatible with a different version, the
  // dialog opens by itself.
  const close = () => setSettled(version)
  return (
    <Dialog open={found?.state === 'incompatible' && settled !== version} onOpenChange={(isOpen) => !isOpen && close()}>
      <DialogContent>
        <DialogHeader>
          <DialogTitle>{t(`opencodeCompatibility.title.${nameKind(version)}`)}</DialogTitle>
          <DialogDescription>{t(`opencodeCompatibility.${installation}`, { minimum: minimumVersion })}</DialogDescription>
        </DialogHeader>
        {version && (
          <p aria-hidden="true">
            <StatusBadge>
              <bdi dir="ltr">
                {version} → {found?.minimumVersion ? `${minimumVersion}+` : '2.x'}
              </bdi>
            </StatusBadge>
          </p>
        )}
        {found?.binary && (
          <p dir="ltr" className="rounded-md bg-muted px-2 py-1 font-mono text-code wrap-anywhere select-text">
            {found.binary}
          </p>
        )}
        {found && installation !== 'bundled' && <InstallOpenCode canInstall={found.canInstall} onInstalled={close} />}
        <OpenCodeProgramCard onRestarted={close} />
        {isDesktopShell() && (
          <div className="border-t pt-3">
            <ServerSwitcher onSwitched={close} />
          </div>
        )}
      </DialogContent>
    </Dialog>
  )
}
