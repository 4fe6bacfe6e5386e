/*
 * Shows in a dialog how the remotes and the checkout parts of a repository sign in. One read of
 * the binding feeds both lists, so they show the same state, and its failure can be tried again
 * from here. The identities are loaded separately into their store. Closing is left to the caller:
 * each way out calls onOpenChange(false).
 */
import { useEffect } from 'react'
import { useI18n } from '../../i18n/i18n-provider'
import { normalizePath } from '../../lib/paths'
import { originalOfFolder } from '../../sessions/spaces/session-spaces'
import { useUIStore } from '../../shell/ui-store'
import { useRepositoryBinding } from '../../accounts/repository-bindings'
import { Button } from '../../ui/button'
import { Dialog, DialogContent, DialogDescription, DialogFooter, DialogHeader, DialogTitle } from '../../ui/dialogs/dialog'
import { FailureLine } from '../../ui/load-failure'
import { Placeholder } from '../../ui/placeholder'
import { CheckoutParts } from './checkout-parts'
import { loadIdentities } from './identities-state'
import { RemoteIdentities } from './remote-identities'

type RepositoryContextDialogProps = { directory: string; open: boolean; onOpenChange: (open: boolean) => void }

/** How every server is reached that this repository has to do with. */
export function RepositoryContextDialog({ directory: path, open, onOpenChange }: RepositoryContextDialogProps) {
  const { t } = useI18n()
  // The path is normalized first, then led back to the original folder. The read and both lists
  // use this result, not the path that was passed in.
  const directory = originalOfFolder(normalizePath(path))
  const { read, failure, reload } = useRepositoryBinding(directory)
  // Runs once on mount, whatever `open` is then.
  useEffect(() => void loadIdentities(), [])
  // Closes the dialog before the jump, so it isn't left open over the settings. getState() fits
  // here, as a click needs no subscription.
  const openSettings = () => {
    onOpenChange(false)
    useUIStore.getState().requestSettingsJump('git')
  }
  // A failure and an earlier read can be on show together. The placeholder appears only while
  // there is neither.
  return (
    <Dialog open={open} onOpenChange={onOpenChange}>
      <DialogContent className="max-w-xl">
        <DialogHeader>
          <DialogTitle>{t('gitView.context.title')}</DialogTitle>
          <DialogDescription>{t('gitView.context.description')}</DialogDescription>
        </DialogHeader>
        {failure && (
          <FailureLine onTryAgain={reload}>
            {t('gitView.context.failed')} {failure}
          </FailureLine>
        )}
        {!read && !failure && <Placeholder isBusy className="h-auto" />}
        {read && <RemoteIdentities directory={directory} binding={read} />}
        {read && <CheckoutParts directory={directory} binding={read} onFetch={() => onOpenChange(false)} />}
        <DialogFooter>
          <Button size="sm" variant="ghost" className="sm:me-auto" onClick={openSettings}>
            {t('gitView.context.settings')}
          </Button>
          <Button size="sm" variant="outline" onClick={() => onOpenChange(false)}>
            {t('dialog.common.actions.close')}
          </Button>
        </DialogFooter>
      </DialogContent>
    </Dialog>
  )
}
