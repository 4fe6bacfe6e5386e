import { useState } from 'react'
import { type McpServerStatus, useMcpStatusStore } from '../../../config/catalogues/mcp-status-store'
import { explainFailure } from '../../../sessions/describe-failure'
import { useI18n } from '../../../i18n/i18n-provider'
import { captureRuntime } from '../../../runtime/runtime-guard'
import { Button } from '../../../ui/button'
import { TryAgainButton } from '../../../ui/load-failure'
import { toast } from '../../../ui/toast'
import { SettingsCard, SettingsCardRow } from '../../../kit/settings/settings-card'
import { McpServerSignIn } from './mcp-server-sign-in'
import { McpStatusPill } from './mcp-status'
import { refreshMcpStatus } from './use-mcp-servers'

type ConnectionCardProps = {
  name: string
  status: McpServerStatus | undefined
  /** Why OpenCode couldn't be asked. */
  statusError: string | null
  isEnabled: boolean
  isForbidden?: boolean
  directory: string | null
  startsSignIn?: boolean
}

/** How the server does now, and why it doesn't. */
export function ConnectionCard({
  name,
  status,
  statusError,
  isEnabled: isOn,
  isForbidden = false,
  directory,
  startsSignIn,
}: ConnectionCardProps) {
  const { t } = useI18n()
  const [isBusy, setBusy] = useState(false)
  const isEnabled = isOn && !isForbidden
  const state = status?.status
  const isConnected = state?.status === 'connected'
  const signIn = isEnabled && state?.status === 'needs_auth' ? status?.integrationID : undefined
  const isUnread = state === undefined && statusError !== null
  const reason = state && 'error' in state ? state.error : isUnread ? statusError : undefined
  const toggle = async () => {
    const runtime = captureRuntime()
    const { connect, disconnect } = useMcpStatusStore.getState()
    setBusy(true)
    try {
      await (isConnected ? disconnect : connect)(name, directory)
    } catch (error) {
      if (runtime.isCurrent()) toast.error(t('settings.mcp.page.toast.connectionFailed'), { description: explainFailure(error) })
    }
    setBusy(false)
  }
  return (
    <SettingsCard>
      <SettingsCardRow
        label={
          <span className="flex items-center gap-2" role="status">
            {t('settings.mcp.page.status.title')}
            <McpStatusPill status={status} isEnabled={isEnabled} isForbidden={isForbidden} hasFailed={isUnread} />
          </span>
        }
        description={
          isEnabled &&
          (state?.status === 'needs_auth' ? t('settings.mcp.page.status.needsAuthHint') : <bdi className="wrap-anywhere">{reason}</bdi>)
        }
      >
        {isEnabled && isUnread && <TryAgainButton onClick={() => refreshMcpStatus(directory)} />}
        {isEnabled && !isUnread && !signIn && (
          <Button variant="outline" size="sm" disabled={isBusy} onClick={() => void toggle()}>
            {t(
              isBusy && !isConnected
                ? 'settings.mcp.page.actions.connecting'
                : isConnected
                  ? 'settings.mcp.page.actions.disconnect'
                  : 'settings.mcp.page.actions.connect',
            )}
          </Button>
        )}
      </SettingsCardRow>
      {signIn && <McpServerSignIn serverName={name} integrationID={signIn} directory={directory} startsByItself={startsSignIn} />}
    </SettingsCard>
  )
}
