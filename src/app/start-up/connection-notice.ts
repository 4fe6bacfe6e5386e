import { useEffect } from 'react'
import { type ConfigState, useConfigStore } from '../../config/config-store'
import { useI18n } from '../../i18n/i18n-provider'
import { refreshRuntimeConnection } from '../../runtime/refresh-connection'
import { toast } from '../../ui/toast'
import { fetchStartupDiagnostics } from './startup-diagnostics'

const id = 'connection'
/** Most interruptions are over before anybody needs to hear of them. */
const patience = 2500
const longestProbe = 1000

/** Before the first failed start nobody knows. */
function isCutOff({ connectionPhase, lastInitFailure }: ConfigState): boolean {
  if (connectionPhase !== 'connecting') return connectionPhase === 'reconnecting'
  return lastInitFailure?.step === 'serverUnreachable' || lastInitFailure?.step === 'openCodeUnavailable'
}

/** Says so while the window shows what it last knew, because its server is away, or OpenCode behind it. */
export function useConnectionNotice(): void {
  const { t } = useI18n()
  const hasTrouble = useConfigStore(isCutOff)
  useEffect(() => {
    if (!hasTrouble) return
    let isOver = false
    const timer = setTimeout(async () => {
      const diagnostics = await fetchStartupDiagnostics(AbortSignal.timeout(longestProbe)).catch(() => null)
      if (isOver) return
      toast.loading(t(diagnostics ? 'startup.connection.openCodeUnavailable' : 'startup.connection.serverUnreachable'), {
        id,
        description: t('startup.connection.description'),
        action: { label: t('startup.connection.retry'), onClick: () => void refreshRuntimeConnection() },
      })
    }, patience)
    return () => {
      isOver = true
      clearTimeout(timer)
      toast.dismiss(id)
    }
  }, [hasTrouble, t])
}
