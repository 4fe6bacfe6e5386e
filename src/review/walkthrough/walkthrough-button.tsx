import { spaceIdOfDirectory } from '../../contract/space-folders'
import { useI18n } from '../../i18n/i18n-provider'
import { isVSCodeWebView } from '../../runtime/platform'
import { useUIStore } from '../../shell/ui-store'
import { IconButton } from '../../ui/icon-button'
import type { ToolbarPlace } from '../toolbar-buttons'
import { showWalkthroughOf } from './walkthrough-choices-store'

export function WalkthroughButton({ directory, folder, repository, source }: ToolbarPlace) {
  const { t } = useI18n()
  // As for its button at the edge of the window.
  const isOffered = !useUIStore((state) => state.isMobile) && !isVSCodeWebView()
  if (!isOffered || !folder || !source || spaceIdOfDirectory(folder) !== null) return null
  const open = () => {
    showWalkthroughOf(repository, source)
    useUIStore.getState().openContextPanelTab(directory, { mode: 'walkthrough', targetDirectory: folder === directory ? null : folder })
  }
  return <IconButton icon="route" label={t('walkthrough.action.open')} onClick={open} />
}
