/*
 * Reads the tunnel's state every five seconds and shows a notice in enterprise mode, the running
 * tunnel, or the way to start one. A spinner fills in until the first answer or failure. After a
 * later failure the last known state stays below the problem. The running and starting views get
 * reload as onChange, so their changes need not wait for the next round.
 */
import { PageProblem } from '../../kit/settings/page-problem'
import { SettingsPageFrame } from '../../kit/settings/page-frame'
import { SettingsCard, SettingsCardRow } from '../../kit/settings/settings-card'
import { useI18n } from '../../i18n/i18n-provider'
import { Spinner } from '../../ui/spinner'
import { useFollowed } from '../use-followed'
import { RunningTunnel } from './running-tunnel'
import { StartTunnel } from './start-tunnel'
import { readTunnel } from './tunnel-api'
import { TunnelLifetimes } from './tunnel-lifetimes'

/** Making the server reachable from the internet. */
export function TunnelPage() {
  const { t } = useI18n()
  // readTunnel keeps its identity between renders. A function written inline here would make a new
  // reload on each render, and with it a new timer and another read.
  const { value: known, hasFailed, reload } = useFollowed(readTunnel, 5_000)
  return (
    <SettingsPageFrame title={t('settings.page.tunnel.title')} description={t('settings.page.tunnel.description')} showSaveStatus>
      {hasFailed && <PageProblem text={t('settings.morvalen.tunnel.toast.checkAvailabilityFailed')} onRetry={reload} />}
      {!known && !hasFailed && <Spinner className="size-4 text-muted-foreground" />}
      {known?.status.enterpriseMode && (
        <SettingsCard>
          <SettingsCardRow label={t('settings.morvalen.tunnel.state.forbidden')} />
        </SettingsCard>
      )}
      {known && !known.status.enterpriseMode && (
        <>
          {known.status.active ? (
            <RunningTunnel status={known.status} onChange={reload} />
          ) : (
            <StartTunnel known={known} onChange={reload} />
          )}
          {/* Guests get no link, and have no say in how long they stay. */}
          {(!known.status.active || known.status.connectUrl) && <TunnelLifetimes />}
        </>
      )}
    </SettingsPageFrame>
  )
}
