/*
 * Lets the user check for a newer server and then opens the update dialog or explains the manual
 * way. One state drives it: idle, checking, then "available" if an update exists and nothing
 * blocks its install, otherwise "manual", which also covers a failed check. Closing the dialog
 * leads back to idle.
 */
import { useState } from 'react'
import type { UpdateCheckResult } from '../../contract/updates'
import { useI18n } from '../../i18n/i18n-provider'
import { explainFailure } from '../../sessions/describe-failure'
import { fetchServerUpdateCheck } from '../../shell/updates/update-check'
import { Button } from '../../ui/button'
import { Icon } from '../../ui/icons/icon'
import { Spinner } from '../../ui/spinner'
import { UpdateCommand } from './update-command'
import { UpdateDialog } from './update-dialog'

/**
 * `result` comes from an answered check and `error` from a failed one. In "manual" without a
 * result, the text says that no update was found and adds the reason.
 */
type Check = { kind: 'idle' | 'checking' | 'available' | 'manual'; result?: UpdateCheckResult; error?: string }

/** Updates a server that is too old from here, or says how else. */
export function ServerUpdateOffer() {
  const { t } = useI18n()
  const [{ kind, result, error }, setCheck] = useState<Check>({ kind: 'idle' })

  // Replaces the whole state, so the result and error of an earlier check are gone while the new
  // one runs. An available update with a blocked install ends in "manual" and doesn't open the
  // dialog.
  function check(): void {
    setCheck({ kind: 'checking' })
    fetchServerUpdateCheck().then(
      (found) => setCheck({ kind: found.available && !found.installBlocked ? 'available' : 'manual', result: found }),
      (failure: unknown) => setCheck({ kind: 'manual', error: explainFailure(failure) }),
    )
  }

  return (
    <>
      <Button variant="outline" disabled={kind === 'checking'} onClick={check}>
        {kind === 'checking' ? <Spinner /> : <Icon name="download" />}
        {t(kind === 'checking' ? 'startup.serverOutdated.checking' : 'onboarding.desktopRecovery.remoteIncompatible.updateServer')}
      </Button>
      {kind === 'manual' && (
        <div role="status" className="flex flex-col gap-2">
          {!result?.available && <p className="text-error">{t('startup.serverOutdated.noUpdate')}</p>}
          {error && (
            <p className="text-muted-foreground">
              <bdi>{error}</bdi>
            </p>
          )}
          {result?.installBlocked === 'desktop-host' ? (
            <p>{t('updateDialog.desktopHostInstall', { version: result.version ?? '' })}</p>
          ) : (
            <>
              <p>{t('onboarding.desktopRecovery.remoteIncompatible.manualUpdate')}</p>
              <UpdateCommand command={result?.updateCommand} />
            </>
          )}
        </div>
      )}
      <UpdateDialog
        open={kind === 'available'}
        onOpenChange={() => setCheck({ kind: 'idle', result })}
        info={result ?? null}
        runtimeType="web"
      />
    </>
  )
}
