import { SettingsPageFrame } from '../../kit/settings/page-frame'
import { useI18n } from '../../i18n/i18n-provider'
import { DevicesCard } from './devices-card'
import { RelayIdentityConflictBanner } from './relay-conflict'

/** The other side of working from afar: devices that use this server, and servers that this device uses. */
export function RemoteInstancesPage() {
  const { t } = useI18n()
  return (
    <SettingsPageFrame title={t('settings.remoteInstances.page.title')}>
      <RelayIdentityConflictBanner />
      <DevicesCard />
    </SettingsPageFrame>
  )
}
