import { useEffect, useState } from 'react'
import { opencodeClient } from '../../runtime/opencode/client'
import type { FileSearchHit } from '../../runtime/opencode/file-system'
import { captureRuntime } from '../../runtime/runtime-guard'
import { fuzzyRank } from '../../ui/fuzzy'

/** A pause in typing that is worth a question to the server, in milliseconds. */
const pause = 90

const mostAsked = 60
const mostShown = 10

type Answer = { directory: string; query: string; files: readonly FileSearchHit[] }

export type FoundFiles = {
  files: readonly FileSearchHit[]
  /** The answer for this query is still to come. */
  isSearching: boolean
}

/** The files below a folder whose paths fit the query. Those of the letters before stay while they fit. */
export function useFoundFiles(directory: string | null, query: string): FoundFiles {
  const [answer, setAnswer] = useState<Answer | null>(null)
  const wanted = query.trim()

  useEffect(() => {
    if (!directory || !wanted) return
    const runtime = captureRuntime()
    let isWanted = true
    const take = (files: readonly FileSearchHit[]) => {
      if (isWanted && runtime.isCurrent()) setAnswer({ directory, query: wanted, files })
    }
    const timer = setTimeout(() => {
      // The client has told the console; the rest of the palette works without files.
      opencodeClient.searchFiles(wanted, { directory, limit: mostAsked, type: 'file' }).then(take, () => take([]))
    }, pause)
    return () => {
      isWanted = false
      clearTimeout(timer)
    }
  }, [directory, wanted])

  if (!directory || !wanted) return { files: [], isSearching: false }
  const isHere = answer?.directory === directory
  return { files: isHere ? rankFiles(answer.files, wanted) : [], isSearching: !isHere || answer.query !== wanted }
}

function rankFiles(files: readonly FileSearchHit[], query: string): FileSearchHit[] {
  const pathOf = ({ relativePath, name }: FileSearchHit) => relativePath || name
  return fuzzyRank(files, query, pathOf, { limit: mostShown, threshold: 0.4 }).map(({ item }) => item)
}
