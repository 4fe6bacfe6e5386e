/*
 * Builds the settings page for isolated spaces: the main switch, the idle stop, the cards for the
 * places, and spaces without a project. The flag in the UI store governs it all, and while it is
 * off only the switch is rendered. The switch changes that flag after the server has answered,
 * whereas the idle stop shows a new value at once and takes it back if saving fails. Spaces in the
 * lists come from the shared spaces store.
 */
import { useEffect, useState } from 'react'
import { type IdleStop, idleStop, spacesStatus, spacesSwitch } from '../../contract/spaces'
import { useI18n } from '../../i18n/i18n-provider'
import { byCount } from '../../i18n/plural-forms'
import { SettingsPageFrame } from '../../kit/settings/page-frame'
import { SettingsCard, SettingsCardRow } from '../../kit/settings/settings-card'
import { callServer } from '../../runtime/call-server'
import { explainFailure } from '../../sessions/describe-failure'
import { useUIStore } from '../../shell/ui-store'
import { confirmQuestion } from '../../ui/dialogs/confirm-question'
import { IconButton } from '../../ui/icon-button'
import { NumberInput } from '../../ui/number-input'
import { toast } from '../../ui/toast'
import { ToggleSwitch } from '../../ui/toggle-switch'
import { SpaceRow } from '../page/space-row'
import { refreshSpaces, useSpacesStore } from '../state/spaces-store'
import { MachineCard, PlaceCard } from './place-cards'

/**
 * Serves two calls: reading it tells which spaces exist, and a PUT turns the feature on or off.
 */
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
  // Turning off can stop spaces that are at work, so it first finds out how many there are and
  // asks. Turning on skips both.
  const change = async (enabled: boolean) => {
    setBusy(true)
    try {
      // A failed lookup becomes null and not an empty list, because "unknown" must still lead to a
      // question while "none" need not.
      const spaces = enabled
        ? []
        : await callServer(status, spacesStatus).then(
            (answer) => answer.spaces,
            () => null,
          )
      // Spaces being prepared count as well: one running, one preparing and one exited give 2.
      // Null passes through as null.
      const count = spaces?.filter(({ state }) => state === 'running' || state === 'preparing').length ?? null
      const stops =
        count !== null &&
        t(byCount(count, 'settings.morvalen.spaces.turnOff.stopsSingle', 'settings.morvalen.spaces.turnOff.stopsPlural'), { count })
      // The order matters, as the question is reached only when turning off with a count that is
      // above 0 or unknown. For an unknown count, stops is false and the message falls back to the
      // general one.
      const isAgreed =
        enabled ||
        count === 0 ||
        (await confirmQuestion.ask({
          title: t('settings.morvalen.spaces.turnOff.title'),
          message: stops || t('settings.morvalen.spaces.turnOff.unknown'),
          action: t('settings.morvalen.spaces.turnOff.confirm'),
          decline: t('settings.morvalen.spaces.turnOff.cancel'),
        }))
      if (isAgreed) {
        // The flag is taken from the server's answer, not from the request. Spaces that the server
        // couldn't stop are named one by one, each with its reason.
        const answer = await callServer(status, spacesSwitch, { method: 'PUT', body: { enabled } })
        useUIStore.setState({ isolatedSpacesEnabled: answer.enabled })
        for (const { name, message } of answer.stillRunning)
          toast.warning(t('settings.morvalen.spaces.turnOff.stillRunning', { name, reason: message }))
      }
    } catch (error) {
      toast.error(t('settings.morvalen.spaces.switchFailed', { reason: explainFailure(error) }))
    }
    // Reached after success, refusal and error alike, so the switch doesn't stay locked.
    setBusy(false)
  }
  return (
    <SettingsCardRow
      settingsItem="general.isolated-spaces"
      labelId="isolated-spaces"
      label={t('settings.morvalen.spaces.field.enabled')}
      description={t('settings.morvalen.spaces.field.enabledInfo')}
    >
      <ToggleSwitch
        aria-labelledby="isolated-spaces"
        checked={isEnabled}
        loading={isBusy}
        disabled={isBusy}
        onCheckedChange={(enabled) => void change(enabled)}
      />
    </SettingsCardRow>
  )
}

/**
 * Numbers the saves of the idle stop. It lives outside the component, so the numbering goes on
 * when the rows are mounted again.
 */
let lastSave = 0
const usualIdleHours = 8

function IdleStopRows() {
  const { t } = useI18n()
  const [setting, setSetting] = useState<IdleStop | null>(null)
  const [hasFailed, setFailed] = useState(false)
  useEffect(() => void callServer('/api/spaces/idle-stop', idleStop).then(setSetting, () => setFailed(true)), [])
  // Nothing is shown while loading, and a plain row after a failure. From here on there is a
  // setting, which save and the controls below rely on.
  if (!setting) return hasFailed ? <SettingsCardRow label={t('settings.morvalen.spaces.idleStop.loadFailed')} /> : null
  const save = (next: IdleStop) => {
    // Each save keeps its own number. If save 1 fails after save 2 has begun, 1 is no longer the
    // last number, so the late failure neither replaces the newer choice nor shows a toast.
    const number = ++lastSave
    // Shown before the server answers, so that the controls react at once. The answer of a
    // successful save isn't used.
    setSetting(next)
    callServer('/api/spaces/idle-stop', idleStop, { method: 'PUT', body: next }).catch((error: Error) => {
      if (number !== lastSave) return
      setSetting(setting)
      toast.error(t('settings.morvalen.spaces.switchFailed', { reason: explainFailure(error) }))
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
          {setting.hours !== usualIdleHours && (
            <IconButton
              icon="restart"
              label={t('settings.morvalen.spaces.idleStop.reset', { hours: usualIdleHours })}
              onClick={() => save({ ...setting, hours: usualIdleHours })}
            />
          )}
        </SettingsCardRow>
      )}
    </>
  )
}

/** Nothing else leads to them any more. */
function LeftSpaces() {
  const { t } = useI18n()
  const journey = useSpacesStore((state) => state.journey)
  // The cards above read the same store, so this refresh fills their lists too, even when no space
  // here lacks a project.
  useEffect(() => void refreshSpaces(), [])
  // Null marks a space without a project. An empty result leaves out the whole card, title
  // included.
  const left = [...(journey?.values() ?? [])].filter(({ projectDirectory }) => projectDirectory === null)
  if (left.length === 0) return null
  return (
    <SettingsCard title={t('settings.morvalen.spaces.withoutProject.title')}>
      <ul className="divide-y divide-border">
        {left.map((space) => (
          <SpaceRow key={space.id} space={space} showFolder />
        ))}
      </ul>
    </SettingsCard>
  )
}
