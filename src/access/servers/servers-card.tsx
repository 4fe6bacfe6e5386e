/*
 * Lists the saved servers in the settings, with a form to add one and, in each row, buttons to
 * change or remove it and, depending on the shell, to go there or make it the default. The list
 * itself lives in `servers`: saving, removing and choosing the default are followed by
 * `servers.reload()`, and after saving a form closes only when that is done. Where the window
 * moves to another server from here, the chat takes the place of the settings.
 */
import { useState } from 'react'
import { NoteRow } from '../../kit/settings/note-row'
import { RetryRow } from '../../kit/settings/retry-row'
import { SettingsCard, SettingsCardRow } from '../../kit/settings/settings-card'
import { useI18n } from '../../i18n/i18n-provider'
import { getRuntimeKey } from '../../runtime/endpoint'
import { chooseDefaultHost, type DesktopHost, removeDesktopHost } from '../../runtime/hosts/desktop-hosts'
import { hostApiUrl, hostDisplayLabel, isRelayOnly } from '../../runtime/hosts/host-addresses'
import { leaveServer } from '../../runtime/hosts/host-routes'
import { isDesktopShell, isPhoneShell } from '../../runtime/platform'
import { returnToChat } from '../../shell/show-chat'
import { leaveForms } from '../../shell/unsaved-forms'
import { StatusBadge } from '../../ui/badges'
import { Button } from '../../ui/button'
import { confirmQuestion } from '../../ui/dialogs/confirm-question'
import { IconButton } from '../../ui/icon-button'
import { toast } from '../../ui/toast'
import { useProbeCache } from './probe-cache'
import { useOpener } from '../use-opener'
import { ConnectionLogButton } from './connection-log-button'
import { connectBy, goToServer, offerToGo } from './go-to-server'
import { ConnectingProblem, ScanButton } from './scan-button'
import { ServerForm } from './server-form'
import { describeProbe } from './server-status'
import { StatusDot } from './status-dot'
import { useConnecting } from './use-connecting'
import type { Servers } from './use-servers'

/** Servers elsewhere that the desktop application can work with. */
export function ServersCard({ servers }: { servers: Servers }) {
  const { t } = useI18n()
  const [isAdding, setAdding] = useState(false)
  // This computer's own server and the SSH instances come in the same list, but get no row here.
  const saved = servers.servers.filter(({ id }) => id !== 'local' && !servers.ssh.some((instance) => instance.id === id))
  const { opener, returnFocus } = useOpener()
  const close = () => {
    setAdding(false)
    returnFocus()
  }
  // Follows a scanned or typed text. If the window works with another server afterwards, the
  // settings give way to the chat. If it stayed, there is no problem and somebody still waits, the
  // list is loaded and the form closed. Otherwise the form stays as it is.
  const connecting = useConnecting(async (text, isWanted) => {
    // Read before the wait, since only by comparing the two keys can one tell later whether the
    // window has moved.
    const before = getRuntimeKey()
    const problem = await connectBy(text, isWanted)
    // Whoever holds the phone before a server's screen wants to work there.
    if (getRuntimeKey() !== before) await returnToChat()
    else if (problem === null && isWanted()) await servers.reload().then(close)
    return problem
  })
  return (
    <SettingsCard
      title={t('settings.remoteInstances.direct.title')}
      description={t('settings.remoteInstances.direct.description')}
      settingsItem="remote-instances.servers"
      headerEnd={
        !isAdding && (
          <Button ref={opener} variant="outline" size="sm" onClick={() => setAdding(true)}>
            {t('settings.remoteInstances.direct.actions.add')}
          </Button>
        )
      }
    >
      {isAdding && (
        <div className="flex flex-col gap-4 px-3.5 py-3">
          {isPhoneShell() && <ScanButton connecting={connecting} variant="outline" />}
          <ConnectingProblem connecting={connecting} />
          <ServerForm
            submitLabel={t('settings.remoteInstances.direct.actions.add')}
            onSaved={() => servers.reload().then(close)}
            onCancel={close}
          />
        </div>
      )}
      {servers.failure && <RetryRow problem={servers.failure} onRetry={servers.reload} />}
      {saved.map((host) => (
        <ServerRow key={host.id} host={host} servers={servers} />
      ))}
      {saved.length === 0 && !isAdding && !servers.failure && <NoteRow text={t('settings.remoteInstances.direct.state.empty')} />}
      {isPhoneShell() && (
        <div className="p-2">
          <ConnectionLogButton size="sm" />
        </div>
      )}
    </SettingsCard>
  )
}

/**
 * One saved server. Its form opens below the row with the pencil, which is left out for servers
 * that are reached by relay only.
 */
