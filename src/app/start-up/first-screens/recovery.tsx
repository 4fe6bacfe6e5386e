/*
 * Explains by the variant why the window's server is out of use and offers the ways on: update it,
 * try again, use this computer, or take another server. The host's record is read after the first
 * render; until then the name comes from the url and the update stays hidden. Except for the
 * update itself, the ways restart the window through restartWith, and HostUpdate calls begin once
 * it has succeeded.
 */
import { useEffect, useState } from 'react'
import { useI18n } from '../../../i18n/i18n-provider'
import type { DesktopBootScreen } from '../../../runtime/desktop-bridge'
import { type DesktopHost, readDesktopHosts } from '../../../runtime/hosts/desktop-hosts'
import { hostDisplayLabel, isRelayOnly } from '../../../runtime/hosts/host-addresses'
import { Button } from '../../../ui/button'
import { Icon } from '../../../ui/icons/icon'
import { BootHeading } from './boot-heading'
import { HostUpdate } from './host-update'
import { OtherServer } from './other-server'
import { restartWith } from '../../../runtime/hosts/restart-with'

/**
 * Maps the shell's variants to parts of translation keys. The names differ, so a new variant needs
 * an entry here as well as its texts.
 */
const texts = {
  'remote-unreachable': 'remoteUnreachable',
  'remote-incompatible': 'remoteIncompatible',
  'remote-wrong-service': 'incompatibleServer',
  'remote-missing': 'noDefaultConnection',
} as const

/** The window's usual server can't be used: what is wrong with it, and the ways on. */
export function Recovery({
  screen,
  isLocalAvailable,
  link,
}: {
  screen: Extract<DesktopBootScreen, { screen: 'recovery' }>
  isLocalAvailable: boolean
  /** Of another server. */
  link: string | undefined
}) {
  const { t } = useI18n()
  const { variant, hostId, url } = screen
  // Stays null when the id is unknown or the list can't be read; the screen works without it, but
  // offers no update.
  const [host, setHost] = useState<DesktopHost | null>(null)
  // Where this computer has no server, the list of others is open from the start. A link opens it
  // too, without setting this.
  const [wantsOther, setWantsOther] = useState(!isLocalAvailable)
  const isChoosing = wantsOther || link !== undefined
  const [isBeginning, setBusy] = useState(false)
  // Set by HostUpdate. While it is true the buttons here are disabled and OtherServer is
  // unmounted, so no other restart can be begun here during the update.
  const [isUpdating, setUpdating] = useState(false)
  const isBusy = isBeginning || isUpdating
  const [hasFailed, setFailed] = useState(false)
  useEffect(
    () =>
      void readDesktopHosts().then(
        ({ hosts }) => setHost(hosts.find(({ id }) => id === hostId) ?? null),
        () => {},
      ),
    [hostId],
  )

  // Without an id it restarts to the default host as it stands; 'local' is made the default first.
  // The busy mark is lifted whichever way it ends.
  const begin = async (id?: string) => {
    setBusy(true)
    setFailed(false)
    await restartWith(id).catch(() => setFailed(true))
    setBusy(false)
  }
  // The saved label goes before the url. ?? passes over only null and undefined, whereas || also
  // catches an empty display label and takes the placeholder.
  const name = hostDisplayLabel(host?.label ?? url ?? '') || t('onboarding.desktopRecovery.placeholders.remoteServer')
  return (
    <>
      <BootHeading title={t(`onboarding.desktopRecovery.${texts[variant]}.title`)}>
        {t(`onboarding.desktopRecovery.${texts[variant]}.description`, { host: name })}
      </BootHeading>
      {url && (
        <p dir="ltr" className="truncate rounded-lg border bg-elevated px-3 py-2 text-center font-mono text-code select-text">
          {hostDisplayLabel(url)}
        </p>
      )}
      <div className="flex flex-col gap-2">
        {/* The update goes to its address. */}
        {variant === 'remote-incompatible' && host && !isRelayOnly(host) && (
          <HostUpdate host={host} onUpdated={() => begin()} onBusy={setUpdating} />
        )}
        {variant !== 'remote-missing' && (
          <Button
            className="w-full"
            variant={variant === 'remote-incompatible' ? 'outline' : 'default'}
            disabled={isBusy}
            onClick={() => void begin()}
          >
            <Icon name="refresh" />
            {t('onboarding.desktopRecovery.remoteUnreachable.retry')}
          </Button>
        )}
        <div className="flex gap-2">
          {isLocalAvailable && (
            <Button variant="outline" className="grow" disabled={isBusy} onClick={() => void begin('local')}>
              <Icon name="macbook" />
              {t('onboarding.desktopRecovery.common.useLocal')}
            </Button>
          )}
          {!isChoosing && (
            <Button variant="outline" className="grow" disabled={isBusy} onClick={() => setWantsOther(true)}>
              <Icon name="server" />
              {t('onboarding.desktopRecovery.common.useRemote')}
            </Button>
          )}
        </div>
      </div>
      {hasFailed && (
        <p role="alert" className="text-center text-ui text-error">
          {t('onboarding.restartFailed')}
        </p>
      )}
      {isChoosing && !isUpdating && (
        <OtherServer except={hostId} lost={host ?? undefined} hasMoved={variant === 'remote-wrong-service'} link={link} />
      )}
    </>
  )
}
