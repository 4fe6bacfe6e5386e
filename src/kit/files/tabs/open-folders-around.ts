import { isPathWithin, parentDirectory } from '../../../lib/paths'
import { useFilesViewTabsStore } from './files-view-tabs-store'

/** The tree of the workspace then has a row for the file or folder. */
export function openFoldersAround(root: string, path: string): void {
  const folders: string[] = []
  const isBelow = (folder: string) => folder !== root && isPathWithin(folder, root)
  for (let folder = parentDirectory(path); folder && isBelow(folder); folder = parentDirectory(folder)) folders.push(folder)
  useFilesViewTabsStore.getState().expandPaths(root, folders)
}
