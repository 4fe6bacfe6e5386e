import { useMemo, useState, type RefObject } from 'react'
import { beginAlike, linesOfHunk, type HunkAction } from '../../contract/git-hunks'
import { translateNow } from '../../i18n/translate-now'
import { captureRuntime } from '../../runtime/runtime-guard'
import { confirmQuestion } from '../../ui/dialogs/confirm-question'
import { toast } from '../../ui/toast'
import { splitPatch } from '../diff/patch-file-diff'
import { applyGitHunk } from './git-hunks-api'
import { rememberFocus } from './remember-focus'
import type { FileChange } from './review-files'

type Options = {
  directory: string
  file: FileChange
  patch: string
  /** Ends once the diff shows the change. */
  makeChange: (change: () => Promise<void>) => Promise<void>
  /** Holds the buttons. */
  frame: RefObject<HTMLElement | null>
}

type Press = { hunk: string; hasTwin: boolean; action: HunkAction }

/**
 * Stages, unstages and reverts single hunks. Nobody has to wait for the last one to press the next: the server does one after the
 * other. The buttons of each rest until the new diff is there.
 */
export function useHunkActions({ directory, file, patch, makeChange, frame }: Options) {
  const [underWay, setUnderWay] = useState<readonly Press[]>([])
  const { head, hunks } = useMemo(() => splitPatch(patch), [patch])
  // What was staged above it has moved it, perhaps.
  const busyAt = (index: number) =>
    underWay.find(({ hunk, hasTwin, action }) => {
      const shown = hunks[index] ?? ''
      return linesOfHunk(hunk) === linesOfHunk(shown) && (!hasTwin || beginAlike(hunk, shown, action))
    })?.action
  const act = async (index: number, action: HunkAction) => {
    const hunk = hunks[index]
    if (!hunk) return
    const hasTwin = hunks.some((other, place) => place !== index && linesOfHunk(other) === linesOfHunk(hunk))
    const runtime = captureRuntime()
    const goOn = rememberFocus(frame.current, '[data-hunk-actions]')
    if (action === 'revert' && !(await askBeforeRevert(file, head, hunk))) return
    if (!runtime.isCurrent()) return
    const press = { hunk, hasTwin, action }
    setUnderWay((others) => [...others, press])
    void goOn()
    await makeChange(async () => {
      try {
        await applyGitHunk(directory, { path: file.path, from: file.change?.from, hunk, hasTwin, action })
      } catch (error) {
        if (runtime.isCurrent()) toast.failure(translateNow('diffView.hunk.failed'), error)
      }
    })
    setUnderWay((others) => others.filter((other) => other !== press))
    void goOn()
  }
  return { busyAt, act }
}

/** A deleted file only comes back. All else is lost. */
async function askBeforeRevert({ path }: FileChange, head: string, hunk: string): Promise<boolean> {
  // The list of files may not know yet that it is there again.
  if (/^\+\+\+ \/dev\/null/m.test(head)) return true
  const isNew = /^--- \/dev\/null/m.test(head)
  const { count, places } = countChanges(hunk)
  // The buttons stand at the last of them.
  const loss = places > 1 ? 'diffView.hunk.discardManyDescription' : 'diffView.hunk.discardDescription'
  return confirmQuestion.ask({
    title: translateNow(isNew ? 'diffView.hunk.deleteDialogTitle' : 'diffView.hunk.discardDialogTitle'),
    message: translateNow(isNew ? 'diffView.hunk.deleteDescription' : loss, { path, count, places }),
    action: translateNow(isNew ? 'diffView.hunk.delete' : 'diffView.hunk.discard'),
    destructive: true,
  })
}

/** Git joins changes with a few unchanged lines between them. A line in the place of another one counts once. */
function countChanges(hunk: string): { count: number; places: number } {
  const runs = hunk.split(/^[ @].*\n?/m).filter((run) => /^[+-]/m.test(run))
  const countOf = (run: string, sign: string) => run.split('\n').filter((line) => line.startsWith(sign)).length
  return { count: runs.reduce((sum, run) => sum + Math.max(countOf(run, '+'), countOf(run, '-')), 0), places: runs.length }
}
