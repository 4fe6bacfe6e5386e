/*
 * Lists the passkeys of this server and lets the user add one for this device, delete one, or sign
 * out everywhere. The card loads the sign-in state once when it mounts and holds it for the rows.
 * The rows for adding and deleting do their own work on the server and then call back, so that the
 * card reads the whole state again instead of patching its list. Without a password on the server,
 * a note takes the place of all rows.
 */
import { useEffect, useState } from 'react'
import type { Passkey } from '../../../contract/access'
import { NoteRow } from '../../../kit/settings/note-row'
import { RetryRow } from '../../../kit/settings/retry-row'
import { SettingsCard, SettingsCardRow } from '../../../kit/settings/settings-card'
import { useI18n } from '../../../i18n/i18n-provider'
import { formatMessageTime } from '../../../i18n/message-time'
import { nameOfBrowser } from '../../../lib/browser-name'
import { isDesktopLocalRuntime } from '../../../runtime/desktop-bridge'
import {
  arePasskeysSupported,
  cancelPasskeyCeremony,
  isPasskeyCeremonyCancelled,
  listPasskeys,
  readPasskeyStatus,
  registerPasskey,
  removePasskey,
} from '../../../runtime/sign-in/passkeys'
import { signOutEverywhere } from '../../../runtime/sign-in/password'
import { leaveForms } from '../../../shell/unsaved-forms'
import { useUIStore } from '../../../shell/ui-store'
import { Button } from '../../../ui/button'
import { confirmQuestion } from '../../../ui/dialogs/confirm-question'
import { toast } from '../../../ui/toast'

/**
 * One reading of the server, replaced as a whole. `canAdd` speaks of this browser on this page,
 * the other two of the server.
 */
type SignIn = { hasPassword: boolean; canAdd: boolean; passkeys: readonly Passkey[] }

async function readSignIn(): Promise<SignIn> {
  // The status comes first because it decides the rest: passkeys are asked for only where sign-in
  // is enabled, and otherwise the list is empty without a second request.
  const { enabled, rpID } = await readPasskeyStatus()
  // The browser uses a passkey only on pages of the name that it was made for, and this page may come from another server.
  return {
    hasPassword: enabled,
    canAdd: arePasskeysSupported() && rpID === location.hostname,
    passkeys: enabled ? await listPasskeys() : [],
  }
}

/** How people sign in to this server besides its password. */
export function PasskeysCard() {
  const { t } = useI18n()
  const [known, setKnown] = useState<SignIn | null>(null)
  const [hasFailed, setFailed] = useState(false)
  useEffect(() => {
    readSignIn().then(setKnown, () => setFailed(true))
    // Leaving the page ends a passkey prompt that is still open, so it does not outlive the card
    // that started it.
    return cancelPasskeyCeremony
  }, [])
  // Never rejects, so the rows that await it report only failures of their own action. When the
  // action worked but this reading fails, the success is still announced and the card turns to its
  // retry row.
  const readAgain = async () => {
    const read = await readSignIn().catch(() => null)
    if (read) setKnown(read)
    setFailed(!read)
  }
  return (
    <SettingsCard title={t('settings.morvalen.passkeys.title')} settingsItem="general.passkeys">
      {hasFailed && <RetryRow problem={t('settings.morvalen.passkeys.toast.loadFailed')} onRetry={readAgain} />}
      {!hasFailed && !known && <NoteRow text={t('settings.morvalen.passkeys.state.loading')} />}
      {!hasFailed && known?.hasPassword === false && (
        <NoteRow text={t(`settings.morvalen.passkeys.state.${isDesktopLocalRuntime() ? 'passwordAbove' : 'uiPasswordRequired'}`)} />
      )}
      {!hasFailed && known?.hasPassword && (
        <>
          <ThisDeviceRow canAdd={known.canAdd} onChange={readAgain} />
          {known.passkeys.length === 0 && <NoteRow text={t('settings.morvalen.passkeys.state.noneSaved')} />}
          {known.passkeys.map((passkey) => (
            <PasskeyRow key={passkey.id} passkey={passkey} onRemoved={readAgain} />
          ))}
          <SignOutRow />
        </>
      )}
    </SettingsCard>
  )
}

/**
 * The button is left out where this page can't make a passkey, and the description then says that
 * it is unsupported.
 */
