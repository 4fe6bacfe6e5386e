import { useState, type RefObject } from 'react'
import { linesOfHunk, type HunkAction } from '../../contract/git-hunks'
import { translateNow } from '../../i18n/translate-now'
import { pause } from '../../lib/pause'
import { captureRuntime } from '../../runtime/runtime-guard'
import { confirmQuestion } from '../../ui/dialogs/confirm-question'
import { toast } from '../../ui/toast'
import { splitPatch } from '../diff/patch-file-diff'
import { applyGitHunk } from './git-hunks-api'
import type { BusyHunk } from './hunk-action-bar'
import type { ReviewFile } from './review-files'

type Options = {
  directory: string
  file: ReviewFile
  patch: string
  reload: () => Promise<void>
  /** Holds the buttons. */
  frame: RefObject<HTMLElement | null>
}

/** Stages, unstages and reverts single hunks, one at a time. The buttons rest until the new diff is there. */
export function useHunkActions({ directory, file, patch, reload, frame }: Options) {
  const [busy, setBusy] = useState<BusyHunk | null>(null)
  const act = async (index: number, action: HunkAction) => {
    const { head, hunks } = splitPatch(patch)
    const hunk = hunks[index]
    if (!hunk) return
    const hasTwin = hunks.some((other, place) => place !== index && linesOfHunk(other) === linesOfHunk(hunk))
    const runtime = captureRuntime()
    if (action === 'revert' && !(await askBeforeRevert(file, head))) return
    if (!runtime.isCurrent()) return
    const goOn = rememberFocus(frame.current)
    setBusy({ index, action })
    try {
      await applyGitHunk(directory, { path: file.path, from: file.change?.from, hunk, hasTwin, action })
    } catch (error) {
      if (runtime.isCurrent()) toast.error(translateNow('diffView.hunk.failed'), { description: error instanceof Error ? error.message : undefined })
    }
    if (runtime.isCurrent()) await reload()
    setBusy(null)
    void goOn()
  }
  return { busy, act }
}

/** A deleted file only comes back. All else is lost. */
async function askBeforeRevert({ path }: ReviewFile, head: string): Promise<boolean> {
  // The list of files may not know yet that it is there again.
  if (/^\+\+\+ \/dev\/null/m.test(head)) return true
  const isNew = /^--- \/dev\/null/m.test(head)
  return confirmQuestion.ask({
    title: translateNow(isNew ? 'diffView.hunk.deleteDialogTitle' : 'diffView.hunk.discardDialogTitle'),
    message: translateNow(isNew ? 'diffView.hunk.deleteDescription' : 'diffView.hunk.discardDescription', { path }),
    action: translateNow(isNew ? 'diffView.hunk.delete' : 'diffView.hunk.discard'),
    destructive: true,
  })
}

/** The button that was pressed goes with its hunk, perhaps with its file. Answers how to go on at the next one with the keyboard. */
function rememberFocus(frame: HTMLElement | null): () => Promise<void> {
  const list = frame?.closest('[data-review-list]')
  const listBars = () => [...(list?.querySelectorAll('[data-hunk-actions]') ?? [])]
  const place = listBars().findIndex((bar) => bar.contains(document.activeElement))
  return async () => {
    let own: Element | null = null
    // What is next may still have to be read, or go as well.
    for (let attempt = 0; place >= 0 && attempt < 20; attempt++) {
      if (document.activeElement === document.body) {
        const bars = listBars()
        bars[Math.min(place, bars.length - 1)]?.querySelector<HTMLElement>('button:last-child')?.focus({ preventScroll: true })
        own = document.activeElement
      } else if (document.activeElement !== own) return
      await pause(50)
    }
  }
}
