import { useEffect, useMemo } from 'react'
import { closeDeletedTabs } from '../../files/tabs/close-deleted-tabs'
import { useFilesViewTabsStore } from '../../files/tabs/files-view-tabs-store'
import { foldText } from '../../../lib/fold-text'
import { isPathWithin, normalizePath, pathBaseName, relativePath } from '../../../lib/paths'
import { type MentionFileEntry, normalizeFileQuery } from './mention-results'

const mostFiles = 6

/** The files that are open beside the chat and fit what is typed, the one on screen first: people mostly mean these. */
export function useOpenFiles(directory: string | undefined, typed: string): MentionFileEntry[] {
  const state = useFilesViewTabsStore(({ byRoot }) => byRoot[normalizePath(directory)])
  const query = foldText(normalizeFileQuery(typed))
  const entries = useMemo(() => {
    const paths = [state?.selectedPath, ...(state?.openPaths.toReversed() ?? [])].filter((path) => path != null)
    return [...new Set(paths)]
      .filter((path) => isPathWithin(path, directory))
      .map((path): MentionFileEntry => {
        return { kind: 'file', name: pathBaseName(path), path, relativePath: relativePath(path, directory) }
      })
  }, [directory, state])

  useEffect(() => {
    // What was deleted meanwhile is nothing to mention.
    if (directory)
      closeDeletedTabs(
        directory,
        entries.slice(0, mostFiles).map(({ path }) => path),
      )
  }, [directory, entries])
  return entries.filter(({ relativePath: path }) => foldText(path).includes(query)).slice(0, mostFiles)
}
