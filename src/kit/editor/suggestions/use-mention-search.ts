import { useEffect, useMemo, useState } from 'react'
import { pause } from '../../../lib/pause'
import type { FileSearchHit } from '../../../runtime/opencode/file-system'
import { captureRuntime } from '../../../runtime/runtime-guard'
import { findFiles } from '../../../sessions/directories/find-files'
import { awaitInputMethod } from '../../../ui/input-method'
import { type MentionFileEntry, normalizeFileQuery, rankMentionSearchResults } from './mention-results'

/** In milliseconds. */
const pauseInTyping = 180
/** A key that waits for the answer, such as the Enter that sends, has its turn then without one. */
const longestWait = 5_000

type Answer = { directory: string; query: string; files: FileSearchHit[]; folders: FileSearchHit[] }

/** The files and folders that fit the query. Those found for the letters before stay while they fit, so the list doesn't flicker. */
export function useMentionSearch(directory: string | undefined, typed: string) {
  const [answer, setAnswer] = useState<Answer | null>(null)
  const [awaited, setAwaited] = useState('')
  const query = normalizeFileQuery(typed)
  const isAwaited = awaited === query

  useEffect(() => {
    if (!directory || !query) return
    const runtime = captureRuntime()
    let isWanted = true
    // The client has told the console of a failure.
    const search = (type: 'file' | 'directory', limit: number) => {
      const found = findFiles(query, { directory, limit, type }).catch(() => [])
      return isAwaited ? Promise.race([found, pause(longestWait).then(() => [])]) : found
    }
    const timer = setTimeout(
      async () => {
        const [files, folders] = await Promise.all([search('file', 80), search('directory', 20)])
        if (isAwaited) await awaitInputMethod()
        if (isWanted && runtime.isCurrent()) setAnswer({ directory, query, files, folders })
      },
      isAwaited ? 0 : pauseInTyping,
    )
    return () => {
      isWanted = false
      clearTimeout(timer)
    }
  }, [directory, query, isAwaited])

  const found = useMemo((): { results: MentionFileEntry[]; isSearching: boolean } => {
    if (!directory || !query) return { results: [], isSearching: false }
    if (answer?.directory !== directory) return { results: [], isSearching: true }
    return { results: rankMentionSearchResults(answer.files, answer.folders, query), isSearching: answer.query !== query }
  }, [answer, directory, query])
  /** `searchNow`: nothing more is typed for it. */
  return { ...found, searchNow: () => setAwaited(query) }
}
