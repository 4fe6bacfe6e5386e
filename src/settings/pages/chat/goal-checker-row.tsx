/*
 * Draws the settings row that picks what checks a session goal: the small model or the classifier.
 * The stored choice is first weighed against the classifier's availability, and the result decides
 * between a two-way control and plain text, and which links stand below it. The row writes
 * sessionGoalChecker alone; sessionGoalEnabled is merely read, to mute the row.
 */
import { useSafetyModeAvailability } from '../../../config/models/safety-mode'
import { useI18n } from '../../../i18n/i18n-provider'
import { useSetting } from '../../../kit/preferences/setting-values'
import { SettingsCardRow } from '../../../kit/settings/settings-card'
import { useUIStore } from '../../../shell/ui-store'
import { LinkButton } from '../../../ui/link-button'
import { SettingsSegmentedControl } from '../../../ui/settings/settings-segmented-control'

/**
 * Reads the store at the click, outside of React, so the row does not render again when the
 * shell's state changes.
 */
const openSmallModel = () => useUIStore.getState().requestSettingsJump('sessions', 'sessions.small-model')

/** Without a classifier the small model judges, whatever is stored. */
export function GoalCheckerRow() {
  const { t } = useI18n()
  const [isOn] = useSetting('sessionGoalEnabled')
  const [stored, change] = useSetting('sessionGoalChecker')
  const { available, openSettings } = useSafetyModeAvailability()
  // A stored 'classifier' counts only while one is available. Otherwise the row shows
  // 'small-model' and leaves the stored value alone, so the earlier choice is back once the
  // classifier is set up.
  const checker = available && stored === 'classifier' ? stored : 'small-model'
  const label = t('settings.morvalen.visual.goal.checkerLabel')
  // Blocks the two options, but not the links beneath: the model and the classifier can be set up
  // while goals are off.
  const disabled = !isOn
  return (
    <SettingsCardRow
      label={label}
      description={t('settings.morvalen.visual.goal.checkerInfo')}
      settingsItem="chat.session-goal-checker"
      settings={['sessionGoalChecker']}
      isMuted={disabled}
    >
      {available && (
        <SettingsSegmentedControl
          aria-label={label}
          value={checker}
          options={[
            { value: 'small-model', label: t('settings.morvalen.visual.goal.checker.smallModel'), disabled },
            { value: 'classifier', label: t('settings.morvalen.visual.goal.checker.classifier'), disabled },
          ]}
          onChange={change}
        />
      )}
      {!available && (
        <span className={disabled ? 'text-muted-foreground' : ''}>{t('settings.morvalen.visual.goal.checker.smallModel')}</span>
      )}
      <span className="flex basis-full flex-wrap justify-end gap-x-4 gap-y-1 text-meta">
        {checker === 'small-model' && (
          <LinkButton isAlone onClick={openSmallModel}>
            {t('settings.morvalen.visual.goal.checker.smallModelLink')}
          </LinkButton>
        )}
        {!available && (
          <LinkButton isAlone onClick={openSettings}>
            {t('settings.morvalen.visual.goal.checker.setUp')}
          </LinkButton>
        )}
      </span>
    </SettingsCardRow>
  )
}
