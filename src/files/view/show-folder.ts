import { useUIStore } from '../../shell/ui-store'
import { useFilesViewTabsStore } from '../../kit/files/tabs/files-view-tabs-store'
import { openFoldersAround } from '../../kit/files/tabs/open-folders-around'

const listeners = new Set<(directory: string) => void>()

/** Called with the workspace in which somebody wants to see a folder. */
export function onFolderShown(listener: (directory: string) => void): () => void {
  listeners.add(listener)
  return () => void listeners.delete(listener)
}

/** A folder that was opened like a file: the tree shows it instead. */
export function showFolder(directory: string, path: string): void {
  openFoldersAround(directory, path)
  useFilesViewTabsStore.getState().expandPath(directory, path)
  const { closeContextFile, setContextEditorTreeVisible, setContextEditorVisible } = useUIStore.getState()
  setContextEditorTreeVisible(true)
  closeContextFile(directory, path)
  // Where there is no room for both, another open file would take its place.
  setContextEditorVisible(false)
  for (const listener of listeners) listener(directory)
}
