/*
 * Draws the button that opens the walkthrough of a change in the context panel, or nothing where
 * that isn't offered. A click stores the source first and then opens the tab, whose view reads it
 * from there.
 */
import { spaceIdOfDirectory } from '../../contract/space-folders'
import { useI18n } from '../../i18n/i18n-provider'
import { isVSCodeWebView } from '../../runtime/platform'
import { useUIStore } from '../../shell/ui-store'
import { NamedToolButton } from '../named-tool-button'
import type { ToolbarButtonProps } from '../toolbar-buttons'
import { showWalkthroughOf } from './walkthrough-choices-store'

export function WalkthroughButton({ directory, folder, repository, source, hasRoom }: ToolbarButtonProps) {
  const { t } = useI18n()
  // As for its button at the edge of the window.
  const isOffered = !useUIStore((state) => state.isMobile) && !isVSCodeWebView()
  if (!isOffered || !folder || !source || spaceIdOfDirectory(folder) !== null) return null
  const open = () => {
    // Kept under the repository, not the folder, because the view looks its source up by
    // repository.
    showWalkthroughOf(repository, source)
    useUIStore.getState().openContextPanelTab(directory, { mode: 'walkthrough', targetDirectory: folder === directory ? null : folder })
  }
  return (
    <NamedToolButton
      icon="route"
      name={t('walkthrough.action.name')}
      label={t('walkthrough.action.open')}
      hasRoom={hasRoom}
      onClick={open}
    />
  )
}
