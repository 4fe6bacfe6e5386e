import { useCallback, useEffect, useRef, useState } from 'react'
import type { GitDiff } from '../../contract/git-changes'
import { translateNow } from '../../i18n/translate-now'
import { isPathWithin } from '../../lib/paths'
import { pause } from '../../lib/pause'
import { captureRuntime } from '../../runtime/runtime-guard'
import { onGitMutation } from '../../git/api/change-repository'
import { explainFailure } from '../../sessions/describe-failure'
import { onGitRefreshHint } from '../../sync/events/git-refresh'
import { onServerBack } from '../../sync/events/server-back'
import { keepIfSame } from '../../sync/same-content'
import { splitPatch, type WholeFiles } from '../diff/patch-file-diff'
import { canChangeLater, type DiffSource, readFileDiff } from './diff-source'
import { inOwnFrame, inTurn } from './in-turn'

/** Editors and terminals change files too, and tell nobody. */
const lookingAgain = 5_000
/** Where git doesn't answer, the other files must not wait for this one. */
const longestReading = 15_000
/** A repository that takes long to read is read less often. */
const restFactor = 10

type Request = {
  directory: string
  path: string
  from?: string
  source: DiffSource
  /** As the list of changed files counts them. */
  lines: { insertions: number; deletions: number } | undefined
}
export type FilePatch = Partial<GitDiff> & {
  failure?: string
  /** Of the same versions as the patch, where somebody reads unchanged lines between its hunks. */
  whole?: WholeFiles
}

/** The change of a file as git tells it, read again for as long as somebody sees it. Null before the first answer. */
export function useFilePatch(
  { directory, path, from, source, lines }: Request,
  isSeen: boolean,
  /** While it answers true, what others change doesn't show yet. What somebody asked for does. */
  isHeld: () => boolean,
  /** Answers null while nobody reads more than the patch. */
  readWhole: (patch: GitDiff) => Promise<WholeFiles> | null,
): {
  answer: FilePatch | null
  reload: () => Promise<void>
  /** Reads the file again after a change of its own. Ends when that shows. */
  change: (makeChange: () => Promise<void>) => Promise<void>
} {
  const [answer, setAnswer] = useState<FilePatch | null>(null)
  const held = useRef(isHeld)
  const wholeReader = useRef(readWhole)
  const shown = useRef(answer)
  const newest = useRef<object | null>(null)
  useEffect(() => {
    held.current = isHeld
    wholeReader.current = readWhole
    shown.current = answer
  })

  const latest = useRef<Promise<void>>(undefined)
  const isAsked = useRef(false)
  const readNow = useCallback(async () => {
    const own = (newest.current = {})
    const runtime = captureRuntime()
    const readFile = async (): Promise<FilePatch> => {
      const patch = await readFileDiff(directory, source, { path, from })
      if (patch.diff === shown.current?.diff) return { ...patch, whole: shown.current.whole }
      // The file may have changed again by now. Then those lines are folded.
      return { ...patch, whole: await wholeReader.current(patch)?.catch(() => undefined) }
    }
    const next = await inTurn(() => Promise.race([readFile(), giveUp()])).catch((error: unknown): FilePatch => ({
      failure: explainFailure(error),
    }))
    if (next.diff !== shown.current?.diff) await inOwnFrame()
    if (newest.current !== own || !runtime.isCurrent() || (held.current() && !isAsked.current)) return
    isAsked.current = false
    setAnswer((known) => keepIfSame(known ?? undefined, next.failure ? { ...known, ...next } : next))
  }, [directory, path, from, source])
  const read = useCallback(() => (latest.current = readNow()), [readNow])

  const ownChanges = useRef(0)
  const lookAgain = useRef(() => {})
  useEffect(() => {
    if (!isSeen) return
    if (!canChangeLater(source)) {
      if (shown.current?.diff === undefined) void read()
      return
    }
    let timer: ReturnType<typeof setTimeout> | undefined
    let isOver = false
    let isWaiting = false
    const look = async () => {
      if (isWaiting) return
      isWaiting = true
      // An agent that writes all the time would overtake every reading, and nothing new would ever show.
      await latest.current
      isWaiting = false
      if (isOver) return
      clearTimeout(timer)
      const begin = performance.now()
      if (!document.hidden) await read()
      clearTimeout(timer)
      if (!isOver) timer = setTimeout(() => void look(), Math.max(lookingAgain, (performance.now() - begin) * restFactor))
    }
    const lookIfInside = (changed: string) => {
      if (isPathWithin(changed, directory) || isPathWithin(directory, changed)) void look()
    }
    void look()
    lookAgain.current = () => void look()
    const stops = [
      onGitRefreshHint((hint) => lookIfInside(hint.directory)),
      onGitMutation((changed) => ownChanges.current === 0 && lookIfInside(changed)),
      // What was asked while it was away took long, and its rest would be longer still.
      onServerBack(() => void look()),
    ]
    return () => {
      isOver = true
      lookAgain.current = () => {}
      clearTimeout(timer)
      for (const stop of stops) stop()
    }
  }, [isSeen, read, directory, source])
  useEffect(() => {
    // Mostly the list only learns now what this has shown since the same change.
    if (!hasLines(shown.current?.diff ?? '', lines)) lookAgain.current()
  }, [lines])

  const reload = useCallback(async () => {
    isAsked.current = true
    void read()
    // Another reading may overtake this one, and its answer is waited for. Of an agent that writes all the time there is no last one.
    for (let known; isAsked.current && known !== latest.current;) {
      known = latest.current
      await known
    }
  }, [read])
  const change = useCallback(
    async (makeChange: () => Promise<void>) => {
      const runtime = captureRuntime()
      ownChanges.current += 1
      try {
        await makeChange()
      } finally {
        ownChanges.current -= 1
      }
      if (runtime.isCurrent()) await reload()
    },
    [reload],
  )
  return { answer, reload, change }
}

function hasLines(diff: string, lines: Request['lines']): boolean {
  const changed = splitPatch(diff).hunks.join('')
  const count = (sign: RegExp) => changed.match(sign)?.length ?? 0
  return count(/^\+/gm) === lines?.insertions && count(/^-/gm) === lines.deletions
}

async function giveUp(): Promise<never> {
  await pause(longestReading)
  throw new Error(translateNow('diffView.state.noAnswer'))
}
