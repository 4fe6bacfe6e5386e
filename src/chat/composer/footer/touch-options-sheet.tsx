/*
 * Shows an overlay with the ways to add files, a switch for readback, and one chip for each
 * permission mode on offer. Whether it is open and which mode holds come from the caller, so the
 * sheet and the buttons that open it agree. Rows that add files also ask the caller to close the
 * sheet, while the switch and the chips leave it open and show their new state in place. A chip
 * hands its mode to `choose`, which finds the session, side question or draft that it belongs to.
 */
import { useId } from 'react'
import { useI18n } from '../../../i18n/i18n-provider'
import { readWords } from '../../../i18n/words'
import { SheetRow } from '../../../kit/pickers/picker-parts'
import { useAttachables } from '../../../shell/chat/attachables'
import { useUIStore } from '../../../shell/ui-store'
import { Button } from '../../../ui/button'
import { MobileOverlay } from '../../../ui/dialogs/mobile-overlay'
import { EntryIcon } from '../../../ui/icons/entry-icon'
import { Icon } from '../../../ui/icons/icon'
import type { ComposerTarget } from '../composer-types'
import { PermissionModeIcon } from './permission-mode-icon'
import type { usePermissionMode } from './use-permission-mode'

type TouchOptionsSheetProps = {
  target: ComposerTarget
  /**
   * Handed down instead of calling the hook here too, which would also run its shortcut
   * registration a second time.
   */
  permissions: ReturnType<typeof usePermissionMode>
  isOpen: boolean
  onPickFiles(): void
  onClose(): void
}

export function TouchOptionsSheet({ target, permissions, isOpen, onPickFiles, onClose }: TouchOptionsSheetProps) {
  const { t } = useI18n()
  const { mode, modes, choose, isAvailable } = permissions
  const permissionsId = useId()
  // Subscribed, so the switch redraws on a change from elsewhere too; a click writes the opposite
  // of the value last drawn.
  const hasReadback = useUIStore((state) => state.readbackEnabled)
  const attachables = useAttachables()
  return (
    <MobileOverlay open={isOpen} title={t('chat.chatInput.actions.filesAndOptions')} onClose={onClose}>
      <SheetRow
        onClick={() => {
          // Called directly within the click, since browsers open a file dialog only on a user's
          // action. The input stands beside the sheet in `TouchOptions`, so closing does not
          // remove it.
          onPickFiles()
          onClose()
        }}
      >
        <Icon name="attachment-2" className="text-muted-foreground" />
        {t('chat.chatInput.actions.attachFiles')}
      </SheetRow>
      {attachables.map(({ id, icon, iconSrc, labelKey, choose: chooseFrom }) => (
        <SheetRow
          key={id}
          onClick={() => {
            // The other way round than above: the sheet is told to close before the entry's own
            // code starts.
            onClose()
            chooseFrom(target.contextTarget)
          }}
        >
          <EntryIcon className="text-muted-foreground" {...{ icon, iconSrc }} />
          {readWords(labelKey, t)}
        </SheetRow>
      ))}
      {!target.side?.isActive && (
        <SheetRow role="switch" aria-checked={hasReadback} onClick={() => useUIStore.getState().setReadbackEnabled(!hasReadback)}>
          <Icon name="chat-ai-3" className="text-muted-foreground" />
          <span className="flex flex-col">
            {t('chat.readback.title')}
            <span className="text-meta text-muted-foreground">{t('chat.readback.hint')}</span>
          </span>
          {hasReadback && <Icon name="check" className="ms-auto text-primary" />}
        </SheetRow>
      )}
      <h3 id={permissionsId} className="px-2 pt-3 pb-1.5 text-meta font-medium text-muted-foreground">
        {t('chat.chatInput.permissionMode.title')}
      </h3>
      <div role="group" aria-labelledby={permissionsId} className="flex flex-wrap gap-1.5 px-2">
        {modes.map((each) => (
          <Button
            key={each}
            variant="chip"
            size="touch"
            className="gap-1.5 px-3"
            disabled={!isAvailable}
            aria-pressed={each === mode}
            onClick={() => void choose(each)}
          >
            <PermissionModeIcon mode={each} />
            {t(`chat.chatInput.permissionMode.${each}Short`)}
          </Button>
        ))}
      </div>
    </MobileOverlay>
  )
}
