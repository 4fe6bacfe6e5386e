import { useUIStore } from '../../shell/ui-store'
import { useFilesViewTabsStore } from '../tabs/files-view-tabs-store'
import { openFoldersAround } from '../tabs/open-folders-around'

/** A folder that was opened like a file: the tree shows it instead. */
export function showFolder(directory: string, path: string): void {
  openFoldersAround(directory, path)
  useFilesViewTabsStore.getState().expandPath(directory, path)
  const { closeContextFile, setContextEditorTreeVisible } = useUIStore.getState()
  setContextEditorTreeVisible(true)
  closeContextFile(directory, path)
}
