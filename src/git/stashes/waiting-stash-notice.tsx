/*
 * Offers the user the stash that the status names as waiting. The status alone decides what is
 * drawn: nothing, a plain line, or a warning with a button. The button pops the stash only if
 * askBesideSessions agrees, and a successful pop hides nothing by itself: the notice goes when a
 * status without waitingStash is passed in.
 */
import { useState } from 'react'
import type { GitStatus } from '../../contract/git'
import { useI18n } from '../../i18n/i18n-provider'
import { translateServerWords } from '../../i18n/write-server-text'
import { Button } from '../../ui/button'
import { PanelNotice } from '../../ui/panel-notice'
import { Spinner } from '../../ui/spinner'
import { toast } from '../../ui/toast'
import { askBesideSessions } from '../ask-beside-sessions'
import { changeStash } from './stashes-api'

/** Changes that were put away for a merge or the like can come back once it is over. Draws nothing while none wait. */
export function WaitingStashNotice({ directory, status }: { directory: string; status: GitStatus }) {
  const { t } = useI18n()
  const [isBusy, setBusy] = useState(false)
  const { waitingStash, stashHindrance, attentionReason } = status
  if (!waitingStash) return null
  // A bisect is the one reason for attention that still leaves the button in place.
  if (attentionReason && attentionReason !== 'bisect') return <PanelNotice role="status">{t('gitView.stash.kept')}</PanelNotice>
  const bringBack = async () => {
    setBusy(true)
    if (await askBesideSessions(directory)) {
      // A refused pop ends as a toast here, so the code runs on and frees the button.
      await changeStash(directory, 'pop', waitingStash).catch((error: Error) => toast.failure(t('gitView.stash.restoreFailed'), error))
    }
    setBusy(false)
  }
  return (
    <PanelNotice
      role="status"
      tone="warning"
      title={stashHindrance && t('gitView.stash.waiting')}
      actions={
        <Button size="xs" disabled={isBusy} onClick={() => void bringBack()}>
          {isBusy && <Spinner />}
          {t('gitView.stash.bringBack')}
        </Button>
      }
    >
      {stashHindrance ? translateServerWords(stashHindrance) : t('gitView.stash.waiting')}
    </PanelNotice>
  )
}
