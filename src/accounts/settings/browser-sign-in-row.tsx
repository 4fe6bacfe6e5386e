/*
 * Shows how a sign-in on a service's own page stands, with the buttons that fit. Starting and
 * waiting look alike except that the button for opening the page needs an address, which comes
 * with waiting. After a failure the message takes the place of the spinner and trying again is
 * offered. Cancelling is possible in all of these states, and what it does is up to the parent.
 */
import { useI18n } from '../../i18n/i18n-provider'
import { Button } from '../../ui/button'
import { openExternalLink } from '../../ui/external-link'
import { TryAgainButton } from '../../ui/load-failure'
import { Spinner } from '../../ui/spinner'
import type { BrowserSignIn } from '../follow-sign-in'

/**
 * `service` is the name put into the label of the button that opens the page.
 */
type BrowserSignInRowProps = { signIn: BrowserSignIn; service: string; onCancel(): void; onTryAgain(): void }

/** A sign-in on the page of a service. The page opens with a button: browsers block what opens by itself. */
export function BrowserSignInRow({ signIn, service, onCancel, onTryAgain }: BrowserSignInRowProps) {
  const { t } = useI18n()
  return (
    <div className="flex flex-wrap items-center gap-2 px-3.5 py-2.5">
      {signIn.kind === 'failed' ? (
        <p role="alert" className="min-w-0 flex-[1_1_14rem] text-ui text-error wrap-anywhere">
          {signIn.message}
        </p>
      ) : (
        <span role="status" className="flex min-w-0 flex-[1_1_14rem] items-center gap-2 text-meta text-muted-foreground">
          <Spinner className="size-3.5" />
          {t('settings.integrations.code.waiting')}
        </span>
      )}
      <Button variant="ghost" size="sm" onClick={onCancel}>
        {t('settings.common.actions.cancel')}
      </Button>
      {signIn.kind === 'waiting' && (
        <Button size="sm" onClick={() => void openExternalLink(signIn.address)}>
          {t('settings.integrations.page.open', { service })}
        </Button>
      )}
      {signIn.kind === 'failed' && <TryAgainButton onClick={onTryAgain} />}
    </div>
  )
}
