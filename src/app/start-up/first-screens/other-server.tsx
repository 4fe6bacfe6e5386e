/*
 * Offers the saved servers as buttons and below them a form for one to add or correct; both ways
 * end in begin, which restarts the window with the chosen id. The list is read on mount and again
 * on retry. The form is keyed by the link or else the lost host's id, so it starts afresh when
 * either arrives, and a link takes precedence over the lost host.
 */
import { useCallback, useEffect, useState } from 'react'
import { ServerForm } from '../../../access/servers/server-form'
import { useI18n } from '../../../i18n/i18n-provider'
import { type DesktopHost, readDesktopHosts } from '../../../runtime/hosts/desktop-hosts'
import { hostApiUrl, hostDisplayLabel } from '../../../runtime/hosts/host-addresses'
import { Button } from '../../../ui/button'
import { Icon } from '../../../ui/icons/icon'
import { restartWith } from '../../../runtime/hosts/restart-with'

type OtherServerProps = {
  /**
   * The id to leave out of the list.
   */
  except?: string
  /** The one that can't be used, and may have another address by now. */
  lost?: DesktopHost
  /** Something else answers at the address that is known. */
  hasMoved?: boolean
  /** Of the one to add. */
  link?: string
}

/**
 * Two hosts can share this name; the list then adds the address to tell them apart.
 */
const nameOf = ({ label }: DesktopHost) => hostDisplayLabel(label)

/** Begins with a saved server, or with one that is added here. */
export function OtherServer({ except, lost, hasMoved, link }: OtherServerProps) {
  const { t } = useI18n()
  const [saved, setSaved] = useState<readonly DesktopHost[]>([])
  const [isUnread, setUnread] = useState(false)
  const [problem, setProblem] = useState(false)
  // Bound to except, so another id to leave out makes a new read and the effect below runs again.
  const read = useCallback(
    () =>
      readDesktopHosts().then(
        ({ hosts }) => {
          // A later success takes the alert away. A failed read leaves saved as it was, so servers
          // that were listed stay.
          setUnread(false)
          setSaved(hosts.filter(({ id }) => id !== except))
        },
        () => setUnread(true),
      ),
    [except],
  )
  useEffect(() => void read(), [read])
  // Runs for a click and after the form has saved. It never rejects: a failed restart becomes the
  // alert, and the next try clears it.
  const begin = async (id: string) => {
    setProblem(false)
    await restartWith(id).catch(() => setProblem(true))
  }
  return (
    <div className="flex flex-col gap-4">
      {isUnread && (
        <div role="alert" className="flex flex-wrap items-center justify-between gap-2 text-ui">
          {t('onboarding.savedServersUnread')}
          <Button variant="outline" size="sm" onClick={() => void read()}>
            {t('onboarding.desktopRecovery.remoteUnreachable.retry')}
          </Button>
        </div>
      )}
      {saved.length > 0 && (
        <ul className="flex flex-col divide-y rounded-lg border bg-elevated">
          {saved.map((host) => (
            <li key={host.id}>
              <Button
                variant="ghost"
                size="lg"
                className="w-full justify-start text-foreground pointer-coarse:h-touch"
                onClick={() => void begin(host.id)}
              >
                <Icon name="server" />
                <bdi className="truncate">{nameOf(host)}</bdi>
                {saved.some((other) => other.id !== host.id && nameOf(other) === nameOf(host)) && (
                  <bdi dir="ltr" className="truncate text-meta text-muted-foreground">
                    {hostDisplayLabel(hostApiUrl(host))}
                  </bdi>
                )}
              </Button>
            </li>
          ))}
        </ul>
      )}
      <ServerForm
        key={link ?? lost?.id}
        host={link ? undefined : lost}
        address={link ?? (hasMoved ? '' : undefined)}
        isLost
        submitLabel={t('onboarding.remoteConnection.actions.connectAndRestart')}
        onSaved={({ id }) => begin(id)}
      />
      {problem && (
        <p role="alert" className="text-ui text-error">
          {t('onboarding.restartFailed')}
        </p>
      )}
    </div>
  )
}
