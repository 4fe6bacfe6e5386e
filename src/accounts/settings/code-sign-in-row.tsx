/*
 * Draws a sign-in by code in its three states: a spinner while it starts, the code with a button
 * for the host's page while it waits, and a message with another try when it failed. The state is
 * kept in `code-sign-ins`, keyed by nothing here but the host that is handed to cancelling and
 * starting.
 */
import { useId } from 'react'
import { useI18n } from '../../i18n/i18n-provider'
import { Button } from '../../ui/button'
import { copyText } from '../../ui/copy-text'
import { openExternalLink } from '../../ui/external-link'
import { TryAgainButton } from '../../ui/load-failure'
import { selectText } from '../../ui/select-text'
import { Spinner } from '../../ui/spinner'
import { hostNameOf } from '../accounts-store'
import { cancelCodeSignIn, startCodeSignIn, type CodeSignIn } from '../code-sign-ins'

/** The code, and what there is to do with it. */
export function CodeSignInRow({ signIn }: { signIn: CodeSignIn }) {
  const { t } = useI18n()
  const id = useId()
  const { host } = signIn
  const name = hostNameOf(host)
  // Made once for the two states that offer it, failed and waiting; starting shows just the
  // spinner.
  const cancel = (
    <Button variant="ghost" size="sm" onClick={() => cancelCodeSignIn(host)}>
      {t('settings.common.actions.cancel')}
    </Button>
  )
  if (signIn.kind === 'failed') {
    return (
      <div className="flex flex-wrap items-center gap-2 px-3.5 py-2.5">
        <p role="alert" className="min-w-0 flex-[1_1_14rem] text-ui text-error wrap-anywhere">
          {signIn.message}
        </p>
        {cancel}
        <TryAgainButton onClick={() => void startCodeSignIn(host)} />
      </div>
    )
  }
  if (signIn.kind === 'starting')
    return (
      <p className="px-3.5 py-3">
        <Spinner className="size-4 text-muted-foreground" />
      </p>
    )
  // The two returns above have ruled out the other kinds, so the inner `signIn` with the code is
  // there. Moving this up would break the narrowing.
  const { userCode, verificationUri, verificationUriComplete } = signIn.signIn
  // One press copies the code and opens the page, so the user can paste it there. Neither call is
  // awaited: the page opens without waiting for the clipboard, still within the press, which
  // browsers want for new windows.
  const open = () => {
    void copyText(userCode)
    // The complete address, where the host gives one, usually carries the code already; otherwise
    // the user enters it on the plain page.
    void openExternalLink(verificationUriComplete ?? verificationUri)
  }
  return (
    <div className="flex flex-col gap-3 px-3.5 py-3">
      <label htmlFor={id} className="text-ui">
        {t('settings.integrations.code.hint', { host: name })}
      </label>
      <span className="flex flex-wrap items-center gap-3">
        <input
          id={id}
          readOnly
          dir="ltr"
          value={userCode}
          className="w-[14ch] min-w-0 grow rounded-md border border-border bg-background py-2 text-center font-mono text-[1.25rem] font-semibold tracking-widest outline-none focus-visible:border-focus"
          onFocus={selectText}
        />
        <Button onClick={open}>{t('settings.integrations.code.open', { host: name })}</Button>
      </span>
      <span className="flex items-center justify-between gap-2">
        <span role="status" className="flex items-center gap-2 text-meta text-muted-foreground">
          <Spinner className="size-3.5" />
          {t('settings.integrations.code.waiting')}
        </span>
        {cancel}
      </span>
    </div>
  )
}
