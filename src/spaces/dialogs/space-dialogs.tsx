import { useLastShown } from '../../ui/use-last-shown'
import { Dialog, DialogContent } from '../../ui/dialogs/dialog'
import { closeSpaceDialog, useSpacesStore } from '../state/spaces-store'
import { ApplyForm } from './apply-form'
import { SetupOutput } from './setup-output'
import { SpaceAccess } from './space-access'

/** What the window shows of one space. It closes when the space has gone. */
export function SpaceDialogs() {
  const dialog = useSpacesStore((state) => state.dialog)
  const space = useSpacesStore((state) => dialog && state.journey?.get(dialog.spaceId))
  const last = useLastShown(dialog)
  const kind = last?.kind
  const shown = useLastShown(space ?? null)
  return (
    <Dialog open={Boolean(dialog && space)} onOpenChange={(isOpen) => !isOpen && closeSpaceDialog()}>
      <DialogContent className="max-w-xl">
        {shown && kind === 'access' && <SpaceAccess key={`${shown.id} ${last?.provider}`} space={shown} provider={last?.provider} />}
        {shown && kind === 'apply' && <ApplyForm key={shown.id} space={shown} />}
        {shown && kind === 'setup' && <SetupOutput key={shown.id} space={shown} />}
      </DialogContent>
    </Dialog>
  )
}
