import { useEffect } from 'react'
import { isPathWithin, normalizePath } from '../../lib/paths'
import { useChatsRoot } from '../../sessions/chat-scope'
import { useChatDirectory } from '../../sessions/directories/chat-directory'
import { contextPanelDirectoryKey } from '../../shell/context-panel/context-panel'
import { setChangedFiles } from '../../shell/context-panel/rail-facts-store'
import { fetchStatus, watchStatus } from '../git-state'
import { useGitStore } from '../git-store'

/** Counts the changed files of the folder on screen, for the button of the git panel. */
export function ChangedFilesBadge() {
  const directory = normalizePath(useChatDirectory())
  const chatsRoot = useChatsRoot()
  const count = useGitStore(({ directories }) => directories.get(directory)?.status?.files.length ?? 0)
  useEffect(() => {
    if (!directory || isPathWithin(directory, chatsRoot)) return
    const read = () => void fetchStatus(directory)
    const forget = watchStatus(directory, { showsLines: false })
    read()
    window.addEventListener('focus', read)
    return () => {
      forget()
      window.removeEventListener('focus', read)
    }
  }, [directory, chatsRoot])
  useEffect(() => {
    if (directory) setChangedFiles(contextPanelDirectoryKey(directory), count)
  }, [directory, count])
  return null
}
