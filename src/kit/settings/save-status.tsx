import { useEffect, useState, useSyncExternalStore } from 'react'
import { useI18n } from '../../i18n/i18n-provider'
import {
  getSettingsSaveState,
  hasFailedSettings,
  sendFailedSettings,
  subscribeToSettingsSaveState,
} from '../../runtime/settings/settings-record'
import { Icon } from '../../ui/icons/icon'
import { LinkButton } from '../../ui/link-button'
import { Spinner } from '../../ui/spinner'

/** Most saves are over before anybody could read that they have begun. */
const patience = 600

/** Says only what isn't as it should be: a save that takes long, and one that failed. */
export function SettingsSaveStatus() {
  const { t } = useI18n()
  const state = useSyncExternalStore(subscribeToSettingsSaveState, getSettingsSaveState)
  const isSlow = useIsSlow(state === 'saving')
  return (
    <div role="status" aria-live={state === 'error' ? 'assertive' : 'polite'} className="flex items-center gap-1.5 text-meta">
      {state === 'error' && (
        <span className="flex items-center gap-1.5 text-error">
          <Icon name="error-warning" />
          {t('settings.common.status.saveFailed')}
        </span>
      )}
      {state === 'error' && hasFailedSettings() && <LinkButton onClick={sendFailedSettings}>{t('common.tryAgain')}</LinkButton>}
      {isSlow && (
        <span className="flex items-center gap-1.5 text-muted-foreground">
          <Spinner className="size-3.5" />
          {t('settings.common.actions.saving')}
        </span>
      )}
    </div>
  )
}

function useIsSlow(isRunning: boolean): boolean {
  const [isSlow, setSlow] = useState(false)
  useEffect(() => {
    if (!isRunning) return undefined
    const timer = setTimeout(() => setSlow(true), patience)
    return () => {
      clearTimeout(timer)
      setSlow(false)
    }
  }, [isRunning])
  return isSlow
}
