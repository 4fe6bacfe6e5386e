import { useEffect, useEffectEvent } from 'react'
import { translateNow } from '../../i18n/translate-now'
import { pathBaseName } from '../../lib/paths'
import { pause } from '../../lib/pause'
import { captureRuntime } from '../../runtime/runtime-guard'
import { isStillSpace } from '../../sessions/spaces/session-spaces'
import { openInSight } from '../../shell/show-chat'
import { useUIStore } from '../../shell/ui-store'
import { onGitRefreshHint } from '../../sync/events/git-refresh'
import { isServerThere } from '../../sync/events/living-socket'
import { toast } from '../../ui/toast'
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
      void tellIfNotSaved(file, { directory, path })
    }
  }, [file, visible, directory, path])
}

/** The file says so itself, but nobody looks at it any more. Whoever goes back there also has it saved again. */
async function tellIfNotSaved(file: OpenFile, { directory, path }: Place): Promise<void> {
  const { getState, subscribe } = file.store
  if (!getState().isSaving) return
  const runtime = captureRuntime()
  await new Promise<void>((resolve) => {
    const stop = subscribe(({ isSaving }) => {
      if (isSaving) return
      stop()
      resolve()
    })
  })
  // Perhaps only the server was away. Then the writer need not know.
  const { signal } = new AbortController()
  while (getState().obstacle?.status === 'failed') {
    while (!(await isServerThere(signal))) await pause(shortestPause)
    await file.saveUnasked()
    if (await isServerThere(signal)) break
  }
  const { obstacle } = getState()
  // Meanwhile the text may have been saved or given up elsewhere.
  if (!obstacle || !runtime.isCurrent() || !getFileDraft(path)) return
  const show = () => runtime.isCurrent() && useUIStore.getState().openContextFile(directory, path)
  toast.error(translateNow('filesView.toast.notSaved', { name: pathBaseName(path) }), {
    description: obstacle.status === 'failed' ? obstacle.message : translateNow(`filesView.notice.${obstacle.status}`),
    action: { label: translateNow('filesView.toast.showFile'), onClick: () => openInSight(show) },
  })
}
