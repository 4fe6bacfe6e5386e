/*
 * Shows the MCP servers of a directory, each with a switch, by joining two stores: one tells how
 * servers stand, the other which ones are configured. Both are read when the panel appears with a
 * connection, and again on request. The rows don't keep a server's state themselves: a switch
 * calls the status store, and the new state comes back down through the section's subscription.
 * Only the busy flags are local.
 */
import { useEffect, useState } from 'react'
import { useMcpConfigStore } from '../../config/catalogues/mcp-config-store'
import { mcpStatusKey, type McpServerStatus, useMcpStatusStore } from '../../config/catalogues/mcp-status-store'
import { useConfigStore } from '../../config/config-store'
import { useI18n } from '../../i18n/i18n-provider'
import type { TranslationKey } from '../../i18n/translate'
import { explainFailure } from '../../sessions/describe-failure'
import { useUIStore } from '../../shell/ui-store'
import { IconButton } from '../../ui/icon-button'
import { LinkButton } from '../../ui/link-button'
import { toast } from '../../ui/toast'
import { ToggleSwitch } from '../../ui/toggle-switch'
import {
  CollapsibleWorkStatusSection,
  useIsSectionOpen,
  WorkStatusNote,
  WorkStatusPillButton,
  WorkStatusRow,
  WorkStatusText,
} from '../../kit/panels/panel-parts'
import type { SectionProps } from './section-props'

/**
 * Age limit for the silent read when the section appears. The refresh button goes through
 * `refresh` and passes no such limit.
 */
const maxAgeMs = 30_000

const openSettings = () => useUIStore.getState().requestSettingsJump('mcp')
const addServer = () => useUIStore.getState().requestSettingsJump('mcp', 'mcp.create')

export function McpSection({ directory }: Pick<SectionProps, 'directory'>) {
  const { t } = useI18n()
  const isConnected = useConfigStore((state) => state.isConnected)
  const servers = useMcpStatusStore(({ byDirectory }) => byDirectory[mcpStatusKey(directory)])
  const error = useMcpStatusStore(({ lastErrorKeys }) => lastErrorKeys[mcpStatusKey(directory)] ?? null)
  const configured = useMcpConfigStore((state) => state.getMcpServersForDirectory(directory))
  const [isRefreshing, setRefreshing] = useState(false)
  useEffect(() => {
    // `isConnected` is a dependency too, so a section that was mounted without a connection reads
    // both stores once there is one.
    if (!isConnected) return
    void useMcpStatusStore.getState().ensureFresh({ directory, silent: true, maxAgeMs })
    void useMcpConfigStore.getState().loadMcpConfigs({ directory })
  }, [directory, isConnected])
  const refresh = async () => {
    setRefreshing(true)
    // Both reads start together, and the icon spins until the slower one is done. `force` is
    // passed here but not in the effect above.
    await Promise.all([
      useMcpStatusStore.getState().refresh({ directory, silent: true }),
      useMcpConfigStore.getState().loadMcpConfigs({ directory, force: true }),
    ])
    setRefreshing(false)
  }

  const isOpen = useIsSectionOpen('mcp', false)
  // Without an answer this is empty, and each configured server then counts as untold below.
  const told = Object.values(servers ?? {})
  // Configured servers that the status answer doesn't name get a made-up status. If the answer has
  // a, and the configuration has a, b (disabled) and c, this yields b as 'disabled' and c as
  // 'untold'. Leaving out a matters, since names are the keys of the rows.
  const untold = configured
    .filter(({ name }) => !told.some((server) => server.name === name))
    .map(({ name, disabled }): McpServerStatus => ({ name, status: { status: disabled ? 'disabled' : 'untold' } }))
  // Sorted after joining, so a server keeps its place in the list when its real status replaces
  // the made-up one.
  const sorted = [...told, ...untold].sort((one, other) => one.name.localeCompare(other.name))
  // Before the first answer nobody knows whether there are any.
  if (!servers && !error && sorted.length === 0) return null
  // Disabled and untold servers count in the total: two connected out of five listed gives 2/5.
  const connected = sorted.filter(({ status }) => status.status === 'connected').length
  // `aria-disabled` leaves the button focusable and doesn't block clicks by itself. The test of
  // `isRefreshing` in the handler is what keeps a second press from starting another refresh.
  const refreshButton = (
    <IconButton
      icon="refresh"
      label={t('chat.workStatus.mcp.refresh')}
      className="size-6 pointer-coarse:size-touch"
      iconClassName={isRefreshing ? 'size-3.5 animate-spin' : 'size-3.5'}
      aria-disabled={isRefreshing}
      onClick={() => void (isRefreshing || refresh())}
    />
  )
  return (
    <CollapsibleWorkStatusSection
      id="mcp"
      icon="plug-2"
      title={t('chat.workStatus.section.mcp')}
      summary={sorted.length > 0 && `${connected}/${sorted.length}`}
      control={isOpen && refreshButton}
    >
      {error && (
        <WorkStatusNote>
          {t('chat.workStatus.mcp.unread')} {error}
        </WorkStatusNote>
      )}
      {sorted.length === 0 && !error && <WorkStatusNote>{t('chat.workStatus.mcp.none')}</WorkStatusNote>}
      {sorted.map((server) => (
        <ServerRow key={server.name} directory={directory} {...server} />
      ))}
      <div className="px-2 py-1 text-meta">
        <LinkButton isAlone onClick={sorted.length > 0 ? openSettings : addServer}>
          {t(`chat.workStatus.mcp.${sorted.length > 0 ? 'setUp' : 'add'}`)}
        </LinkButton>
      </div>
    </CollapsibleWorkStatusSection>
  )
}

