/*
 * Takes a server through an update as a small state machine: the button leads to 'asking', consent
 * to 'updating', and the end is 'idle' or one of five failures. run first makes sure that the
 * expected server answers, then installs through a fetch of its own, then waits for the server to
 * come back. The parent learns through onBusy when its other actions have to rest, and through
 * onUpdated that it can begin again.
 */
import { useState } from 'react'
import { useI18n } from '../../../i18n/i18n-provider'
import type { DesktopHost } from '../../../runtime/hosts/desktop-hosts'
import { hostApiUrl, hostServerId } from '../../../runtime/hosts/host-addresses'
import { readServerId } from '../../../runtime/hosts/server-id'
import { waitForHostUpdate } from '../../../runtime/hosts/wait-for-host-update'
import { platformFetch } from '../../../runtime/platform-fetch'
import { joinServerPath } from '../../../runtime/server-address'
import { windowHeaders } from '../../../runtime/window-key'
import { Button } from '../../../ui/button'
import { Icon } from '../../../ui/icons/icon'
import { Spinner } from '../../../ui/spinner'
import { installServerUpdate } from '../../updates/server-update'
import { UpdateCommand } from '../../updates/update-command'

/**
 * Only 'refused' carries a text, and that one may be absent: the alert then does without it.
 */
type State = { kind: 'idle' | 'asking' | 'updating' | 'auth' | 'timeout' | 'away' | 'other' } | { kind: 'refused'; error?: string }

/** Updates a server that is too old for this application. Nobody here knows what runs there, so the person is asked. */
export function HostUpdate({
  host,
  onUpdated,
  onBusy,
}: {
  host: DesktopHost
  onUpdated: () => Promise<void>
  onBusy: (isBusy: boolean) => void
}) {
  const { t } = useI18n()
  const [state, setState] = useState<State>({ kind: 'idle' })
  // finally lifts the busy mark however run ends, also after one of its early returns.
  const update = async () => {
    setState({ kind: 'updating' })
    onBusy(true)
    await run().finally(() => onBusy(false))
  }
  const run = async () => {
    const serverId = hostServerId(host)
    const present = await readServerId(hostApiUrl(host))
    // No id read from the address ends it before anything is sent to install.
    if (!present) return setState({ kind: 'away' })
    // The address may belong to another server by now. This comes before the install, whose
    // requests carry the host's token and headers. Where hostServerId gives nothing, there is
    // nothing to compare and the update goes on.
    if (serverId && present !== serverId) return setState({ kind: 'other' })
    let isRefused = false
    const outcome = await installServerUpdate(async (path, init) => {
      const { clientToken, requestHeaders } = host
      // For an equal key the later spread wins, so the client token's Authorization replaces one
      // from requestHeaders.
      const headers = {
        ...(init.headers as Record<string, string>),
        ...requestHeaders,
        ...windowHeaders(hostApiUrl(host)),
        ...(clientToken && { Authorization: `Bearer ${clientToken}` }),
      }
      const answer = await platformFetch(joinServerPath(hostApiUrl(host), path), { ...init, headers, credentials: 'omit' })
      // Set anew by each answer, so it speaks of the latest: a 401 or 403 turns a failed outcome
      // into 'auth', a 500 leaves it 'refused'.
      isRefused = answer.status === 401 || answer.status === 403
      return answer
    })
    if (!outcome.success) return setState(isRefused ? { kind: 'auth' } : { kind: 'refused', error: outcome.error })
    // A rejected wait counts as a timeout, and so does an outcome other than 'updated'.
    const isBack = (await waitForHostUpdate(host.id).catch(() => 'timeout')) === 'updated'
    setState({ kind: isBack ? 'idle' : 'timeout' })
    if (isBack) await onUpdated()
  }
  // 'idle', 'asking' and 'updating' are no keys of failures, so they give null and no alert.
  const failure = state.kind in failures ? failures[state.kind as keyof typeof failures] : null
  if (state.kind === 'asking') {
    return (
      <div
        role="alertdialog"
        aria-label={t('onboarding.desktopRecovery.remoteIncompatible.updateServer')}
        className="flex flex-col gap-3 rounded-lg border bg-elevated p-3 text-ui"
      >
        {t('onboarding.desktopRecovery.remoteIncompatible.updateQuestion')}
        <div className="flex justify-end gap-2">
          <Button variant="ghost" autoFocus onClick={() => setState({ kind: 'idle' })}>
            {t('settings.common.actions.cancel')}
          </Button>
          <Button onClick={() => void update()}>{t('onboarding.desktopRecovery.remoteIncompatible.updateServer')}</Button>
        </div>
      </div>
    )
  }
  return (
    <>
      <Button className="w-full" disabled={state.kind === 'updating'} onClick={() => setState({ kind: 'asking' })}>
        {state.kind === 'updating' ? <Spinner /> : <Icon name="download" />}
        {t(`onboarding.desktopRecovery.remoteIncompatible.${state.kind === 'updating' ? 'updatingServer' : 'updateServer'}`)}
      </Button>
      {state.kind === 'updating' && (
        <p role="status" className="text-center text-meta text-muted-foreground">
          {t('onboarding.desktopRecovery.remoteIncompatible.updateTakesTime')}
        </p>
      )}
      {failure && (
        <div role="alert" className="flex flex-col gap-2 text-ui">
          <p className="text-error">{t(`onboarding.desktopRecovery.remoteIncompatible.${failure}`)}</p>
          {state.kind === 'refused' && state.error && (
            <p className="text-muted-foreground">
              <bdi>{state.error}</bdi>
            </p>
          )}
          <p>{t('onboarding.desktopRecovery.remoteIncompatible.manualUpdate')}</p>
          <UpdateCommand />
        </div>
      )}
    </>
  )
}

const failures = {
  refused: 'updateRefused',
  auth: 'updateAuth',
  timeout: 'updateTimeout',
  away: 'updateAway',
  other: 'updateOther',
} as const
