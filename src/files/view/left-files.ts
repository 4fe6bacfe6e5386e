import { useEffect } from 'react'
import { z } from 'zod'
import { translateNow } from '../../i18n/translate-now'
import { useFileDraftsStore } from '../../kit/files/drafts-store'
import { storedFileDrafts } from '../../kit/files/draft-records'
import { getFileDraft } from '../../kit/files/file-drafts'
import { createOpenFile, type OpenFile } from '../../kit/files/open-file'
import { pathBaseName } from '../../lib/paths'
import { readJson, removeText, writeText } from '../../runtime/browser-storage'
import { getRuntimeKey } from '../../runtime/endpoint'
import { captureRuntime } from '../../runtime/runtime-guard'
import { openInSight } from '../../shell/show-chat'
import { useUIStore } from '../../shell/ui-store'
import { onServerBack } from '../../sync/events/server-back'
import { toast } from '../../ui/toast'

// Files that somebody has turned away from while their text could not be saved.

export type FilePlace = { directory: string; path: string }

/** In milliseconds. */
const untilSecondTry = 2000

/** By path: ends what is done for the file. */
const leftFiles = new Map<string, () => void>()

/** For the next page of this tab: a phone puts the page away before the server is back. */
const storageKey = 'morvalen.leftFiles'
const places = z.array(z.object({ runtimeKey: z.string(), directory: z.string(), path: z.string() }))
const readAllLeft = () => places.safeParse(readJson(storageKey, 'sessionStorage')).data ?? []
const readLeft = () => readAllLeft().filter(({ runtimeKey }) => runtimeKey === getRuntimeKey())

/** `directory`: null once it is saved or given up. */
function noteLeft(path: string, directory: string | null): void {
  const runtimeKey = getRuntimeKey()
  const left = readAllLeft().filter((place) => place.path !== path || place.runtimeKey !== runtimeKey)
  if (directory !== null) left.push({ runtimeKey, directory, path })
  if (left.length > 0) writeText(storageKey, JSON.stringify(left), 'sessionStorage')
  else removeText(storageKey, 'sessionStorage')
}

/** Somebody sees it again. Answers whether its text was still to be saved. */
export function takeUpLeftFile(path: string): boolean {
  const isLeft = readLeft().some((place) => place.path === path)
  leftFiles.get(path)?.()
  noteLeft(path, null)
  return isLeft
}

/** Goes on with those that an earlier page has left. Draws nothing. */
export function LeftFiles(): null {
  useEffect(() => {
    void storedFileDrafts.then(() => {
      for (const place of readLeft().filter(({ path }) => !leftFiles.has(path))) {
        const file = createOpenFile(place.directory, place.path)
        followLeftFile(file, place)
        void file.saveUnasked()
      }
    })
  }, [])
  return null
}

/**
 * Saves the text once the server is back, and until then says that it isn't saved: the file says so itself, but nobody looks at it any
 * more. Whoever goes back there also has it saved again.
 */
export function followLeftFile(file: OpenFile, { directory, path }: FilePlace): void {
  leftFiles.get(path)?.()
  // Nor may a later page save what another window is typing there by then.
  if (!getFileDraft(path)) return noteLeft(path, null)
  noteLeft(path, directory)
  const runtime = captureRuntime()
  const notice = `not-saved:${path}`
  let secondTry: ReturnType<typeof setTimeout> | undefined
  let told: string | null | undefined = null
  const stopFollowing = file.store.subscribe(({ isSaving, obstacle }, before) => {
    if (isSaving || !before.isSaving || !obstacle || !runtime.isCurrent()) return
    // Perhaps only a proxy has started again, or another program had the file for a moment.
    secondTry ??= setTimeout(() => void file.saveUnasked(), untilSecondTry)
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
    noteLeft(path, null)
    toast.dismiss(notice)
  }
  leftFiles.set(path, end)
}
