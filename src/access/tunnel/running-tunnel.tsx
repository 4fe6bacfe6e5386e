/*
 * Shows a running tunnel with its address, its connect link as text and QR code, and the buttons
 * that renew the link or stop the tunnel. What is shown comes from the `status` prop. Both actions
 * pass through `run`, which reports a failure and then calls `onChange`, so that the parent can
 * supply a new status. Stopping asks first in each case, renewing only while a link that still
 * works is on display. A page that itself came through the tunnel gets other texts and no button
 * for renewing.
 */
import { useState } from 'react'
import type { TunnelStatus } from '../../contract/tunnel'
import { SettingsCard, SettingsCardRow } from '../../kit/settings/settings-card'
import { useI18n } from '../../i18n/i18n-provider'
import { parseUrl } from '../../lib/parse-url'
import { Button } from '../../ui/button'
import { confirmQuestion } from '../../ui/dialogs/confirm-question'
import { IconButton } from '../../ui/icon-button'
import { toast } from '../../ui/toast'
import { useCopyText } from '../../ui/use-copied'
import { useMinuteClock } from '../../ui/use-ticker'
import { QrCode } from '../devices/qr-code'
import { isOwnWay, renewTunnelLink, stopTunnel } from './tunnel-api'

/** Under which address the server is public, the link that lets people in, and the end of it. */
export function RunningTunnel({ status, onChange }: { status: TunnelStatus; onChange: () => Promise<void> }) {
  const { t } = useI18n()
  // Shared by both buttons, so a renewal and a stop cannot be started from here while the other is
  // under way.
  const [isBusy, setBusy] = useState(false)
  // `keepsAddress` is compared with false further down, so an undefined value brings no warning
  // that the address changes.
  const { url = '', connectUrl, bootstrapExpiresAt, activeSessions, keepsAddress } = status
  // The link's state and its minutes left both depend on this time. The minutes are rounded up:
  // with 90 seconds to go the text says 2, and it does not say 0 while the link is still shown.
  const now = useMinuteClock()
  // A link without an end is never over. One whose end equals the present minute clock already is,
  // and then the code and the link disappear from the card.
  const isOver = bootstrapExpiresAt !== undefined && bootstrapExpiresAt <= now
  // For such a page a missing link is explained as being elsewhere, and this text takes precedence
  // over the one for an expired link. It also changes the warning before stopping, as the page
  // would cut itself off.
  const isGuest = isOwnWay(status)

  // The second parameter is the last part of a translation key, so it is limited to the two texts
  // that exist for these actions.
  const run = async (action: () => Promise<unknown>, failed: 'stopFailed' | 'linkFailed') => {
    setBusy(true)
    // The failure is caught here so that the lines below still run: the status is reloaded and the
    // buttons come back after a failed call, too.
    await action().catch((error: unknown) => toast.failure(t(`settings.morvalen.tunnel.toast.${failed}`), error))
    // Awaited before the buttons are released, so they stay disabled until the parent has dealt
    // with the change.
    await onChange()
    setBusy(false)
  }
  // The link that the server returns is not used here. The new one appears when `onChange` leads
  // to a new `status`.
  const renew = async () => {
    // The order spares a needless question: if the link is over or there is none, nothing that
    // still works is lost, and the dialog is not opened.
    const isMeant =
      isOver ||
      !connectUrl ||
      (await confirmQuestion.ask({
        title: t('settings.morvalen.tunnel.renew.question'),
        message: t('settings.morvalen.tunnel.renew.message'),
        action: t('settings.morvalen.tunnel.actions.renewLink'),
      }))
    // Wrapped in a function without arguments, so `endsSessions` stays undefined and this button
    // does not ask the server to end sessions.
    if (isMeant) await run(() => renewTunnelLink(), 'linkFailed')
  }
  // Asks without exception, since stopping also affects those who are connected. Their number goes
  // into the message.
  const stop = async () => {
    const isMeant = await confirmQuestion.ask({
      title: t('settings.morvalen.tunnel.stop.question'),
      message: t(`settings.morvalen.tunnel.stop.${isGuest ? 'messageOwnWay' : 'message'}`, { count: activeSessions.length }),
      action: t('settings.morvalen.tunnel.actions.stop'),
      destructive: true,
    })
    if (isMeant) await run(stopTunnel, 'stopFailed')
  }
  return (
    <SettingsCard title={t('settings.morvalen.tunnel.state.active')} settingsItem="tunnel.state">
      <SettingsCardRow
        label={<Copied text={url} shown={parseUrl(url)?.host ?? url} label={t('settings.morvalen.tunnel.actions.copyAddress')} />}
        description={[
          t('settings.morvalen.tunnel.field.sessions', { count: activeSessions.length }),
          keepsAddress === false && t('settings.morvalen.tunnel.field.changesAddress'),
        ]
          .filter(Boolean)
          .join(' ')}
      >
        <Button variant="destructive" size="sm" disabled={isBusy} onClick={() => void stop()}>
          {t('settings.morvalen.tunnel.actions.stop')}
        </Button>
      </SettingsCardRow>
      <SettingsCardRow
        label={t('settings.morvalen.tunnel.field.connectLink')}
        description={t(`settings.morvalen.tunnel.field.${isGuest && !connectUrl ? 'linkElsewhere' : isOver ? 'linkOver' : 'linkInfo'}`)}
        footer={
          connectUrl &&
          !isOver && (
            <div className="flex flex-wrap items-start gap-4 pb-1">
              <div className="w-40">
                <QrCode text={connectUrl} label={t('settings.morvalen.tunnel.field.qrCode')} />
              </div>
              <div className="flex min-w-0 flex-[1_1_12rem] flex-col gap-2">
                <Copied text={connectUrl} shown={connectUrl} label={t('settings.morvalen.tunnel.actions.copyLink')} />
                <p className="text-meta text-muted-foreground">
                  {bootstrapExpiresAt === undefined
                    ? t('settings.morvalen.tunnel.field.linkLasts')
                    : t('settings.morvalen.tunnel.field.linkTimeLeft', { minutes: Math.ceil((bootstrapExpiresAt - now) / 60_000) })}
                </p>
              </div>
            </div>
          )
        }
      >
        {!isGuest && (
          <Button variant="outline" size="sm" disabled={isBusy} onClick={() => void renew()}>
            {t('settings.morvalen.tunnel.actions.renewLink')}
          </Button>
        )}
      </SettingsCardRow>
    </SettingsCard>
  )
}

/**
 * `shown` may be shorter than `text`: for the address just the host is displayed, while the
 * tooltip and the copy button use the full text. The direction is fixed from left to right, so
 * that addresses also read correctly in languages written from right to left.
 */
function Copied({ text, shown, label }: { text: string; shown: string; label: string }) {
  // Each instance has its own copied state, so the check mark appears beside the text that was
  // copied and not beside the other one.
  const [isCopied, copy] = useCopyText()
  return (
    <span className="flex min-w-0 items-center gap-1">
      <bdi dir="ltr" className="truncate font-mono text-code select-text" title={text}>
        {shown}
      </bdi>
      <IconButton icon={isCopied ? 'check' : 'file-copy'} label={label} onClick={() => copy(text)} />
    </span>
  )
}
