import { useEffect, useState } from 'react'
import { type IdleStop, idleStop, spacesStatus, spacesSwitch } from '../../contract/spaces'
import { useI18n } from '../../i18n/i18n-provider'
import { byCount } from '../../i18n/plural-forms'
import { SettingsPageFrame } from '../../kit/settings/page-frame'
import { SettingsCard, SettingsCardRow } from '../../kit/settings/settings-card'
import { callServer } from '../../runtime/call-server'
import { useUIStore } from '../../shell/ui-store'
import { confirmQuestion } from '../../ui/dialogs/confirm-question'
import { NumberInput } from '../../ui/number-input'
import { toast } from '../../ui/toast'
import { ToggleSwitch } from '../../ui/toggle-switch'
import { SpaceRow } from '../page/space-row'
import { refreshSpaces, useSpacesStore } from '../state/spaces-store'
import { MachineCard, PlaceCard } from './place-cards'

const status = '/api/spaces/status'

export function IsolatedSpacesPage() {
  const { t } = useI18n()
  const isEnabled = useUIStore((state) => state.isolatedSpacesEnabled)
  return (
    <SettingsPageFrame title={t('settings.morvalen.spaces.title')} description={t('settings.morvalen.spaces.description')}>
      <SettingsCard>
        <EnabledRow isEnabled={isEnabled} />
        {isEnabled && <IdleStopRows />}
      </SettingsCard>
      {isEnabled && <PlaceCard />}
      {isEnabled && <MachineCard />}
      {isEnabled && <LeftSpaces />}
    </SettingsPageFrame>
  )
}

function EnabledRow({ isEnabled }: { isEnabled: boolean }) {
  const { t } = useI18n()
  const [isBusy, setBusy] = useState(false)
  const failure = t('common.failure.noAnswer')
  const change = async (enabled: boolean) => {
    setBusy(true)
    try {
      const { spaces } = await callServer(status, spacesStatus, { failure })
      const count = spaces?.filter(({ state }) => state === 'running' || state === 'preparing').length ?? 0
      const isAgreed = enabled || count === 0 || (await confirmQuestion.ask({
        title: t('settings.morvalen.spaces.turnOff.title'),
        message: t(byCount(count, 'settings.morvalen.spaces.turnOff.stopsSingle', 'settings.morvalen.spaces.turnOff.stopsPlural'), { count }),
        action: t('settings.morvalen.spaces.turnOff.confirm'),
        decline: t('settings.morvalen.spaces.turnOff.cancel'),
      }))
      if (isAgreed) {
        const answer = await callServer(status, spacesSwitch, { method: 'PUT', body: { enabled }, failure })
        useUIStore.setState({ isolatedSpacesEnabled: answer.enabled })
        for (const { name, message } of answer.stillRunning) toast.warning(t('settings.morvalen.spaces.turnOff.stillRunning', { name, reason: message }))
      }
    } catch (error) {
      toast.error(t('settings.morvalen.spaces.switchFailed', { reason: (error as Error).message }))
    }
    setBusy(false)
  }
  return (
    <SettingsCardRow
      settingsItem="general.isolated-spaces"
      labelId="isolated-spaces"
      label={t('settings.morvalen.spaces.field.enabled')}
      description={t('settings.morvalen.spaces.field.enabledInfo')}
    >
      <ToggleSwitch aria-labelledby="isolated-spaces" checked={isEnabled} loading={isBusy} disabled={isBusy} onCheckedChange={(enabled) => void change(enabled)} />
    </SettingsCardRow>
  )
}

let lastSave = 0

function IdleStopRows() {
  const { t } = useI18n()
  const [setting, setSetting] = useState<IdleStop | null>(null)
  const failure = t('common.failure.noAnswer')
  useEffect(() => void callServer('/api/spaces/idle-stop', idleStop, { failure }).then(setSetting, () => {}), [failure])
  if (!setting) return null
  const save = (next: IdleStop) => {
    const number = ++lastSave
    setSetting(next)
    callServer('/api/spaces/idle-stop', idleStop, { method: 'PUT', body: next, failure }).catch((error: Error) => {
      if (number !== lastSave) return
      setSetting(setting)
      toast.error(t('settings.morvalen.spaces.switchFailed', { reason: error.message }))
    })
  }
  return (
    <>
      <SettingsCardRow
        settingsItem="general.isolated-spaces-idle-stop"
        labelId="idle-stop"
        label={t('settings.morvalen.spaces.idleStop.enabled')}
        description={t('settings.morvalen.spaces.idleStop.enabledInfo')}
      >
        <ToggleSwitch aria-labelledby="idle-stop" checked={setting.enabled} onCheckedChange={(enabled) => save({ ...setting, enabled })} />
      </SettingsCardRow>
      {setting.enabled && (
        <SettingsCardRow labelId="idle-hours" label={t('settings.morvalen.spaces.idleStop.after')}>
          <NumberInput
            aria-labelledby="idle-hours"
            value={setting.hours}
            min={1}
            max={168}
            deferExternalValueWhileFocused
            onValueChange={(hours) => save({ ...setting, hours })}
          />
        </SettingsCardRow>
      )}
    </>
  )
}

/** Nothing else leads to them any more. */
function LeftSpaces() {
  const { t } = useI18n()
  const journey = useSpacesStore((state) => state.journey)
  useEffect(() => void refreshSpaces(), [])
  const left = [...(journey?.values() ?? [])].filter(({ projectDirectory }) => projectDirectory === null)
  if (left.length === 0) return null
  return (
    <SettingsCard title={t('settings.morvalen.spaces.withoutProject.title')}>
      <ul className="divide-y divide-border">{left.map((space) => <SpaceRow key={space.id} space={space} showFolder />)}</ul>
    </SettingsCard>
  )
}
