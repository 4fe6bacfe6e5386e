/*
 * Draws the settings page about versions, updates, addresses and diagnostics. The server's facts
 * are read once at the top and handed down, and their three states decide what shows: undefined
 * while they are read, null after a failure, otherwise the answer. Addresses need an answer, while
 * diagnostics also show after a failure, when they help most. What concerns this window itself,
 * such as its shell version or screen size, is read on the spot and doesn't depend on the server.
 */
import type { ReactNode } from 'react'
import type { SystemInfo } from '../../../contract/access'
import { useConfigStore } from '../../../config/config-store'
import { parseUrl } from '../../../lib/parse-url'
import { useI18n } from '../../../i18n/i18n-provider'
import { getApiBaseUrl, getRelayTunnel } from '../../../runtime/endpoint'
import { isDesktopShell, isPhoneShell, useDeviceInfo } from '../../../runtime/platform'
import { isLoopbackHost } from '../../../runtime/server-address'
import { isServerOnThisDevice } from '../../../runtime/server-place'
import { SettingsPageFrame } from '../../../kit/settings/page-frame'
import { RetryRow } from '../../../kit/settings/retry-row'
import { SettingsCard, SettingsCardRow } from '../../../kit/settings/settings-card'
import { readShellVersion } from '../../../shell/updates/update-actions'
import { useUpdateStore } from '../../../shell/updates/update-store'
import { useUIStore } from '../../../shell/ui-store'
import { useThemeSystem } from '../../../theme/theme-system'
import { Button } from '../../../ui/button'
import { openExternalLink } from '../../../ui/external-link'
import { IconButton } from '../../../ui/icon-button'
import { Icon } from '../../../ui/icons/icon'
import { useCopyText } from '../../../ui/use-copied'
import { describeInstallation } from './diagnostics'
import { useServerFacts, type ServerFacts } from './server-facts'
import { OwnUpdateRow, ServerUpdateRow } from './update-row'

/** What runs here, whether there is something newer, and where else it can be opened. */
export function AboutPage() {
  const { t } = useI18n()
  // `retry` is offered only when the facts are null; while they are undefined the rows stand there
  // with empty values.
  const [facts, retry] = useServerFacts()
  const isInShell = isDesktopShell() || isPhoneShell()
  // In a shell the app and the server have separate versions, so the server's gets a label of its
  // own. In a browser there is just one, called plainly the version.
  const serverLabel = t(isInShell ? 'settings.morvalen.about.field.serverVersion' : 'settings.morvalen.about.field.version')
  return (
    <SettingsPageFrame title={t('settings.page.about.title')}>
      <SettingsCard title={t('settings.morvalen.about.section.versions')} settingsItem="about.versions">
        {facts === null && <RetryRow problem={t('settings.morvalen.about.failed')} onRetry={retry} />}
        {isInShell && <VersionRow label={t('settings.morvalen.about.field.appVersion')} version={readShellVersion()} />}
        <VersionRow label={serverLabel} version={facts && facts.system.morvalenVersion} />
        <OpenCodeRow facts={facts} />
      </SettingsCard>
      <SettingsCard title={t('settings.morvalen.about.section.updates')} settingsItem="about.updates">
        {!isPhoneShell() && (
          <OwnUpdateRow label={t(isInShell ? 'settings.morvalen.about.field.appVersion' : 'settings.morvalen.about.field.version')} />
        )}
        {isInShell && <ServerUpdateRow label={serverLabel} />}
      </SettingsCard>
      {facts && <Addresses system={facts.system} />}
      {facts !== undefined && <Diagnostics facts={facts} />}
    </SettingsPageFrame>
  )
}

/** The version is undefined while it is read, and null when nobody knows it. */
function VersionRow({ label, version, description }: { label: string; version: string | null | undefined; description?: ReactNode }) {
  const { t } = useI18n()
  return (
    <SettingsCardRow label={label} description={description}>
      <bdi className="text-muted-foreground tabular-nums select-text">
        {version === null ? t('settings.morvalen.about.state.unknown') : version}
      </bdi>
    </SettingsCardRow>
  )
}

/**
 * The selector gives a boolean, so users of this hook render again only when the answer flips, not
 * with each change to the providers.
 */
const useIsDemonstration = () => useConfigStore((state) => state.providers.some(({ id }) => id === 'demonstration'))

/**
 * Two kinds of not knowing are kept apart. Without facts, `facts &&` hands undefined or null on to
 * `VersionRow`, which shows nothing or "unknown". With facts but no OpenCode version, the server
 * did answer and OpenCode is what is away, so that text takes the version's place.
 */
function OpenCodeRow({ facts }: { facts: ServerFacts | null | undefined }) {
  const { t } = useI18n()
  const isDemonstration = useIsDemonstration()
  const newer = useUpdateStore((state) => state.newerOpenCode)
  // The store may still name a version that runs by now: if both say 1.2.0, no hint shows. This
  // compares for difference only, not for which is higher. While the facts are missing, any
  // version in the store counts as newer.
  const isNewerKnown = newer !== null && newer !== facts?.openCodeVersion
  return (
    <VersionRow
      label={t('settings.morvalen.about.field.openCodeVersion')}
      version={facts && (facts.openCodeVersion ?? t('settings.morvalen.about.state.away'))}
      description={
        isDemonstration
          ? t('settings.morvalen.about.field.demonstration')
          : isNewerKnown && t('settings.morvalen.about.state.available', { version: newer })
      }
    />
  )
}

