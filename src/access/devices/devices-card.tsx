/*
 * Shows the devices that have access together with the pairings still pending, and offers to add a
 * device or to purge revoked ones. One reader fetches both lists, and useFollowed hands out their
 * value, a failure flag and a reload. The rows, the dialog and the purge all get that reload, so a
 * change shows by reading the lists again and not by editing them here.
 */
import { useState } from 'react'
import { NoteRow } from '../../kit/settings/note-row'
import { RetryRow } from '../../kit/settings/retry-row'
import { SettingsCard, SettingsCardRow } from '../../kit/settings/settings-card'
import { useI18n } from '../../i18n/i18n-provider'
import { Button } from '../../ui/button'
import { LinkButton } from '../../ui/link-button'
import { toast } from '../../ui/toast'
import { useMinuteClock } from '../../ui/use-ticker'
import { useFollowed } from '../use-followed'
import { AddDeviceDialog } from './add-device-dialog'
import { cancelPairing, listClients, listPairings, type PendingPairing, purgeRevokedClients } from './client-auth-api'
import { DeviceRow } from './device-row'

/**
 * Both requests must succeed: if either fails the whole read fails, so the card never takes one
 * list without the other. Kept outside the component, the function stays the same one from render
 * to render.
 */
const readDevices = async () => {
  const [clients, { pending }] = await Promise.all([listClients(), listPairings()])
  return { clients, pending }
}

/** Who may use the window's server from elsewhere, and letting in another device. */
export function DevicesCard() {
  const { t } = useI18n()
  const { value, hasFailed, reload } = useFollowed(readDevices, 5_000)
  // Empty lists stand in until the first answer, so the code below needs no null checks. The note
  // about an empty list therefore tests value too, or it would show while loading.
  const { clients, pending } = value ?? { clients: [], pending: [] }
  const [isAdding, setAdding] = useState(false)
  const hasRevoked = clients.some(({ revokedAt }) => revokedAt)
  // The reload follows only a successful purge; a failure leaves the list alone and is told by a
  // toast.
  const purge = () => {
    purgeRevokedClients().then(reload, (error: unknown) => toast.failure(t('settings.remoteInstances.clientAuth.purgeFailed'), error))
  }
  // The clients are copied before sorting, because sort works in place and would reorder the value
  // that was read. A device in use against a revoked one gives 0 - 1, so revoked devices sink to
  // the end, and the stable sort keeps the order within both groups.
  return (
    <SettingsCard
      title={t('settings.remoteInstances.clientAuth.title')}
      description={t('settings.remoteInstances.clientAuth.description')}
      settingsItem="remote-instances.devices"
      headerEnd={
        <Button variant="outline" size="sm" onClick={() => setAdding(true)}>
          {t('settings.remoteInstances.addDevice.title')}
        </Button>
      }
    >
      {!value && hasFailed && <RetryRow problem={t('settings.remoteInstances.clientAuth.loadFailed')} onRetry={reload} />}
      {!value && !hasFailed && <NoteRow text={t('common.loading')} />}
      {value && clients.length + pending.length === 0 && <NoteRow text={t('settings.remoteInstances.clientAuth.empty')} />}
      {pending.map((pairing) => (
        <PendingRow key={pairing.id} pairing={pairing} onChange={reload} />
      ))}
      {[...clients]
        .sort((one, other) => Number(one.revokedAt !== undefined) - Number(other.revokedAt !== undefined))
        .map((client) => (
          <DeviceRow key={client.id} client={client} clients={clients} onChange={reload} />
        ))}
      {hasRevoked && (
        <p className="px-3.5 py-2.5 text-meta">
          <LinkButton onClick={purge}>{t('settings.remoteInstances.clientAuth.actions.purge')}</LinkButton>
        </p>
      )}
      <AddDeviceDialog isOpen={isAdding} onClose={() => setAdding(false)} onChange={reload} />
    </SettingsCard>
  )
}

/** A link that nobody has used yet. */
function PendingRow({ pairing, onChange }: { pairing: PendingPairing; onChange: () => Promise<void> }) {
  const { t } = useI18n()
  // Rounded up and never below 1: with 61 seconds left it says 2 minutes, with 10 seconds left or
  // just after expiry it says 1.
  const minutes = Math.max(1, Math.ceil((Date.parse(pairing.expiresAt) - useMinuteClock()) / 60_000))
  // On success the parent reads the lists again, which is what takes this row away.
  const cancel = () => {
    cancelPairing(pairing.id).then(onChange, (error: unknown) => toast.failure(t('settings.remoteInstances.pending.cancelFailed'), error))
  }
  return (
    <SettingsCardRow
      label={pairing.label || t('settings.remoteInstances.pending.title')}
      description={t('settings.remoteInstances.pending.timeLeft', { minutes })}
    >
      <Button variant="outline" size="sm" onClick={cancel}>
        {t('settings.common.actions.cancel')}
      </Button>
    </SettingsCardRow>
  )
}
