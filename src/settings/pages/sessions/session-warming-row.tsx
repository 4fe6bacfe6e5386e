/*
 * Shows a switch whose value is read from OpenCode's configuration and written through the server.
 * A change shows at once and is turned back if the request fails. A counter of changes keeps late
 * answers, from the first read or from an older request, from overwriting what the user chose
 * last.
 */
import { useEffect, useId, useRef, useState } from 'react'
import { z } from 'zod'
import { useI18n } from '../../../i18n/i18n-provider'
import { callServer } from '../../../runtime/call-server'
import { opencodeClient } from '../../../runtime/opencode/client'
import { captureRuntime } from '../../../runtime/runtime-guard'
import { reportSettingsSaveState } from '../../../runtime/settings/settings-record'
import { ToggleSwitch } from '../../../ui/toggle-switch'
import { RetryNote } from '../../../kit/settings/retry-note'
import { SettingsCardRow } from '../../../kit/settings/settings-card'

/** A switch in OpenCode's own configuration. Not to be changed before it could be read. */
export function SessionWarmingRow() {
  const { t } = useI18n()
  const labelId = useId()
  // Null means not read yet; it mutes the row and locks the switch.
  const [isOn, setOn] = useState<boolean | null>(null)
  const [hasFailed, setFailed] = useState(false)
  // A ref, because it must be current inside running requests and needs no new render.
  const changes = useRef(0)
  // Runs on mounting and again when hasFailed changes. A failure sets it to true, and that run
  // stops at once, so nothing loops; the retry button sets it back to false, which starts a new
  // read.
  useEffect(() => {
    if (hasFailed) return undefined
    let isCurrent = true
    opencodeClient.getConfig().then(
      ({ warming }) => isCurrent && changes.current === 0 && setOn(Boolean(warming)),
      (error: unknown) => {
        console.warn('[session-warming] failed to read config', error)
        if (isCurrent) setFailed(true)
      },
    )
    return () => {
      isCurrent = false
    }
  }, [hasFailed])

  async function change(enabled: boolean): Promise<void> {
    const runtime = captureRuntime()
    // Numbers this change. If change 1 fails after change 2 has begun, 1 no longer equals the
    // counter, and the switch keeps the value of change 2.
    const own = (changes.current += 1)
    setOn(enabled)
    reportSettingsSaveState('saving')
    try {
      await callServer('/api/config/warming', z.unknown(), { method: 'PUT', body: { enabled } })
      // Without this a later getConfig could still answer with the value from before the change.
      opencodeClient.clearConfigCache()
      reportSettingsSaveState('saved')
    } catch {
      // A failure that belongs to a runtime no longer in use must not touch the switch or the save
      // status of the present one.
      if (!runtime.isCurrent()) return
      reportSettingsSaveState('error')
      if (own === changes.current) setOn(!enabled)
    }
  }
  return (
    <SettingsCardRow
      label={t('settings.morvalen.defaults.field.sessionWarming')}
      description={t('settings.morvalen.defaults.field.sessionWarmingInfo')}
      labelId={labelId}
      settingsItem="sessions.warming"
      isMuted={isOn === null}
      footer={hasFailed && <RetryNote problem={t('settings.morvalen.defaults.sessionWarming.unread')} onRetry={() => setFailed(false)} />}
    >
      <ToggleSwitch
        aria-labelledby={labelId}
        checked={isOn === true}
        disabled={isOn === null}
        onCheckedChange={(next) => void change(next)}
      />
    </SettingsCardRow>
  )
}
