/*
 * Shows the request pending in `unsavedFileQuestion` and sends back one of three answers.
 * `settleUnsavedFile` waits for that answer, and if a draft is still there after saving, it asks
 * again with the outcome, which this dialog then explains. Closing the dialog in any other way
 * counts as `keep-open`, so no text is lost by it.
 */
import { useRef } from 'react'
import { useI18n } from '../../i18n/i18n-provider'
import { pathBaseName } from '../../lib/paths'
import { Button } from '../../ui/button'
import { ConfirmingButton } from '../../ui/dialogs/confirming-button'
import { Dialog, DialogContent, DialogDescription, DialogFooter, DialogHeader, DialogTitle } from '../../ui/dialogs/dialog'
import { useLastShown } from '../../ui/use-last-shown'
import { unsavedFileQuestion } from './unsaved-files'

/** Asks what becomes of unsaved text before its file closes. The window has one. */
export function UnsavedFilesDialog() {
  const { t } = useI18n()
  // The focus starts on saving at first, but on cancelling once an attempt has failed: after
  // `changed` or `missing`, saving again overwrites, which a hasty Enter must not do.
  const saveRef = useRef<HTMLButtonElement>(null)
  const cancelRef = useRef<HTMLButtonElement>(null)
  const asked = unsavedFileQuestion.useRequest()
  // `asked` decides whether the dialog is open, while its texts come from `shown`.
  const shown = useLastShown(asked)
  const { answer } = unsavedFileQuestion
  const describe = () => {
    const outcome = shown?.outcome
    if (!outcome) return t('filesView.unsaved.description')
    // The status is part of the key, so each status that can arrive here needs a text of that
    // name.
    if (outcome.status !== 'failed') return t(`filesView.unsaved.${outcome.status}`)
    return t('filesView.unsaved.failed', { reason: outcome.message ?? t('filesView.toast.writeFileFailed') })
  }
  return (
    <Dialog open={asked !== null} onOpenChange={(isOpen) => !isOpen && answer('keep-open')}>
      <DialogContent initialFocus={shown?.outcome ? cancelRef : saveRef} className="max-w-md">
        <DialogHeader>
          <DialogTitle className="wrap-anywhere">{t('filesView.unsaved.title', { name: pathBaseName(shown?.path) })}</DialogTitle>
          <DialogDescription>{describe()}</DialogDescription>
        </DialogHeader>
        <DialogFooter>
          <ConfirmingButton question={asked} variant="outline" className="me-auto" onClick={() => answer('discard')}>
            {t('filesView.unsaved.discard')}
          </ConfirmingButton>
          <Button ref={cancelRef} variant="outline" size="sm" onClick={() => answer('keep-open')}>
            {t('dialog.common.actions.cancel')}
          </Button>
          <ConfirmingButton ref={saveRef} question={asked} onClick={() => answer('save')}>
            {t('filesView.unsaved.saveChanges')}
          </ConfirmingButton>
        </DialogFooter>
      </DialogContent>
    </Dialog>
  )
}
