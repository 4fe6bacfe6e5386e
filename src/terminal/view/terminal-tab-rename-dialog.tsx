/*
 * Asks for a tab's new name in a dialog that is open while currentLabel is not null. The dialog
 * keeps no open state of its own, so the caller has to clear the label in onClose. The typed text
 * lives in the inner form, which reports a name through onRename and then closes.
 */
import { type FormEvent, useState } from 'react'
import { useI18n } from '../../i18n/i18n-provider'
import { Button } from '../../ui/button'
import { Dialog, DialogContent, DialogFooter, DialogHeader, DialogTitle } from '../../ui/dialogs/dialog'
import { isImeComposing } from '../../ui/ime-composing'
import { Input } from '../../ui/input'
import { selectText } from '../../ui/select-text'
import { useLastShown } from '../../ui/use-last-shown'

type TerminalTabRenameDialogProps = {
  /** The dialog is open while there is one. */
  currentLabel: string | null
  /**
   * Gets the trimmed name, never an empty one, and is called before onClose.
   */
  onRename: (label: string) => void
  onClose: () => void
}

export function TerminalTabRenameDialog({ currentLabel, onRename, onClose }: TerminalTabRenameDialogProps) {
  const { t } = useI18n()
  // The label is also the form's key: a different one mounts a new form, which then starts with
  // that label instead of the text typed for another tab.
  const label = useLastShown(currentLabel) ?? ''
  return (
    <Dialog open={currentLabel !== null} onOpenChange={(isOpen) => !isOpen && onClose()}>
      <DialogContent className="max-w-sm">
        <DialogHeader>
          <DialogTitle>{t('terminalView.tabs.renameDialog.title')}</DialogTitle>
        </DialogHeader>
        <RenameForm key={label} label={label} onRename={onRename} onClose={onClose} />
      </DialogContent>
    </Dialog>
  )
}

function RenameForm({ label, onRename, onClose }: { label: string; onRename: (label: string) => void; onClose: () => void }) {
  const { t } = useI18n()
  // The label is read only on mounting; later changes here wouldn't touch the text.
  const [text, setText] = useState(label)
  // Spaces around a name are dropped, and a text of spaces alone disables the save button.
  const name = text.trim()
  const save = (event: FormEvent) => {
    // Otherwise the browser would submit the form itself and load a page.
    event.preventDefault()
    // An empty name changes nothing, but the dialog closes all the same.
    if (name) onRename(name)
    onClose()
  }
  // Cancel states its type because a button within a form submits it by default, which would save
  // the name.
  return (
    <form onSubmit={save} className="flex flex-col gap-4">
      <Input
        autoFocus
        value={text}
        placeholder={t('terminalView.tabs.renameDialog.placeholder')}
        aria-label={t('terminalView.tabs.renameDialog.placeholder')}
        // The Enter that takes an input method's suggestion is no answer yet.
        onKeyDown={(event) => event.key === 'Enter' && isImeComposing(event) && event.preventDefault()}
        onChange={(event) => setText(event.target.value)}
        onFocus={selectText}
      />
      <DialogFooter>
        <Button type="button" variant="ghost" onClick={onClose}>
          {t('terminalView.tabs.renameDialog.cancel')}
        </Button>
        <Button type="submit" disabled={!name}>
          {t('terminalView.tabs.renameDialog.save')}
        </Button>
      </DialogFooter>
    </form>
  )
}
