/*
 * Draws the button that adds a starter and loads its dialog only when it is first needed. Opening
 * asks for the catalogues and sets the flag that starts the loading; a pick is passed to `onAdd`
 * and closes the dialog.
 */
import { useState } from 'react'
import { useI18n } from '../../i18n/i18n-provider'
import type { DraftPresetRef } from '../../shell/draft-presets'
import { IconButton } from '../../ui/icon-button'
import { lateModule, useLateModule } from '../../ui/late-module'
import type { PinnableStarter } from './starter-items'
import { ensureStarterCatalogues } from './use-draft-starters'

const lateDialog = lateModule(() => import('./add-starter-dialog'))

type AddDraftStarterButtonProps = { present: readonly DraftPresetRef[]; onAdd(starter: PinnableStarter): void }

export function AddDraftStarterButton({ present, onAdd }: AddDraftStarterButtonProps) {
  const { t } = useI18n()
  const [isOpen, setOpen] = useState(false)
  // May still be empty right after the click, so the dialog is drawn only once its module is
  // there.
  const dialog = useLateModule(lateDialog, isOpen)
  const open = () => {
    // Asked for on opening, since the dialog itself only reads the stores and loads nothing.
    ensureStarterCatalogues()
    setOpen(true)
  }
  const pick = (starter: PinnableStarter) => {
    onAdd(starter)
    setOpen(false)
  }
  return (
    <>
      <IconButton icon="add" label={t('chat.draftStarters.add')} className="rounded-lg pointer-coarse:size-touch" onClick={open} />
      {dialog && <dialog.AddStarterDialog open={isOpen} present={present} onPick={pick} onOpenChange={setOpen} />}
    </>
  )
}
