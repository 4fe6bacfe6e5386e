import type { EditorView } from '@codemirror/view'
import { useEffect } from 'react'
import { useStore } from 'zustand'
import { getGitDiff } from '../../../git/api/changes-api'
import { isPathWithin, parentDirectory } from '../../../lib/paths'
import { captureRuntime } from '../../../runtime/runtime-guard'
import { readRepository } from '../../../sessions/worktrees/read-repository'
import { onGitRefreshHint } from '../../../sync/events/git-refresh'
import { getFileDraft } from '../../../kit/files/file-drafts'
import type { OpenFile } from '../../../kit/files/open-file'
import { readGitLineMarks, showGitLineMarks } from './git-gutter'

/** Keeps the marks in the margin as git sees the file on the disk. */
export function useGitGutter(
  view: EditorView | null,
  { path, directory, file }: { path: string; directory: string; file: OpenFile },
): void {
  // The file's own folder, not the workspace: there may be a repository inside that one, or several.
  const folder = isPathWithin(path, directory) ? parentDirectory(path) : null
  const version = useStore(file.store, (state) => state.version && `${state.version.size} ${state.version.mtimeMs}`)
  useEffect(() => {
    if (!view || !folder || !version) return
    const runtime = captureRuntime()
    let isWanted = true
    let newest = 0
    const read = async () => {
      const reading = (newest += 1)
      // Without git's answer the file only stays without marks.
      const diff = await readDiff(folder, path).catch(() => '')
      if (!isWanted || reading !== newest || !runtime.isCurrent()) return
      // Git counts the lines on the disk. In unsaved text the marks stay with theirs, and the next save brings others.
      if (!getFileDraft(path)) showGitLineMarks(view, readGitLineMarks(diff))
    }
    void read()
    // A commit or another branch changes the marks but not the file.
    const stopHints = onGitRefreshHint(({ paths }) => !paths && void read())
    window.addEventListener('focus', read)
    return () => {
      isWanted = false
      stopHints()
      window.removeEventListener('focus', read)
    }
  }, [view, folder, path, version])
}

async function readDiff(folder: string, path: string): Promise<string> {
  const { repository } = await readRepository(folder)
  return repository ? (await getGitDiff(folder, { path, contextLines: 0 })).diff : ''
}
