import { isPathWithin, parentDirectory } from '../../lib/paths'
import { useUIStore } from '../../shell/ui-store'
import { useFilesViewTabsStore } from '../tabs/files-view-tabs-store'

/** A folder that was opened like a file: the tree shows it instead. */
export function showFolder(directory: string, path: string): void {
  const folders: string[] = []
  const isBelow = (folder: string) => folder !== directory && isPathWithin(folder, directory)
  for (let folder: string | null = path; folder && isBelow(folder); folder = parentDirectory(folder)) folders.push(folder)
  useFilesViewTabsStore.getState().expandPaths(directory, folders)
  const { closeContextFile, setContextEditorTreeVisible } = useUIStore.getState()
  setContextEditorTreeVisible(true)
  closeContextFile(directory, path)
}
