/*
 * Shows the row that switches background notices on or off for this browser. One state value
 * drives the hint, the spinner and the switch: it is read through renewPush after mounting, goes
 * to 'changing' while a request runs, and then takes the wanted value. After a failure it takes
 * whatever a new read finds.
 */
import { useEffect, useId, useState } from 'react'
import { useI18n } from '../../../i18n/i18n-provider'
import { canSubscribeToPush, renewPush, subscribeToPush, unsubscribeFromPush } from '../../../runtime/push/push-subscription'
import { Spinner } from '../../../ui/spinner'
import { toast } from '../../../ui/toast'
import { ToggleSwitch } from '../../../ui/toggle-switch'
import { SettingsCardRow } from '../../../kit/settings/settings-card'

/**
 * 'reading' and 'changing' lock the switch. 'unknown' shows it as off but leaves it usable where
 * push is supported, so a failed read does not bar the user from trying.
 */
type PushState = 'reading' | 'changing' | 'on' | 'off' | 'unknown'

/** Notices for a browser without an open window. Only on when the server knows this browser. */
export function PushRow() {
  const { t } = useI18n()
  const id = useId()
  const isSupported = canSubscribeToPush()
  const [state, setState] = useState<PushState>(isSupported ? 'reading' : 'off')

  // A rejected read becomes 'unknown' here, so neither the effect nor change has to catch it.
  const readState = () =>
    renewPush().then(
      (isOn): PushState => (isOn ? 'on' : 'off'),
      (): PushState => 'unknown',
    )
  useEffect(() => {
    let isShown = true
    void readState().then((found) => isShown && setState(found))
    return () => {
      isShown = false
    }
  }, [])

  async function change(isOn: boolean): Promise<void> {
    setState('changing')
    try {
      await (isOn ? subscribeToPush() : unsubscribeFromPush())
      // Set only once the request has succeeded; until then the switch is locked and shows as off.
      setState(isOn ? 'on' : 'off')
    } catch (error) {
      console.warn('[Push]', error)
      if (isOn) {
        const description = t('settings.notifications.page.toast.enableBackgroundFailedHint')
        toast.error(t('settings.notifications.page.toast.enableBackgroundFailed'), { description })
      } else toast.error(t('settings.notifications.page.toast.disableBackgroundFailed'))
      // A failed request does not tell which side it left things on, so the state is read anew and
      // not simply turned back.
      setState(await readState())
    }
  }

  // Missing support comes first, because the effect also reads in an unsupported browser and may
  // end at 'unknown'.
  const hint = !isSupported ? 'unsupportedHint' : state === 'unknown' ? 'unknownHint' : 'supportedHint'
  return (
    <SettingsCardRow
      label={t('settings.notifications.page.push.enableLabel')}
      description={t(`settings.notifications.page.push.${hint}`)}
      labelId={id}
      descriptionId={`${id}hint`}
      settingsItem="notifications.push"
    >
      {state === 'changing' && (
        <span role="status" aria-label={t('settings.notifications.page.push.loadingAria')}>
          <Spinner />
        </span>
      )}
      <ToggleSwitch
        aria-labelledby={id}
        aria-describedby={`${id}hint`}
        checked={state === 'on'}
        disabled={!isSupported || state === 'reading' || state === 'changing'}
        onCheckedChange={(next) => void change(next)}
      />
    </SettingsCardRow>
  )
}
