/*
 * Shows a row saying that the setup couldn't be loaded, with a button that calls `onRetry` without
 * waiting for its promise.
 */
import { useI18n } from '../../i18n/i18n-provider'
import { Button } from '../../ui/button'
import { SettingsCardRow } from '../preferences/preference-section'

export function SetupFailure({ onRetry }: { onRetry: () => Promise<void> }) {
  const { t } = useI18n()
  return (
    <SettingsCardRow label={t('settings.projects.setup.loadFailed')}>
      <Button variant="outline" size="sm" onClick={() => void onRetry()}>{t('settings.projects.setup.retry')}</Button>
    </SettingsCardRow>
  )
}
