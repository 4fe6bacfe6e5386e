/*
 * Takes a new link for the server, typed or, on a phone, scanned, and connects by it. Both ways
 * share one connecting state, so a connection under way locks the field and the button, and a
 * problem from either shows in the same place.
 */
import type { FormEvent } from 'react'
import { useI18n } from '../../i18n/i18n-provider'
import { isPhoneShell } from '../../runtime/platform'
import { Button } from '../../ui/button'
import { Input } from '../../ui/input'
import { connectByLink } from '../servers/go-to-server'
import { ConnectingProblem, ScanButton } from '../servers/scan-button'
import { useConnecting } from '../servers/use-connecting'

/** For a device that no password lets in again, only a new link: the server has none, or is reached through a tunnel. */
export function PairAgain() {
  const { t } = useI18n()
  const connecting = useConnecting(connectByLink)
  const { isBusy, connectBy, forgetProblem } = connecting
  const submit = (event: FormEvent<HTMLFormElement>) => {
    event.preventDefault()
    // Read from the form, as the field is uncontrolled. Blanks around a pasted link are cut off,
    // and a link of blanks alone does nothing.
    const link = String(new FormData(event.currentTarget).get('link')).trim()
    if (!isBusy && link) void connectBy(link)
  }
  return (
    <form className="flex flex-col gap-3" onSubmit={submit}>
      {isPhoneShell() && <ScanButton connecting={connecting} />}
      <Input
        name="link"
        dir="ltr"
        autoFocus={!isPhoneShell()}
        autoComplete="off"
        readOnly={isBusy}
        aria-label={t('sessionAuth.removed.link')}
        placeholder={t('sessionAuth.removed.link')}
        onChange={forgetProblem}
      />
      <ConnectingProblem connecting={connecting} />
      <Button type="submit" variant={isPhoneShell() ? 'outline' : 'default'} className="w-full" disabled={isBusy}>
        {t('sessionAuth.removed.connect')}
      </Button>
    </form>
  )
}
