import { useState } from 'react'
import { NoteRow } from '../../kit/settings/note-row'
import { RetryRow } from '../../kit/settings/retry-row'
import { SettingsCard, SettingsCardRow } from '../../kit/settings/settings-card'
import { useI18n } from '../../i18n/i18n-provider'
import { chooseDefaultHost, type DesktopHost, removeDesktopHost } from '../../runtime/hosts/desktop-hosts'
import { hostApiUrl, hostDisplayLabel, isRelayOnly } from '../../runtime/hosts/host-addresses'
import { isDesktopShell, isPhoneShell } from '../../runtime/platform'
import { StatusBadge } from '../../ui/badges'
import { Button } from '../../ui/button'
import { confirmQuestion } from '../../ui/dialogs/confirm-question'
import { IconButton } from '../../ui/icon-button'
import { toast } from '../../ui/toast'
import { useProbeCache } from './probe-cache'
import { useOpener } from '../use-opener'
import { ConnectionLogButton } from './connection-log-button'
import { ServerForm } from './server-form'
import { describeProbe } from './server-status'
import { StatusDot } from './status-dot'
import type { Servers } from './use-servers'

/** Servers elsewhere that the desktop application can work with. */
export function ServersCard({ servers }: { servers: Servers }) {
  const { t } = useI18n()
  const [isAdding, setAdding] = useState(false)
  const saved = servers.servers.filter(({ id }) => id !== 'local' && !servers.ssh.some((instance) => instance.id === id))
  const { opener, returnFocus } = useOpener()
  const close = () => {
    setAdding(false)
    returnFocus()
  }
  return (
    <SettingsCard
      title={t('settings.remoteInstances.direct.title')}
      description={t('settings.remoteInstances.direct.description')}
      settingsItem="remote-instances.servers"
      headerEnd={!isAdding && <Button ref={opener} size="sm" onClick={() => setAdding(true)}>{t('settings.remoteInstances.direct.actions.add')}</Button>}
    >
      {isAdding && (
        <div className="px-3.5 py-3"><ServerForm submitLabel={t('settings.remoteInstances.direct.actions.add')} onSaved={() => servers.reload().then(close)} onCancel={close} /></div>
      )}
      {servers.failure && <RetryRow problem={servers.failure} onRetry={servers.reload} />}
      {saved.map((host) => <ServerRow key={host.id} host={host} servers={servers} />)}
      {saved.length === 0 && !isAdding && !servers.failure && (
        <NoteRow text={t('settings.remoteInstances.direct.state.empty')} />
      )}
      {isPhoneShell() && <div className="p-2"><ConnectionLogButton size="sm" /></div>}
    </SettingsCard>
  )
}

function ServerRow({ host, servers }: { host: DesktopHost; servers: Servers }) {
  const { t } = useI18n()
  const [isEditing, setEditing] = useState(false)
  const { opener, returnFocus } = useOpener()
  const closeForm = () => {
    setEditing(false)
    returnFocus()
  }
  const [isBusy, setBusy] = useState(false)
  const { tone, text } = describeProbe(t, useProbeCache(({ byHostId }) => byHostId[host.id]))
  const isDefault = servers.defaultId === host.id
  const label = hostDisplayLabel(host.label)

  const change = async (action: () => Promise<void>) => {
    setBusy(true)
    await action().catch((error: unknown) => toast.failure(t('settings.remoteInstances.direct.error.notSaved'), error))
    await servers.reload()
    setBusy(false)
  }
  const remove = async () => {
    const isMeant = await confirmQuestion.ask({
      title: t('settings.remoteInstances.direct.remove.question', { label }),
      message: t(`settings.remoteInstances.direct.remove.${servers.current?.id === host.id ? 'messageCurrent' : 'message'}`),
      action: t('settings.common.actions.delete'),
      destructive: true,
    })
    if (isMeant) await change(() => removeDesktopHost(host.id))
  }
  return (
    <SettingsCardRow
      label={(
        <span className="flex items-center gap-2">
          <StatusDot tone={tone} />
          <bdi className="truncate">{label}</bdi>
          {isDefault && isDesktopShell() && <StatusBadge tone="info">{t('settings.remoteInstances.direct.default')}</StatusBadge>}
        </span>
      )}
      description={(
        <span className="block ps-4 wrap-anywhere">
          {text} · {isRelayOnly(host) ? t('settings.remoteInstances.direct.relayOnly') : <bdi dir="ltr">{hostDisplayLabel(hostApiUrl(host))}</bdi>}
        </span>
      )}
      footer={isEditing && (
        <ServerForm
          host={host}
          submitLabel={t('settings.common.actions.saveChanges')}
          onCancel={closeForm}
          onSaved={() => servers.reload().then(closeForm)}
        />
      )}
    >
      <span className="flex items-center gap-1">
        {isDesktopShell() && (
          <IconButton
            icon={isDefault ? 'star-fill' : 'star'}
            label={t(`desktopHostSwitcher.actions.${isDefault ? 'defaultInstanceAria' : 'setAsDefaultAria'}`)}
            disabled={isBusy || isDefault}
            onClick={() => void change(() => chooseDefaultHost(host.id))}
          />
        )}
        {!isRelayOnly(host) && <IconButton ref={opener} icon="pencil" label={t('settings.remoteInstances.direct.editAria', { label })} disabled={isBusy} onClick={() => setEditing(!isEditing)} />}
        <IconButton icon="delete-bin" label={t('settings.remoteInstances.direct.removeAria', { label })} disabled={isBusy} onClick={() => void remove()} />
      </span>
    </SettingsCardRow>
  )
}
