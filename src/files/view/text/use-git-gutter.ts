import type { EditorView } from '@codemirror/view'
import { useEffect } from 'react'
import { useStore } from 'zustand'
import { getGitDiff } from '../../../git/api/changes-api'
import { useGitStore } from '../../../git/state/git-store'
import { isPathWithin, normalizePath } from '../../../lib/paths'
import { captureRuntime } from '../../../runtime/runtime-guard'
import { onGitRefreshHint } from '../../../sync/events/git-refresh'
import type { OpenFile } from '../open-file'
import { readGitLineMarks, showGitLineMarks } from './git-gutter'

/** Keeps the marks in the margin as git sees the file on the disk. */
export function useGitGutter(view: EditorView | null, { path, directory, file }: { path: string; directory: string; file: OpenFile }): void {
  const isInRepository = useGitStore(({ directories }) => directories.get(normalizePath(directory))?.isGitRepo === true)
  const isCompared = isInRepository && isPathWithin(path, directory)
  const version = useStore(file.store, (state) => state.version && `${state.version.size} ${state.version.mtimeMs}`)
  useEffect(() => {
    if (!view || !isCompared || !version) return
    const runtime = captureRuntime()
    let isWanted = true
    let newest = 0
    const read = async () => {
      const reading = (newest += 1)
      // Without git's answer the file only stays without marks.
      const { diff } = await getGitDiff(directory, { path, contextLines: 0 }).catch(() => ({ diff: '' }))
      if (isWanted && reading === newest && runtime.isCurrent()) showGitLineMarks(view, readGitLineMarks(diff))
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
  }, [view, isCompared, path, directory, version])
}
