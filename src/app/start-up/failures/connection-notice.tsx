import { useEffect } from 'react'
import { type ConfigState, useConfigStore } from '../../../config/config-store'
import { isConfigRefreshNoticeShown } from '../../../config/opencode/config-refresh'
import { useI18n } from '../../../i18n/i18n-provider'
import { getRelayTunnel } from '../../../runtime/endpoint'
import { isPhoneShell } from '../../../runtime/platform'
import { refreshRuntimeConnection } from '../../../runtime/refresh-connection'
import { isRelayLimitStatus, subscribeRelayTunnelStatus } from '../../../runtime/relay-status'
import { useUIStore } from '../../../shell/ui-store'
import { toast } from '../../../ui/toast'
import { openServers } from '../../servers/open-servers'
import { StartFailure } from './start-failure'
import { fetchStartupDiagnostics } from './startup-diagnostics'

const id = 'connection'
/** Most interruptions are over before anybody needs to hear of them. */
const patience = 2500
/** OpenCode takes its time to start. Before that is over, only a reason why it can't is worth a word. */
const longestStart = 12_000
const longestProbe = 3000

/** Before the first answer nobody knows. */
function isCutOff({ connectionPhase, lastDisconnectReason }: ConfigState): boolean {
  return connectionPhase === 'reconnecting' || (connectionPhase === 'connecting' && lastDisconnectReason !== null)
}

/**
 * Says so while the window shows what it last knew, because its server is away, or OpenCode behind it. The window stays as it is:
 * somebody may be writing. `hasFailed`: it has tried to start for so long that there is more to be said.
 */
export function ConnectionNotice({ hasFailed }: { hasFailed: boolean }) {
  const { t } = useI18n()
  const hasTrouble = useConfigStore(isCutOff)
  const isFirstStart = useConfigStore((state) => !state.hasEverConnected)
  useEffect(() => {
    if (!hasTrouble || hasFailed) return
    const begin = Date.now()
    let isOver = false
    let said = ''
    let timer = setTimeout(tell, patience)
    async function tell(): Promise<void> {
      const diagnostics = await fetchStartupDiagnostics(AbortSignal.timeout(longestProbe)).catch(() => null)
      if (isOver) return
      clearTimeout(timer)
      const isStarting = isFirstStart && diagnostics !== null && !diagnostics.error
      if (isStarting && Date.now() - begin < longestStart) {
        timer = setTimeout(tell, patience)
        return
      }
      const relay = getRelayTunnel()?.getStatus()
      const retry = () => {
        // The press has taken the notice away. It comes back when that was in vain.
        setTimeout(() => (said = ''), patience)
        void refreshRuntimeConnection()
      }
      const action = { label: t('common.tryAgain'), onClick: retry }
      const cancel = isPhoneShell() ? { label: t('startup.connection.otherServer'), onClick: openServers } : undefined
      if (relay?.terminal) {
        const reason = isRelayLimitStatus(relay) ? 'limitReached' : 'refused'
        toast.error(t(`relayConnection.${reason}.title`), {
          id,
          description: t(`relayConnection.${reason}.description`),
          duration: Infinity,
          action,
          cancel,
        })
        return
      }
      // The reason may be another one soon, as when the address leads to one program after the other.
      timer = setTimeout(tell, patience)
      // OpenCode starts anew because the user wanted that, and another notice says so.
      if (isConfigRefreshNoticeShown()) return
      const title = t(diagnostics ? 'startup.connection.openCodeUnavailable' : 'startup.connection.serverUnreachable')
      const end = t('startup.connection.description')
      const description = diagnostics?.error ? `${diagnostics.error.replace(/\.$/, '')}. ${end}` : end
      if (said === title + description) return
      said = title + description
      toast.loading(title, { id, description, action, cancel })
    }
    // Nothing goes on by itself from then on.
    const stopFollowing = subscribeRelayTunnelStatus((status) => {
      if (status?.terminal) void tell()
    })
    return () => {
      isOver = true
      stopFollowing()
      clearTimeout(timer)
      toast.dismiss(id)
    }
  }, [hasTrouble, hasFailed, isFirstStart, t])

  // It would lie over the buttons of the report that it leads to.
  const isReportOpen = useUIStore((state) => state.isOpenCodeStatusDialogOpen)
  useEffect(() => {
    if (!hasFailed || isReportOpen) return
    toast.custom(() => <StartFailure />, { id: 'start-failure', duration: Infinity, text: t('startup.initRecovery.title') })
    return () => toast.dismiss('start-failure')
  }, [hasFailed, isReportOpen, t])
  return null
}