/**
 * Words for states that are shown as plain text. One that isn't listed here appears under its raw
 * name, so a new state of the server still shows something.
 */
const states: Partial<Record<string, TranslationKey>> = {
  pending: 'chat.workStatus.mcp.state.pending',
  disabled: 'chat.workStatus.mcp.state.disabled',
  untold: 'chat.workStatus.mcp.state.untold',
}

/**
 * The switch follows the status from the store, not the wish of the user: after a connect that
 * ends in 'failed' it is still off, and the row offers another try through the same `change`.
 */
function ServerRow({ name, status, directory }: McpServerStatus & { directory: string }) {
  const { t } = useI18n()
  const [isBusy, setBusy] = useState(false)
  const diagnostic = useMcpStatusStore(({ diagnosticsByDirectory }) => diagnosticsByDirectory[mcpStatusKey(directory)]?.[name])
  const isConnected = status.status === 'connected'
  // The diagnostic goes before the error in the status. The `in` test is needed because not each
  // kind of status has that field.
  const error = diagnostic?.error ?? ('error' in status ? status.error : undefined)

  /** Whatever comes of it, the row then shows how the server stands. */
  const change = async (isWanted: boolean) => {
    // Leaves before the row is marked busy, as nothing is sent to the server. Switching off is not
    // held up by this.
    if (isWanted && status.status === 'needs_auth') return askToSignIn()
    setBusy(true)
    const { connect, disconnect, refresh, getStatusForDirectory } = useMcpStatusStore.getState()
    const tellFailure = (description?: string) => toast.error(t('chat.workStatus.mcp.failed', { name }), { description })
    try {
      await (isWanted ? connect : disconnect)(name, directory)
      // Read anew from the store: `status` in this closure is still the one from before the call.
      // A connect can return without throwing and yet leave the server failed, and that has to be
      // told as well.
      const now = getStatusForDirectory(directory)[name]?.status
      if (isWanted && now?.status === 'failed') tellFailure('error' in now ? now.error : undefined)
    } catch (failure) {
      tellFailure(explainFailure(failure))
      // After a throw it is open how the server stands, so it is asked again. The row stays busy
      // meanwhile, because `finally` waits for this.
      await refresh({ directory, silent: true })
    } finally {
      setBusy(false)
    }
  }
  // Declared after `change`, which may still call it: that happens on a click, when the whole
  // render has run.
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
          {!['connected', 'needs_auth', 'failed'].includes(status.status) && (
            <WorkStatusText>{states[status.status] ? t(states[status.status]!) : status.status}</WorkStatusText>
          )}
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
