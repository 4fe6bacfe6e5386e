import { useEffect, useState } from 'react'
import { useShallow } from 'zustand/react/shallow'
import { normalizePath } from '../../lib/paths'
import { useFocusWhenAsked } from '../../shell/awaited-focus'
import { contextPanelDirectoryKey } from '../../shell/context-panel/context-panel'
import { isFileTab } from '../../shell/context-panel/context-panel-tabs'
import type { SurfacePlace } from '../../shell/context-panel/context-surface-views'
import { useUIStore } from '../../shell/ui-store'
import { askForFileFocus } from '../../kit/files/open-file-to-use'
import { useFilesViewTabsStore } from '../../kit/files/tabs/files-view-tabs-store'
import { WaitingComments } from '../../review/comments/waiting-comments'
import { OpenFileView } from './open-file-view'
import { useIsUnsaved } from './use-is-unsaved'

/** The files looked at last keep their editors, and with them what can be undone. */
const mostEditors = 6

/** The open files of a folder beside its chat. The tabs above belong to the panel. */
export function FilesView({ directory, tab, visible }: SurfacePlace) {
  const path = normalizePath(tab.targetPath)
  const openPaths = useUIStore(
    useShallow(({ contextPanelByDirectory }) => {
      const { tabs = [] } = contextPanelByDirectory[contextPanelDirectoryKey(directory)] ?? {}
      return tabs.filter(isFileTab).map(({ targetPath }) => normalizePath(targetPath))
    }),
  )
  const [recent, setRecent] = useState<string[]>([])
  if (path && recent[0] !== path) setRecent([path, ...recent.filter((other) => other !== path)].slice(0, mostEditors))
  const shown = openPaths.filter((open) => open === path || recent.includes(open)).toSorted()

  useEffect(() => {
    if (path) useFilesViewTabsStore.getState().setSelectedPath(directory, path, { allowOutsideRoot: true })
  }, [directory, path])
  useFocusWhenAsked('file', visible && path !== '', () => askForFileFocus(path))
  const isUnsaved = useIsUnsaved(path)
  const isPassing = tab.preview && isUnsaved
  useEffect(() => {
    // Nobody writes into a file that the next one may replace.
    if (isPassing) useUIStore.getState().openContextFile(directory, path)
  }, [isPassing, directory, path])

  return (
    <>
      {shown.map((open) => (
        <OpenFileView key={open} directory={directory} path={open} visible={visible && open === path} />
      ))}
      {/* Beside the files, which would take the letters that are typed there. */}
      <WaitingComments directory={directory} />
    </>
  )
}
