/*
 * Shows the given problem as the label of a row, with a button that calls `onRetry` and ignores
 * what it returns.
 */
import { useI18n } from '../../i18n/i18n-provider'
import { Button } from '../../ui/button'
import { SettingsCardRow } from './settings-card'

/** In place of rows that couldn't be loaded. */
export function RetryRow({ problem, onRetry }: { problem: string; onRetry: () => unknown }) {
  const { t } = useI18n()
  return (
    <SettingsCardRow label={problem}>
      <Button variant="outline" size="sm" onClick={() => void onRetry()}>{t('settings.common.actions.tryAgain')}</Button>
    </SettingsCardRow>
  )
}