function ServerRow({ host, servers }: { host: DesktopHost; servers: Servers }) {
  const { t } = useI18n()
  const [isEditing, setEditing] = useState(false)
  const { opener, returnFocus } = useOpener()
  // Also runs after a successful save. The form is gone then, so the focus goes back to the
  // pencil, which `opener` refers to.
  const closeForm = () => {
    setEditing(false)
    returnFocus()
  }
  // Locks the buttons of this row alone; the other rows stay usable.
  const [isBusy, setBusy] = useState(false)
  // Without an entry in the cache the state is neutral, with the text for a check that still runs.
  const { tone, text } = describeProbe(
    t,
    useProbeCache(({ byHostId }) => byHostId[host.id]),
  )
  const isDefault = servers.defaultId === host.id
  const label = hostDisplayLabel(host.label)

  // For actions that change what is saved. A failure is told and goes no further, so the list is
  // loaded again in either case, and the buttons stay locked until it is.
  const change = async (action: () => Promise<void>) => {
    setBusy(true)
    await action().catch((error: unknown) => toast.failure(t('settings.remoteInstances.direct.error.notSaved'), error))
    await servers.reload()
    setBusy(false)
  }
  const isCurrent = servers.current?.id === host.id
  // Moves the phone to this server. On a problem the settings stay open with a message; without
  // one the chat takes their place. Whoever keeps the unsaved forms ends it before anything is
  // locked.
  const go = async () => {
    // All that is half typed here is meant for the present server.
    if (!(await leaveForms(() => {}))) return
    setBusy(true)
    const problem = await goToServer(host)
    setBusy(false)
    if (problem) toast.error(label, { description: problem })
    else await returnToChat()
  }
  // Asks first, then removes. Only a phone leaves the server if it was the present one; in other
  // shells the window isn't moved from here, and the question has a text of its own for that case.
  const remove = async () => {
    const isMeant = await confirmQuestion.ask({
      title: t('settings.remoteInstances.direct.remove.question', { label }),
      message: t(`settings.remoteInstances.direct.remove.${isCurrent && !isPhoneShell() ? 'messageCurrent' : 'message'}`),
      action: t('settings.common.actions.delete'),
      destructive: true,
    })
    if (!isMeant) return
    // The steps after the removal stand inside `change` too: a removal that fails throws past
    // them, so the phone then stays with its server.
    await change(async () => {
      await removeDesktopHost(host.id)
      // `isCurrent` still has its value from the moment when the button was pressed, which is what
      // counts here, as the entry has just been removed.
      if (!isCurrent || !isPhoneShell()) return
      await returnToChat()
      leaveServer()
    })
  }
  return (
    <SettingsCardRow
      label={
        <span className="flex items-center gap-2">
          <StatusDot tone={tone} />
          <bdi className="truncate">{label}</bdi>
          {isCurrent && isPhoneShell() && <StatusBadge tone="info">{t('settings.remoteInstances.direct.current')}</StatusBadge>}
          {isDefault && isDesktopShell() && <StatusBadge tone="info">{t('settings.remoteInstances.direct.default')}</StatusBadge>}
        </span>
      }
      description={
        <span className="block ps-4 wrap-anywhere">
          {text} ·{' '}
          {isRelayOnly(host) ? t('settings.remoteInstances.direct.relayOnly') : <bdi dir="ltr">{hostDisplayLabel(hostApiUrl(host))}</bdi>}
        </span>
      }
      footer={
        isEditing && (
          <ServerForm
            host={host}
            submitLabel={t('settings.common.actions.saveChanges')}
            onCancel={closeForm}
            onSaved={(saved) => {
              // Another server has taken the place of the one that this window works with.
              if (isCurrent && saved.id !== host.id) offerToGo(saved)
              // The form waits for this promise and stays locked meanwhile, so it closes over a
              // list that has been loaded again.
              return servers.reload().then(closeForm)
            }}
          />
        )
      }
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
        {isPhoneShell() && !isCurrent && (
          <Button size="sm" variant="outline" disabled={isBusy} onClick={() => void go()}>
            {t('mobile.connect.action')}
          </Button>
        )}
        {!isRelayOnly(host) && (
          <IconButton
            ref={opener}
            icon="pencil"
            label={t('settings.remoteInstances.direct.editAria', { label })}
            disabled={isBusy}
            onClick={() => setEditing(!isEditing)}
          />
        )}
        <IconButton
          icon="delete-bin"
          label={t('settings.remoteInstances.direct.removeAria', { label })}
          disabled={isBusy}
          onClick={() => void remove()}
        />
      </span>
    </SettingsCardRow>
  )
}
