/*
 * Draws one device's row in the settings and lets the user rename the device or revoke its access.
 * Its dot and state line come from describeDevice, worked out with the minute clock. Neither
 * action patches the row: each sends its request and then calls onChange, and new data comes back
 * in through the props. Revoking runs in a fixed order: question, revocation, the tunnel's link if
 * wanted, reload.
 */
import { type FormEvent, type KeyboardEvent, useState } from 'react'
import { SettingsCardRow } from '../../kit/settings/settings-card'
import type { Client } from '../../contract/devices'
import { formatDate } from '../../i18n/format-date'
import { formatList } from '../../i18n/format-list'
import { useI18n } from '../../i18n/i18n-provider'
import { timeOfDay } from '../../i18n/message-time'
import { useUIStore } from '../../shell/ui-store'
import { StatusBadge } from '../../ui/badges'
import { Button } from '../../ui/button'
import { mergeClassNames } from '../../ui/class-names'
import { confirmQuestion } from '../../ui/dialogs/confirm-question'
import { IconButton } from '../../ui/icon-button'
import { Input } from '../../ui/input'
import { selectText } from '../../ui/select-text'
import { toast } from '../../ui/toast'
import { useMinuteClock } from '../../ui/use-ticker'
import { readTunnelStatus, renewTunnelLink } from '../tunnel/tunnel-api'
import { renameClient, revokeClient } from './client-auth-api'
import { describeDevice } from './device-state'

/**
 * Besides its own client the row takes the whole list, as the question before revoking names the
 * devices that this one invited.
 */
