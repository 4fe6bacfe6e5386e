/*
 * Shows the card for old sessions: what happens to them, after how many days, a run by hand and a
 * daily run. Changes and runs go through useSessionCleanup, which also reports how many sessions
 * are concerned and whether that is known. The period and the "only archived" flag are read from
 * the UI store. From status, isRunning and isDaily the card works out which controls are locked
 * and which message is shown.
 */
import { useState } from 'react'
import { settings } from '../../../contract/settings'
import { useI18n } from '../../../i18n/i18n-provider'
import { loadSessions } from '../../../sessions/lists/load-sessions'
import type { RetentionSettings } from '../../../sessions/operations/session-retention'
import { useUIStore } from '../../../shell/ui-store'
import { Button } from '../../../ui/button'
import { IconButton } from '../../../ui/icon-button'
import { TryAgainButton } from '../../../ui/load-failure'
import { NumberInput } from '../../../ui/number-input'
import { SettingsSegmentedControl } from '../../../ui/settings/settings-segmented-control'
import { ToggleSwitch } from '../../../ui/toggle-switch'
import { SettingsCardRow } from '../../../kit/settings/settings-card'
import { PreferenceCard } from '../../../kit/preferences/preference-card'
import { retentionSection } from './session-preferences'
import { amountOf, useSessionCleanup } from './use-session-cleanup'

/**
 * The field takes whole periods from 1 day up to this many.
 */
const longestPeriod = 365
/**
 * Comes from the settings contract, so the reset button, its label and the setting's initial value
 * stay the same number.
 */
const usualPeriod = settings.autoDeleteAfterDays.initial

/**
 * Three buttons stand for two settings, and each one writes both. Going from 'deleteArchived' to
 * 'delete' must also put the flag back to false; the action alone would not change anything.
 */
const choices = {
  archive: { sessionRetentionOnlyArchived: false, sessionRetentionAction: 'archive' },
  delete: { sessionRetentionOnlyArchived: false, sessionRetentionAction: 'delete' },
  deleteArchived: { sessionRetentionOnlyArchived: true, sessionRetentionAction: 'delete' },
} as const satisfies Record<string, RetentionSettings>

/** What becomes of old sessions. */
export function RetentionCard() {
  const { t } = useI18n()
  // refusals serves as the key of the number field: when it changes, React mounts the field anew,
  // and it starts again from the stored days instead of the text that was typed.
  const { isRunning, status, action, count, isDaily, refusals, change, switchDaily, cleanUpNow } = useSessionCleanup()
  const days = useUIStore((state) => state.autoDeleteAfterDays)
  const onlyArchived = useUIStore((state) => state.sessionRetentionOnlyArchived)
  // The count is relied on only in this state. The daily switch needs it too, but just for turning
  // on: once on, it can be turned off at any time, even during a run or after a failed load.
  const isKnown = status === 'ready'
  const hasFailed = status === 'error'
  // Nobody could say what a change would take along.
  const isLocked = isRunning || (isDaily && !isKnown)
  // Follows the focus, not the keystrokes. If a lock begins while the user is in the period field,
  // the field stays enabled until it is left; the reset button beside it is locked at once.
  const [isTyping, setTyping] = useState(false)

  // The order matters. A failed load is also not 'ready', so it is tested before 'loading', and
  // the count is looked at last. Status 'error' gives 'loadFailed' whatever the count is; 'ready'
  // with 0 gives 'none', which also disables the run button.
  const state = hasFailed ? 'loadFailed' : !isKnown ? 'loading' : count === 0 ? 'none' : amountOf(count)
  // The flag outweighs the action: with it set, the third button is shown as chosen even if the
  // stored action is 'archive', a pair that none of the buttons writes.
  const what = onlyArchived ? 'deleteArchived' : action
  const whatLabel = t('settings.morvalen.sessionRetention.field.whenSessionsExpire')
  const periodLabel = t('settings.morvalen.sessionRetention.field.retentionPeriod')
  const dailyLabel = t('settings.morvalen.sessionRetention.field.enableAutoCleanup')
  return (
    <PreferenceCard
      section={retentionSection}
      own={{
        'sessions.retention-action': (
          <SettingsCardRow
            key="action"
            label={whatLabel}
            description={t(`settings.morvalen.sessionRetention.option.${what}Info`)}
            settingsItem="sessions.retention-action"
          >
            <SettingsSegmentedControl
              aria-label={whatLabel}
              value={what}
              options={(['archive', 'delete', 'deleteArchived'] as const).map((value) => {
                // All options share one lock, so the choice stays visible but can't be moved while
                // it holds.
                return { value, label: t(`settings.morvalen.sessionRetention.option.${value}`), disabled: isLocked }
              })}
              onChange={(value) => void change(choices[value])}
            />
          </SettingsCardRow>
        ),
        'sessions.retention-period': (
          <SettingsCardRow key="period" label={periodLabel} settingsItem="sessions.retention-period">
            <span className="flex items-center gap-2">
              <NumberInput
                key={refusals}
                value={days}
                min={1}
                max={longestPeriod}
                // A pass may begin by itself. The field would lose the focus, and take half a number for a whole one.
                disabled={isLocked && !isTyping}
                onFocus={() => setTyping(true)}
                onBlur={() => setTyping(false)}
                deferExternalValueWhileFocused
                aria-label={periodLabel}
                onValueChange={(autoDeleteAfterDays) => void change({ autoDeleteAfterDays })}
              />
              <span className="text-meta text-muted-foreground">{t('settings.morvalen.sessionRetention.field.days')}</span>
              <IconButton
                icon="restart"
                label={t('settings.morvalen.sessionRetention.actions.resetRetention', { count: usualPeriod })}
                disabled={isLocked || days === usualPeriod}
                onClick={() => void change({ autoDeleteAfterDays: usualPeriod })}
              />
            </span>
          </SettingsCardRow>
        ),
        'sessions.retention-run': (
          <SettingsCardRow
            key="run"
            label={t('settings.morvalen.sessionRetention.manualCleanup.title')}
            description={<span role="status">{t(`settings.morvalen.sessionRetention.manualCleanup.${state}`, { count })}</span>}
            settingsItem="sessions.retention-run"
          >
            {hasFailed ? (
              <TryAgainButton onClick={loadSessions} />
            ) : (
              <Button variant="outline" size="sm" disabled={isRunning || !isKnown || count === 0} onClick={() => void cleanUpNow()}>
                {t(`settings.morvalen.sessionRetention.actions.${isRunning ? 'cleaningUp' : 'runCleanupNow'}`)}
              </Button>
            )}
          </SettingsCardRow>
        ),
        'sessions.auto-cleanup': (
          <SettingsCardRow key="daily" label={dailyLabel} settingsItem="sessions.auto-cleanup">
            <ToggleSwitch
              aria-label={dailyLabel}
              checked={isDaily}
              disabled={!isDaily && !isKnown}
              onCheckedChange={(isOn) => void switchDaily(isOn)}
            />
          </SettingsCardRow>
        ),
      }}
    />
  )
}
