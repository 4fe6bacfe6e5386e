import { useEffect } from 'react'
import { isPathWithin, normalizePath } from '../../lib/paths'
import { useChatsRoot } from '../../sessions/chat-scope'
import { useChatDirectory } from '../../sessions/directories/chat-directory'
import { contextPanelDirectoryKey } from '../../shell/context-panel/context-panel'
import { setChangedFiles } from '../../shell/context-panel/rail-facts-store'
import { afterPaint } from '../../ui/after-paint'
import { fetchStatus, isRepositoryShown, watchStatus } from '../state/git-state'
import { useGitStore } from '../state/git-store'
import { useShownRepository } from '../state/nested-repositories'

/** Counts the changed files of the folder on screen, for the button of the git panel. */
export function ChangedFilesBadge() {
  const directory = normalizePath(useChatDirectory())
  const repository = useShownRepository(directory)
  const chatsRoot = useChatsRoot()
  const count = useGitStore(({ directories }) => directories.get(repository)?.status?.files.length ?? 0)
  useEffect(() => {
    if (!repository || isPathWithin(repository, chatsRoot)) return
    // The git panel reads it too, and more often.
    const read = () => void (isRepositoryShown(repository) || fetchStatus(repository))
    const forget = watchStatus(repository, { showsLines: false })
    read()
    window.addEventListener('focus', read)
    return () => {
      forget()
      window.removeEventListener('focus', read)
    }
  }, [repository, chatsRoot])
  useEffect(() => {
    // The list of the files comes first: the rail draws all its buttons for a new number.
    if (directory) afterPaint(() => setChangedFiles(contextPanelDirectoryKey(directory), count))
  }, [directory, count])
  return null
}
