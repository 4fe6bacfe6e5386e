/*
 * Draws a button that shows where a click leads, not where one is: in the preview it has the edit
 * icon and texts. It keeps no mode itself, and a click only calls `onToggle`.
 */
import { useI18n } from '../../i18n/i18n-provider'
import { IconButton } from '../../ui/icon-button'

type EditPreviewToggleProps = { currentMode: 'edit' | 'preview'; onToggle: () => void }

/** Switches a document between its text and its preview. */
export function EditPreviewToggle({ currentMode, onToggle }: EditPreviewToggleProps) {
  const { t } = useI18n()
  const isPreview = currentMode === 'preview'
  return (
    <IconButton
      icon={isPreview ? 'edit' : 'eye'}
      label={t(isPreview ? 'codeEditor.mode.switchToEdit' : 'codeEditor.mode.switchToPreview')}
      tooltip={t(isPreview ? 'codeEditor.mode.edit' : 'codeEditor.mode.preview')}
      onClick={onToggle}
    />
  )
}