function ThisDeviceRow({ canAdd, onChange }: { canAdd: boolean; onChange: () => Promise<void> }) {
  const { t } = useI18n()
  const [isAsking, setAsking] = useState(false)
  const add = async () => {
    // The same button starts and cancels. A second click only cancels the ceremony; the first call
    // is still waiting, and it is the one that shows the message and sets the button back.
    if (isAsking) return cancelPasskeyCeremony()
    setAsking(true)
    try {
      await registerPasskey()
      // The list is read again before the success is told, so the new passkey is normally on
      // screen when the message appears.
      await onChange()
      toast.success(t('settings.morvalen.passkeys.toast.added'))
    } catch (error) {
      // A cancelled setup was the user's own choice and gets a neutral message; other errors are
      // shown as failures.
      if (isPasskeyCeremonyCancelled(error)) toast.message(t('settings.morvalen.passkeys.toast.setupCanceled'))
      else toast.failure(t('settings.morvalen.passkeys.toast.addFailed'), error)
    }
    setAsking(false)
  }
  return (
    <SettingsCardRow
      label={t('settings.morvalen.passkeys.field.currentDevice')}
      description={t(`settings.morvalen.passkeys.field.${canAdd ? 'currentDeviceInfo' : 'unsupported'}`)}
    >
      {canAdd && (
        <Button variant={isAsking ? 'secondary' : 'outline'} size="sm" onClick={() => void add()}>
          {t(`settings.morvalen.passkeys.actions.${isAsking ? 'cancelSetup' : 'add'}`)}
        </Button>
      )}
    </SettingsCardRow>
  )
}

function PasskeyRow({ passkey, onRemoved }: { passkey: Passkey; onRemoved: () => Promise<void> }) {
  const { t } = useI18n()
  const [isBusy, setBusy] = useState(false)
  const timeFormat = useUIStore((state) => state.timeFormatPreference)
  const { id, label, rpID, createdAt, lastUsedAt } = passkey
  // The short name is for reading and for the delete button's label, while the full label remains
  // in the tooltip.
  const name = nameOfBrowser(label)
  // A passkey that was never used shows the time it was created, and the description switches from
  // "lastUsed" to "added" to match.
  const time = formatMessageTime(lastUsedAt ?? createdAt, timeFormat)
  const remove = async () => {
    setBusy(true)
    try {
      await removePasskey(id)
      // The new list normally no longer has this passkey, and the row goes away with it. Setting
      // `isBusy` back matters when the removal failed and the row stays.
      await onRemoved()
      toast.success(t('settings.morvalen.passkeys.toast.removed'))
    } catch (error) {
      toast.failure(t('settings.morvalen.passkeys.toast.removeFailed'), error)
    }
    setBusy(false)
  }
  return (
    <SettingsCardRow
      label={
        <bdi className="block truncate" title={label}>
          {name}
        </bdi>
      }
      description={[
        t(`settings.morvalen.passkeys.item.${lastUsedAt ? 'lastUsed' : 'added'}`, { time }),
        rpID !== location.hostname && t('settings.morvalen.passkeys.item.otherAddress', { address: rpID }),
      ]
        .filter(Boolean)
        .join(' · ')}
    >
      <Button
        variant="outline"
        size="sm"
        disabled={isBusy}
        aria-label={t('settings.morvalen.passkeys.actions.deleteAria', { label: name })}
        onClick={() => void remove()}
      >
        {t(isBusy ? 'settings.morvalen.passkeys.actions.removing' : 'settings.common.actions.delete')}
      </Button>
    </SettingsCardRow>
  )
}

function SignOutRow() {
  const { t } = useI18n()
  const [isBusy, setBusy] = useState(false)
  // Three steps in order: the question, then the unsaved forms, then the sign-out. Busy is set
  // inside the callback, so the button stays usable if `leaveForms` does not run it.
  const signOut = async () => {
    const isMeant = await confirmQuestion.ask({
      title: t('settings.morvalen.passkeys.signOut.question'),
      message: t('settings.morvalen.passkeys.signOut.message'),
      action: t('settings.morvalen.passkeys.actions.signOutEverywhere'),
      destructive: true,
    })
    if (!isMeant) return
    await leaveForms(async () => {
      setBusy(true)
      try {
        await signOutEverywhere()
        // The reload discards all state of the page, so the button is set back only after a
        // failure.
        location.reload()
      } catch (error) {
        setBusy(false)
        toast.failure(t('settings.morvalen.passkeys.toast.clearAuthFailed'), error)
      }
    })
  }
  return (
    <SettingsCardRow
      label={t('settings.morvalen.passkeys.signOut.title')}
      description={t('settings.morvalen.passkeys.signOut.description')}
      settingsItem="general.sign-out-everywhere"
    >
      <Button variant="outline" size="sm" disabled={isBusy} onClick={() => void signOut()}>
        {t(`settings.morvalen.passkeys.actions.${isBusy ? 'signingOut' : 'signOutEverywhere'}`)}
      </Button>
    </SettingsCardRow>
  )
}
