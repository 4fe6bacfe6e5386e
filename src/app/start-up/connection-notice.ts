import { useEffect } from 'react'
import { type ConfigState, useConfigStore } from '../../config/config-store'
import { useI18n } from '../../i18n/i18n-provider'
import { refreshRuntimeConnection } from '../../runtime/refresh-connection'
import { toast } from '../../ui/toast'

const id = 'connection'
/** Most interruptions are over before anybody needs to hear of them. */
const patience = 2500

/** What keeps the window from working, or null. Before the first failed start nobody knows. */
function findTrouble({ connectionPhase, lastInitFailure }: ConfigState): 'serverUnreachable' | 'openCodeUnavailable' | null {
  if (connectionPhase === 'reconnecting') return 'serverUnreachable'
  const step = connectionPhase === 'connecting' ? lastInitFailure?.step : null
  return step === 'serverUnreachable' || step === 'openCodeUnavailable' ? step : null
}

/** Says so while the window shows what it last knew, because its server is away. */
export function useConnectionNotice(): void {
  const { t } = useI18n()
  const trouble = useConfigStore(findTrouble)
  useEffect(() => {
    if (!trouble) return
    const timer = setTimeout(() => {
      toast.loading(t(`startup.connection.${trouble}`), {
        id,
        description: t('startup.connection.description'),
        action: { label: t('startup.connection.retry'), onClick: () => void refreshRuntimeConnection() },
      })
    }, patience)
    return () => {
      clearTimeout(timer)
      toast.dismiss(id)
    }
  }, [trouble, t])
}