// ---- addresses

function Addresses({ system: { port, tunnelUrl, addresses } }: { system: SystemInfo }) {
  const { t } = useI18n()
  const { isMobile } = useDeviceInfo()
  // A blank tunnel address becomes an empty string, which counts as no tunnel below.
  const tunnel = tunnelUrl?.trim()
  // An empty base URL means that the server is the one the page came from.
  const own = getApiBaseUrl() || location.origin
  // Decides on the localhost row, which is of use only in a browser or shell on the server's own
  // computer.
  const isAtServer = isServerOnThisDevice() && !isMobile
  // Behind a proxy the server does not know how it is reached, but this window does.
  const isOwnUsable = !getRelayTunnel() && !isLoopbackHost(parseUrl(own)?.hostname ?? '') && own !== tunnel
  // The window's own address only fills in for an empty list. It is left out when it is a loopback
  // address, which other devices can't use, when a relay tunnel is in use, and when it equals the
  // tunnel's address, which has its own row. With two addresses from the server, exactly those two
  // show.
  const inNetwork = addresses.length === 0 && isOwnUsable ? [own] : addresses
  const isReachable = inNetwork.length > 0 || Boolean(tunnel)
  // At the server the card stays even when nothing else can reach it: it then explains how to
  // change that, above the localhost row. Elsewhere there would be nothing to list.
  if (!isReachable && !isAtServer) return null
  return (
    <SettingsCard title={t('settings.morvalen.about.section.addresses')} settingsItem="about.addresses">
      {!isReachable && (
        <SettingsCardRow label={t('settings.morvalen.about.addresses.none')} description={t('settings.morvalen.about.addresses.how')} />
      )}
      {inNetwork.map((address) => (
        <AddressRow key={address} label={t('settings.morvalen.about.field.network')} address={address} />
      ))}
      {tunnel && <AddressRow label={t('settings.morvalen.about.field.tunnelUrl')} address={tunnel} />}
      {isAtServer && <AddressRow label={t('settings.morvalen.about.field.thisComputer')} address={`http://localhost:${port}`} />}
    </SettingsCard>
  )
}

function AddressRow({ label, address }: { label: string; address: string }) {
  const { t } = useI18n()
  // Each row has its own copied state, so the check mark appears only beside the address that was
  // copied.
  const [isCopied, copy] = useCopyText()
  return (
    <SettingsCardRow label={label}>
      <span className="flex min-w-0 items-center gap-1">
        <code dir="ltr" className="min-w-0 font-mono text-code wrap-anywhere text-muted-foreground select-all">
          {address}
        </code>
        <IconButton
          icon={isCopied ? 'check' : 'file-copy'}
          label={t('settings.morvalen.about.addresses.copy', { address })}
          onClick={() => copy(address)}
        />
        <IconButton
          icon="external-link"
          label={t('settings.morvalen.about.addresses.open', { address })}
          onClick={() => void openExternalLink(address)}
        />
      </span>
    </SettingsCardRow>
  )
}

// ---- diagnostics

function Diagnostics({ facts }: { facts: ServerFacts | null }) {
  const { t, locale } = useI18n()
  const { currentTheme } = useThemeSystem()
  const isDemonstration = useIsDemonstration()
  const [isCopied, copy] = useCopyText()
  // The same string is shown and copied, so users see exactly what they pass on. It is built at
  // each render: the window's size is the one at the last render, as nothing here listens for
  // resizing. `facts` may be null, and the description must cope with that.
  const text = describeInstallation(facts, {
    appVersion: readShellVersion(),
    userAgent: navigator.userAgent,
    language: locale,
    width: window.innerWidth,
    height: window.innerHeight,
    theme: currentTheme.metadata.variant,
    isDemonstration,
  })
  return (
    <SettingsCard title={t('settings.morvalen.about.section.diagnostics')} settingsItem="about.diagnostics">
      <SettingsCardRow
        label={t('settings.morvalen.about.diagnostics.label')}
        description={t('settings.morvalen.about.diagnostics.description')}
        footer={
          <pre dir="ltr" className="rounded-md bg-muted px-3 py-2 font-mono text-code whitespace-pre-wrap wrap-anywhere select-text">
            {text}
          </pre>
        }
      >
        <Button variant="outline" size="sm" onClick={() => copy(text)}>
          <Icon name={isCopied ? 'check' : 'file-copy'} />
          {t(isCopied ? 'settings.morvalen.about.diagnostics.copied' : 'settings.morvalen.about.diagnostics.copy')}
        </Button>
        <Button variant="outline" size="sm" onClick={() => useUIStore.getState().setOpenCodeStatusDialogOpen(true)}>
          {t('settings.morvalen.about.diagnostics.report')}
        </Button>
      </SettingsCardRow>
    </SettingsCard>
  )
}
