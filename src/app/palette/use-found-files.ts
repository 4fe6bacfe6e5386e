import { useEffect, useMemo, useState } from 'react'
import { isPathWithin, relativePath } from '../../lib/paths'
import type { FileSearchHit } from '../../runtime/opencode/file-system'
import { captureRuntime } from '../../runtime/runtime-guard'
import { findFiles } from '../../sessions/directories/find-files'
import { fuzzyFilter, fuzzyRankPaths } from '../../ui/fuzzy'
import { type FilePlace, findFilePlaces } from './file-places'

/** A pause in typing that is worth a question to the server, in milliseconds. */
const pause = 90
/** After that somebody may be about to press what shows already. */
const patience = 500

const mostAsked = 60
const mostShown = 10

type Answer = {
  directory: string
  query: string
  files: readonly FileSearchHit[]
  /** What of the letters before showed until then, where it came late. */
  shown?: readonly FileSearchHit[]
}

export type FoundFiles = {
  files: readonly FileSearchHit[]
  /** They must push nothing aside. */
  lateFiles: readonly FileSearchHit[]
  /** What is looked for, and the place in it that was named. */
  wanted: FilePlace
  /** The answer for this query is still to come. */
  isSearching: boolean
  /** It takes long, or did. */
  isLate: boolean
}

/** The files below a folder whose paths fit the query. Those of the letters before stay while they fit. */
export function useFoundFiles(directory: string | null, query: string): FoundFiles {
  const [answer, setAnswer] = useState<Answer | null>(null)
  const [isLate, setLate] = useState(false)
  const place = useMemo(() => readFileQuery(query, directory), [query, directory])
  const wanted = place.path

  useEffect(() => {
    if (!directory || !wanted) return
    const runtime = captureRuntime()
    let isWanted = true
    let isLate = false
    const take = (files: readonly FileSearchHit[]) => {
      clearTimeout(lateTimer)
      if (!isWanted || !runtime.isCurrent()) return
      setAnswer((before) => ({ directory, query: wanted, files, shown: isLate ? listFitting(before, directory, wanted) : undefined }))
    }
    const lateTimer = setTimeout(() => {
      isLate = true
      setLate(true)
    }, patience)
    const timer = setTimeout(() => {
      // The client has told the console; the rest of the palette works without files.
      findByName(wanted, directory).then(take, () => take([]))
    }, pause)
    return () => {
      isWanted = false
      clearTimeout(timer)
      clearTimeout(lateTimer)
      setLate(false)
    }
  }, [directory, wanted])

  if (!directory || !wanted) return { files: [], lateFiles: [], wanted: place, isSearching: false, isLate: false }
  const isSearching = answer?.directory !== directory || answer.query !== wanted
  const fitting = listFitting(answer, directory, wanted)
  const files = (!isSearching && answer.shown) || fitting
  const paths = new Set(files.map(({ path }) => path))
  return { files, lateFiles: fitting.filter(({ path }) => !paths.has(path)), wanted: place, isSearching, isLate }
}

function listFitting(answer: Answer | null, directory: string, query: string): FileSearchHit[] {
  return answer?.directory === directory ? rankFiles(answer.files, query) : []
}

/** Programs name files as "src/menu.ts:12:5", or from the top of the disk. */
export function readFileQuery(query: string, directory: string | null): FilePlace {
  const text = query.trim()
  const { path, line, column } = findFilePlaces(text, 0).find((place) => place.line && place.end === text.length) ?? { path: text }
  const isWhole = directory !== null && path !== directory && isPathWithin(path, directory)
  return { path: isWhole ? relativePath(path, directory) : path.replace(/^\.\//, ''), line, column }
}

async function findByName(query: string, directory: string): Promise<FileSearchHit[]> {
  const ask = (text: string) => findFiles(text, { directory, limit: mostAsked, type: 'file' })
  const files = await ask(query)
  // OpenCode takes a blank for a letter of the name.
  return files.length > 0 || !/\s/.test(query) ? files : ask(query.replaceAll(/\s+/g, ''))
}

function rankFiles(files: readonly FileSearchHit[], query: string): FileSearchHit[] {
  const pathOf = ({ relativePath, name }: FileSearchHit) => relativePath || name
  if (/\s/.test(query)) return fuzzyFilter(files, query, (file) => [pathOf(file)]).slice(0, mostShown)
  return fuzzyRankPaths(files, query, pathOf, mostShown)
}
