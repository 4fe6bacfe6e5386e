import { getRuntimeApis } from '../../../runtime/apis'
import { isFileSystemError } from '../../../runtime/files/files-api'
import { useFilesViewTabsStore } from './files-view-tabs-store'

/** Closes the tabs of files that are no longer there, but for the one on screen: that says so itself. */
export function closeDeletedTabs(directory: string, paths: readonly string[]): void {
  for (const path of paths) {
    getRuntimeApis()
      ?.files?.statFile?.(path, { directory })
      .catch((error: unknown) => {
        const isGone = isFileSystemError(error) && error.reason === 'not-found'
        if (isGone) useFilesViewTabsStore.getState().removeUnselectedOpenPath(directory, path)
      })
  }
}
