import { useEffect, useMemo, useRef, useState } from 'react'
import { fewAtATime } from '../../lib/in-turn'
import { captureRuntime } from '../../runtime/runtime-guard'
import { type DiffSource, readFileDiff, readWholeDiff } from '../files/diff-source'
import type { ReviewFile } from '../files/review-files'
import { findLines, splitPatches, type FoundLine } from './find-lines'

type Options = { files: readonly ReviewFile[]; directory: string; source: DiffSource; query: string }

/** What has arrived meanwhile is looked through together. */
const collectingTime = 150

/** More than these are asked for together. */
const fewFiles = 4
/** Of so many, all are read again with each new list: it tells how many lines have changed, not which. */
const mostReadAgain = 50
/** The diffs on screen have a queue of their own, and don't wait for these. */
const inTurn = fewAtATime(4)

/** The lines of all files that hold the words, also of those that nobody has opened yet. */
export function useFoundLines({ files, directory, source, query }: Options): { lines: FoundLine[]; isReading: boolean } {
  const patches = useRef(new Map<string, { signature: string; patch: string }>())
  const [known, setKnown] = useState<{ patches: ReadonlyMap<string, { patch: string }>; isComplete: boolean }>({
    patches: new Map(),
    isComplete: false,
  })
  useEffect(() => {
    let isOver = false
    let timer: ReturnType<typeof setTimeout> | undefined
    const runtime = captureRuntime()
    const tell = (isComplete: boolean) => {
      clearTimeout(timer)
      timer = undefined
      if (!isOver) setKnown({ patches: new Map(patches.current), isComplete })
    }
    const describe = ({ patch, lines, change }: ReviewFile) => patch ?? JSON.stringify([source, lines, change])
    const isUnread = (file: ReviewFile) => files.length <= mostReadAgain || patches.current.get(file.path)?.signature !== describe(file)
    const unread = files.filter(isUnread)
    const isMany = unread.filter(({ patch }) => patch === undefined).length > fewFiles
    const whole = isMany
      ? readWholeDiff(directory, source)
          .then(splitPatches)
          .catch(() => null)
      : null
    const read = async (file: ReviewFile) => {
      const { path, patch, change } = file
      const ask = async () => (isOver ? null : (await readFileDiff(directory, source, { path, from: change?.from })).diff)
      // What can't be read now is read with the next list.
      const text = patch ?? (await whole)?.({ path, from: change?.from }) ?? (await inTurn(ask).catch(() => null))
      if (text === null || isOver || !runtime.isCurrent()) return
      const isNews = patches.current.get(path)?.patch !== text
      patches.current.set(path, { signature: describe(file), patch: text })
      if (isNews) timer ??= setTimeout(() => tell(false), collectingTime)
    }
    void Promise.all(unread.map(read)).then(() => tell(true))
    return () => {
      isOver = true
      clearTimeout(timer)
    }
  }, [files, directory, source])
  const lines = useMemo(
    () => (query ? files.flatMap(({ path }) => findLines(path, known.patches.get(path)?.patch ?? '', query)) : []),
    [files, known, query],
  )
  return { lines, isReading: !known.isComplete }
}
