/*
 * Puts a rename field into a dialog and sends the new name to `renameSession` without waiting for
 * the outcome. The caller holds the session and closes the dialog by setting it to `null`; the
 * field exists only while there is one, so it starts from that session's title.
 */
import { useI18n } from '../../i18n/i18n-provider'
import type { SessionRecord } from '../../runtime/opencode/records'
import { Dialog, DialogContent, DialogHeader, DialogTitle } from '../../ui/dialogs/dialog'
import type { FindFocus } from '../../ui/row-focus'
import { RenameField } from '../rows/rename-field'
import { renameSession } from '../rows/session-actions'

/**
 * `findFocus` goes to the dialog and to the field, so both ways of finishing lead the focus to the
 * same place.
 */
type RenameDialogProps = { session: SessionRecord | null; findFocus: FindFocus; onClose(): void }

/** For a chat at the side, whose title may be nowhere on the screen. Open for as long as there is a `session`. */
export function RenameDialog({ session, findFocus, onClose }: RenameDialogProps) {
  const { t } = useI18n()
  return (
    <Dialog open={session !== null} onOpenChange={(isOpen) => !isOpen && onClose()}>
      <DialogContent className="max-w-md" showCloseButton={false} finalFocus={findFocus}>
        <DialogHeader>
          <DialogTitle>{t('sessions.sidebar.session.menu.rename')}</DialogTitle>
        </DialogHeader>
        {session && (
          <RenameField
            name={session.title}
            label={t('sessions.sidebar.session.menu.rename')}
            className="ps-1.5"
            onRename={(name) => void renameSession(session.id, name)}
            onClose={onClose}
            findFocus={findFocus}
          />
        )}
      </DialogContent>
    </Dialog>
  )
}
