/*
 * Puts the open request of `appLinkQuestion` before the user and hands back one of three answers:
 * `cancel`, `trust` or `open`. Closing the dialog in any other way, such as with Escape, counts as
 * `cancel`. The dialog keeps no state of its own about being open: it is shown exactly as long as
 * there is a request.
 */
import { useRef } from 'react'
import { useI18n } from '../../i18n/i18n-provider'
import { appLinkQuestion, appLinkScheme } from '../app-links'
import { Button } from '../button'
import { ConfirmingButton } from './confirming-button'
import { Dialog, DialogContent, DialogDescription, DialogFooter, DialogHeader, DialogTitle } from './dialog'
import { useLastShown } from '../use-last-shown'

/** Asks before a link starts another application. One lies in every window. */
export function AppLinkConfirmDialog() {
  const { t } = useI18n()
  const request = appLinkQuestion.useRequest()
  // Declining gets the first focus, so an Enter meant for something else doesn't start an
  // application.
  const cancelRef = useRef<HTMLButtonElement>(null)
  // The request is null as soon as it is answered, so the address comes from the last one shown.
  const url = useLastShown(request)?.url ?? ''
  const scheme = appLinkScheme(url)
  return (
    <Dialog open={request !== null} onOpenChange={(open) => !open && appLinkQuestion.answer('cancel')}>
      <DialogContent initialFocus={cancelRef}>
        <DialogHeader>
          <DialogTitle>{t('chat.appLink.confirm.title')}</DialogTitle>
          <DialogDescription>
            {scheme ? t('chat.appLink.confirm.description', { scheme: `${scheme}://` }) : t('chat.appLink.confirm.descriptionPlain')}
          </DialogDescription>
        </DialogHeader>
        <div
          dir="ltr"
          className="max-h-40 overflow-y-auto rounded-lg bg-muted px-3 py-2 font-mono text-code break-all text-muted-foreground"
        >
          {url}
        </div>
        <DialogFooter>
          <Button ref={cancelRef} variant="ghost" size="sm" onClick={() => appLinkQuestion.answer('cancel')}>
            {t('chat.appLink.confirm.cancel')}
          </Button>
          <ConfirmingButton question={request} variant="outline" onClick={() => appLinkQuestion.answer('trust')}>
            {t('chat.appLink.confirm.trustAndOpen')}
          </ConfirmingButton>
          <ConfirmingButton question={request} onClick={() => appLinkQuestion.answer('open')}>
            {t('chat.appLink.confirm.open')}
          </ConfirmingButton>
        </DialogFooter>
      </DialogContent>
    </Dialog>
  )
}
