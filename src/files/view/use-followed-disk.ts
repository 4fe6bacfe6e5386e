import { useEffect, useEffectEvent } from 'react'
import { translateNow } from '../../i18n/translate-now'
import { pathBaseName } from '../../lib/paths'
import { captureRuntime } from '../../runtime/runtime-guard'
import { isStillSpace } from '../../sessions/spaces/session-spaces'
import { openInSight } from '../../shell/show-chat'
import { useUIStore } from '../../shell/ui-store'
import { onGitRefreshHint } from '../../sync/events/git-refresh'
import { onServerBack } from '../../sync/events/server-back'
import { toast } from '../../ui/toast'
import { useFileDraftsStore } from '../../kit/files/drafts-store'
import { getFileDraft } from '../../kit/files/file-drafts'
import type { EditorWork } from '../../kit/files/file-editors'
import type { OpenFile } from '../../kit/files/open-file'

/** In milliseconds. */
const shortestPause = 2000

type Place = { directory: string; path: string }

/** Keeps an open file as it is on the disk while somebody sees it, and saves it when they turn away, with what an editor still has of it. */
export function useFollowedDisk(file: OpenFile, work: EditorWork | null, visible: boolean, { directory, path }: Place): void {
  const saveUnasked = useEffectEvent(() => void (work ?? file).saveUnasked())
  useEffect(() => file.open(), [file])
  useEffect(() => {
    if (!visible) return
    leftFiles.get(path)?.()
    let timer: ReturnType<typeof setTimeout> | undefined
    let isStopped = false
    const check = async () => {
      const begun = performance.now()
      if (!document.hidden && !isStillSpace(path)) await file.check()
      // A log that grows is read as a whole each time: the longer that takes, the longer it rests.
      const rest = Math.max(shortestPause, 4 * (performance.now() - begun))
      clearTimeout(timer)
      if (!isStopped) timer = setTimeout(() => void check(), rest)
    }
    const followPage = () => (document.hidden ? saveUnasked() : void check())
    void check()
    document.addEventListener('visibilitychange', followPage)
    // An agent has just changed something.
    const stopHints = onGitRefreshHint(() => void check())
    return () => {
      isStopped = true
      clearTimeout(timer)
      stopHints()
      document.removeEventListener('visibilitychange', followPage)
      saveUnasked()
      followLeftFile(file, { directory, path })
    }
  }, [file, visible, directory, path])
}

/** By path: ends what is done for a file that was left with unsaved text. */
const leftFiles = new Map<string, () => void>()

/**
 * Saves the text once the server is back, and until then says that it isn't saved: the file says so itself, but nobody looks at it any
 * more. Whoever goes back there also has it saved again.
 */
function followLeftFile(file: OpenFile, { directory, path }: Place): void {
  if (!getFileDraft(path)) return
  const runtime = captureRuntime()
  const notice = `not-saved:${path}`
  let secondTry: ReturnType<typeof setTimeout> | undefined
  let told: string | null | undefined = null
  const stopFollowing = file.store.subscribe(({ isSaving, obstacle }, before) => {
    if (isSaving || !before.isSaving || !obstacle || !runtime.isCurrent()) return
    // Perhaps only a proxy has started again, or another program had the file for a moment.
    secondTry ??= setTimeout(() => void file.saveUnasked(), shortestPause)
    const reason = obstacle.status === 'failed' ? obstacle.message : translateNow(`filesView.notice.${obstacle.status}`)
    // Each return of the server may bring the same failure.
    if (reason === told) return
    told = reason
    const show = () => runtime.isCurrent() && useUIStore.getState().openContextFile(directory, path)
    toast.error(translateNow('filesView.toast.notSaved', { name: pathBaseName(path) }), {
      id: notice,
      description: reason,
      action: { label: translateNow('filesView.toast.showFile'), onClick: () => openInSight(show) },
    })
  })
  const stopWaiting = onServerBack(() => void file.saveUnasked())
  // Saved or given up, here or in another window.
  const stopFollowingDrafts = useFileDraftsStore.subscribe(() => runtime.isCurrent() && !getFileDraft(path) && end())
  const end = () => {
    clearTimeout(secondTry)
    stopFollowing()
    stopFollowingDrafts()
    stopWaiting()
    leftFiles.delete(path)
    toast.dismiss(notice)
  }
  leftFiles.set(path, end)
}
