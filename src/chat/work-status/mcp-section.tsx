import { useEffect, useState } from 'react'
import { mcpStatusKey, type McpServerStatus, useMcpStatusStore } from '../../config/catalogues/mcp-status-store'
import { useConfigStore } from '../../config/config-store'
import { useI18n } from '../../i18n/i18n-provider'
import { explainFailure } from '../../sessions/describe-failure'
import { useUIStore } from '../../shell/ui-store'
import { LinkButton } from '../../ui/link-button'
import { toast } from '../../ui/toast'
import { ToggleSwitch } from '../../ui/toggle-switch'
import { CollapsibleWorkStatusSection, WorkStatusPillButton, WorkStatusRow } from '../../kit/panels/panel-parts'
import type { SectionProps } from './section-props'

const maxAgeMs = 30_000

const openSettings = () => useUIStore.getState().requestSettingsJump('mcp')

export function McpSection({ directory }: Pick<SectionProps, 'directory'>) {
  const { t } = useI18n()
  const isConnected = useConfigStore((state) => state.isConnected)
  const servers = useMcpStatusStore(({ byDirectory }) => byDirectory[mcpStatusKey(directory)])
  useEffect(() => {
    if (isConnected) void useMcpStatusStore.getState().ensureFresh({ directory, silent: true, maxAgeMs })
  }, [directory, isConnected])

  const sorted = Object.values(servers ?? {}).sort((one, other) => one.name.localeCompare(other.name))
  if (sorted.length === 0) return null
  const connected = sorted.filter(({ status }) => status.status === 'connected').length
  return (
    <CollapsibleWorkStatusSection id="mcp" icon="plug-2" title={t('chat.workStatus.section.mcp')} summary={`${connected}/${sorted.length}`}>
      {sorted.map((server) => <ServerRow key={server.name} directory={directory} {...server} />)}
      <div className="px-2 py-1 text-meta">
        <LinkButton isAlone onClick={openSettings}>{t('chat.workStatus.mcp.setUp')}</LinkButton>
      </div>
    </CollapsibleWorkStatusSection>
  )
}

function ServerRow({ name, status, directory }: McpServerStatus & { directory: string }) {
  const { t } = useI18n()
  const [isBusy, setBusy] = useState(false)
  const diagnostic = useMcpStatusStore(({ diagnosticsByDirectory }) => diagnosticsByDirectory[mcpStatusKey(directory)]?.[name])
  const isConnected = status.status === 'connected'
  const error = diagnostic?.error ?? ('error' in status ? status.error : undefined)

  /** Whatever comes of it, the row then shows how the server stands. */
  const change = async (isWanted: boolean) => {
    if (isWanted && status.status === 'needs_auth') return askToSignIn()
    setBusy(true)
    const { connect, disconnect, refresh, getStatusForDirectory } = useMcpStatusStore.getState()
    const tellFailure = (description?: string) => toast.error(t('chat.workStatus.mcp.failed', { name }), { description })
    try {
      await (isWanted ? connect : disconnect)(name, directory)
      const now = getStatusForDirectory(directory)[name]?.status
      if (isWanted && now?.status === 'failed') tellFailure('error' in now ? now.error : undefined)
    } catch (failure) {
      tellFailure(explainFailure(failure))
      await refresh({ directory, silent: true })
    } finally {
      setBusy(false)
    }
  }
  const askToSignIn = () => {
    toast.info(t('chat.workStatus.mcp.needsAuthHint', { name }), {
      action: { label: t('chat.workStatus.mcp.openSettings'), onClick: openSettings },
    })
  }
  return (
    <WorkStatusRow
      leading={
        <ToggleSwitch
          checked={isConnected}
          loading={isBusy}
          disabled={isBusy}
          aria-label={t('chat.workStatus.mcp.toggle', { name })}
          className="-mx-1 scale-75"
          onCheckedChange={(isWanted) => void change(isWanted)}
        />
      }
      label={name}
      isMuted={!isConnected}
      tooltip={error}
      value={
        <>
          {status.status === 'needs_auth' && (
            <WorkStatusPillButton tone="warning" isDisabled={isBusy} onClick={askToSignIn}>
              {t('chat.workStatus.mcp.needsAuth')}
            </WorkStatusPillButton>
          )}
          {status.status === 'failed' && (
            <WorkStatusPillButton tone="error" isDisabled={isBusy} onClick={() => void change(true)}>
              {t('common.tryAgain')}
            </WorkStatusPillButton>
          )}
        </>
      }
    />
  )
}
