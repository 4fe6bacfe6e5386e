/*
 * Puts together the settings page for remote access: the relay warning, the devices, and the saved
 * servers where there is a host keeper.
 */
import { SettingsPageFrame } from '../../kit/settings/page-frame'
import { useI18n } from '../../i18n/i18n-provider'
import { hasHostKeeper } from '../../runtime/hosts/host-keeper'
import { isDesktopShell } from '../../runtime/platform'
import { ServersCard } from '../servers/servers-card'
import { useServers } from '../servers/use-servers'
import { SshCard } from '../ssh/ssh-card'
import { DevicesCard } from './devices-card'
import { RelayIdentityConflictBanner } from './relay-conflict'

/** The other side of working from afar: devices that use this server, and servers that this device uses. */
export function RemoteInstancesPage() {
  const { t } = useI18n()
  return (
    <SettingsPageFrame title={t('settings.remoteInstances.page.title')}>
      <RelayIdentityConflictBanner />
      <DevicesCard />
      {hasHostKeeper() && <SavedServers />}
    </SettingsPageFrame>
  )
}

/**
 * A component of its own, so that useServers runs only where there is a host keeper; a hook can't
 * be called under a condition. Both cards get the same result of that one call.
 */
function SavedServers() {
  const servers = useServers()
  return (
    <>
      <ServersCard servers={servers} />
      {isDesktopShell() && <SshCard servers={servers} />}
    </>
  )
}