export function DeviceRow({ client, clients, onChange }: { client: Client; clients: readonly Client[]; onChange: () => Promise<void> }) {
  const { t } = useI18n()
  const [isBusy, setBusy] = useState(false)
  const [isRenaming, setRenaming] = useState(false)
  const preference = useUIStore((state) => state.timeFormatPreference)
  // The spread adds the time of day in the form the user prefers; reading the preference from the
  // store redraws the row when it changes.
  const formatTime = (time: number) => formatDate(time, { month: 'short', day: 'numeric', ...timeOfDay(preference) })
  const {
    isConnected,
    text: [key, params],
  } = describeDevice(client, useMinuteClock(), formatTime)
  const { id, label, devicePlatform, revokedAt, isCaller } = client

  // Collects what the question has to tell before it opens: the devices invited by this one, and
  // whether a tunnel is active. A refusal leaves everything as it was.
  const revoke = async () => {
    // Looks one step down only and leaves out those already revoked: if this device invited B and
    // C, C is revoked, and B invited D, the question names just B.
    const invited = clients.filter((other) => other.invitedBy === id && !other.revokedAt).map((other) => other.label)
    // Every device can read the link of the tunnel, and would come back by it.
    const tunnel = isCaller ? null : await readTunnelStatus().catch(() => null)
    // The caller's own device and a failed read both give null, so the question then comes without
    // the option about the tunnel.
    const isTunnelOpen = tunnel?.active === true
    // Has to start equal to the option's isOn below, as this value stands if choose is never
    // called. Without an open tunnel it stays false.
    let closesTunnel = isTunnelOpen
    const message = t(`settings.remoteInstances.clientAuth.revoke.${isCaller ? 'messageCaller' : 'message'}`)
    const isMeant = await confirmQuestion.ask({
      title: t('settings.remoteInstances.clientAuth.revoke.question', { label }),
      message:
        invited.length === 0
          ? message
          : `${message} ${t('settings.remoteInstances.clientAuth.revoke.invited', { labels: formatList(invited) })}`,
      action: t('settings.remoteInstances.clientAuth.actions.revoke'),
      destructive: true,
      ...(isTunnelOpen && {
        option: {
          label: t('settings.remoteInstances.clientAuth.revoke.closeTunnel'),
          isOn: true,
          choose: (isOn: boolean) => void (closesTunnel = isOn),
        },
      }),
    })
    if (!isMeant) return
    // Set after the answer, so that a refused question has no busy state to undo.
    setBusy(true)
    // Takes the text first and the error later, so that one helper fits both rejection handlers
    // below. It returns nothing, which turns the failure into a settled promise.
    const tellFailure = (text: string) => (error: unknown) => void toast.failure(text, error)
    // Catches its own failure: the device is already revoked by then, so the user gets a toast
    // about the link alone, and the reload still follows.
    const renewLink = () => renewTunnelLink({ endsSessions: true }).catch(tellFailure(t('settings.morvalen.tunnel.toast.linkFailed')))
    // The link is renewed only once the revocation has succeeded. If revokeClient rejects, the
    // first then is skipped and the second one's failure handler runs in place of onChange.
    await revokeClient(id)
      .then(() => (closesTunnel ? renewLink() : undefined))
      .then(onChange, tellFailure(t('settings.remoteInstances.clientAuth.revoke.failed', { label })))
    setBusy(false)
  }
  const rename = async (event: FormEvent<HTMLFormElement>) => {
    event.preventDefault()
    // The field is uncontrolled, so its value is read from the form. This has to come before the
    // await, as currentTarget is cleared once the event has been dispatched.
    const name = String(new FormData(event.currentTarget).get('name')).trim()
    // A name of blanks trims to nothing and counts as no change, as does the old name: no request
    // goes out and the form just closes.
    if (name && name !== label) {
      await renameClient(id, name).then(onChange, (error: unknown) =>
        toast.failure(t('settings.remoteInstances.clientAuth.renameFailed'), error),
      )
    }
    // Also reached when the server refuses the name, since that failure ends in the toast above.
    setRenaming(false)
  }
  return (
    <SettingsCardRow
      isMuted={revokedAt !== undefined}
      label={
        <span className="flex items-center gap-2">
          <Dot isOn={isConnected} isGone={revokedAt !== undefined} />
          <bdi className="truncate">{label}</bdi>
          {devicePlatform && <StatusBadge>{platformNames[devicePlatform.toLowerCase()] ?? devicePlatform}</StatusBadge>}
          {isCaller && <StatusBadge tone="info">{t('settings.remoteInstances.clientAuth.state.thisDevice')}</StatusBadge>}
        </span>
      }
      description={<span className={mergeClassNames('block ps-4', isConnected && 'text-success')}>{t(key, params)}</span>}
      footer={
        isRenaming && (
          <form className="flex gap-2 pb-1" onSubmit={rename} onKeyDown={(event) => leaveByEscape(event, () => setRenaming(false))}>
            <Input
              name="name"
              autoFocus
              defaultValue={label}
              onFocus={selectText}
              maxLength={200}
              aria-label={t('settings.remoteInstances.clientAuth.nameAria')}
            />
            <Button type="submit" variant="outline">
              {t('settings.common.actions.rename')}
            </Button>
          </form>
        )
      }
    >
      {!revokedAt && (
        <IconButton
          icon="pencil"
          label={t('settings.remoteInstances.clientAuth.actions.renameAria', { label })}
          onClick={() => setRenaming(!isRenaming)}
        />
      )}
      <Button
        variant="outline"
        size="sm"
        disabled={isBusy || revokedAt !== undefined}
        aria-label={t('settings.remoteInstances.clientAuth.actions.revokeAria', { label })}
        onClick={() => void revoke()}
      >
        {t('settings.remoteInstances.clientAuth.actions.revoke')}
      </Button>
    </SettingsCardRow>
  )
}

/** The settings would close with it. */
function leaveByEscape(event: KeyboardEvent, leave: () => void): void {
  // Other keys pass on untouched, so typing in the field works as usual.
  if (event.key !== 'Escape') return
  event.stopPropagation()
  leave()
}

/**
 * Keys are in lower case because the row lowers devicePlatform before the lookup: "Darwin" finds
 * macOS. A platform without an entry is shown as it was sent.
 */
const platformNames: Record<string, string> = { darwin: 'macOS', win32: 'Windows', linux: 'Linux', ios: 'iPhone', android: 'Android' }

/**
 * Connected goes before gone, and faint before plain grey. Hidden from screen readers, as the
 * description beside it says the same in words.
 */
function Dot({ isOn, isGone }: { isOn: boolean; isGone: boolean }) {
  const colour = isOn ? 'bg-success' : isGone ? 'bg-foreground/15' : 'bg-muted-foreground/60'
  return <span aria-hidden="true" className={mergeClassNames('size-2 shrink-0 rounded-full', colour)} />
}
