/*
 * Draws a button into the header of the surrounding surface through a portal and binds the same
 * callback to a shortcut, so both ways end in onAdd.
 */
import { createPortal } from 'react-dom'
import { useI18n } from '../../i18n/i18n-provider'
import { useSurfaceFrame } from '../../shell/context-panel/context-surface-views'
import { useShortcutActions } from '../../shell/shortcuts/use-shortcut-actions'
import { IconButton } from '../../ui/icon-button'
import { keepFocus } from '../../ui/keep-focus'

/** In the panel's header, for the terminal that is seen. */
export function AddOutputButton({ onAdd }: { onAdd: () => void }) {
  const { t } = useI18n()
  const { headerSlot } = useSurfaceFrame()
  useShortcutActions({ add_terminal_output: onAdd })
  const label = t('terminalView.actions.addLastToChat')
  // Without a slot nothing is drawn, though the shortcut is bound by then.
  return headerSlot && createPortal(<IconButton icon="double-quotes-l" label={label} onMouseDown={keepFocus} onClick={onAdd} />, headerSlot)
}
