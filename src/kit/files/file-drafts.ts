import type { FileVersion } from '../../contract/files'
import { isPathWithin, normalizePath, pathComparisonKey } from '../../lib/paths'
import { getRuntimeKey } from '../../runtime/endpoint'
import { keepDraft } from './draft-records'
import { type FileDraft, useFileDraftsStore } from './drafts-store'
import { onWorkspacePathMoved, remapMovedPath } from './tabs/workspace-path-moves'

type FileDraftChange = Pick<FileDraft, 'text' | 'base' | 'form' | 'version' | 'sent'>

function keyOf(path: string, runtimeKey = getRuntimeKey()): string {
  return JSON.stringify([runtimeKey, pathComparisonKey(path)])
}

export function getFileDraft(path: string): FileDraft | undefined {
  return useFileDraftsStore.getState().drafts.get(keyOf(path))
}

export function setFileDraft(path: string, { text, base, form, version, sent }: FileDraftChange): void {
  const runtimeKey = getRuntimeKey()
  const held = getFileDraft(path)
  // By this time other windows know whether they have the same text.
  const changedAt = held?.text === text ? held.changedAt : Date.now()
  replace(keyOf(path), { runtimeKey, path: normalizePath(path), text, base, form, version, sent, changedAt })
}

/** `savedAt`: by the clock of the server. */
type Saves = { runtimeKey: string; path: string; count: number; savedAt: number }
const saves = new Map<string, Saves>()

/** How often unsaved text of the file has got to the disk. */
export function countSaves(path: string): number {
  return saves.get(keyOf(path))?.count ?? 0
}

/** Of the files below a folder into which somebody has written here. */
export function listSavesSince(folder: string, time: number): Pick<Saves, 'path' | 'savedAt'>[] {
  const runtimeKey = getRuntimeKey()
  return [...saves.values()].filter((file) => file.runtimeKey === runtimeKey && file.savedAt >= time && isPathWithin(file.path, folder))
}

/** After a save only what was typed meanwhile is still unsaved. The window may show another server by then. */
export function settleSavedDraft({ runtimeKey, path, text }: FileDraft, version: FileVersion | undefined): void {
  const key = keyOf(path, runtimeKey)
  saves.set(key, { runtimeKey, path, count: (saves.get(key)?.count ?? 0) + 1, savedAt: version?.mtimeMs ?? Date.now() })
  const typed = useFileDraftsStore.getState().drafts.get(key)
  if (typed) replace(key, typed.text === text ? null : { ...typed, base: text, version, sent: undefined })
}

/** Nobody knows yet whether a save has arrived. */
export function noteSentText({ runtimeKey, path, text }: FileDraft): void {
  const key = keyOf(path, runtimeKey)
  const typed = useFileDraftsStore.getState().drafts.get(key)
  if (typed) replace(key, { ...typed, sent: text })
}

export function dropFileDraft(path: string): void {
  replace(keyOf(path), null)
}

/** Of a file or of all below a folder. */
export function dropFileDraftsWithin(path: string): void {
  for (const [key] of draftsWithin(path, getRuntimeKey())) replace(key, null)
}

/** The files below a folder that have unsaved text. */
export function listUnsavedFiles(folder: string): string[] {
  return draftsWithin(folder, getRuntimeKey()).map(([, { path }]) => path)
}

function draftsWithin(path: string, runtimeKey: string): [key: string, draft: FileDraft][] {
  const { drafts } = useFileDraftsStore.getState()
  return [...drafts].filter(([, draft]) => draft.runtimeKey === runtimeKey && isPathWithin(draft.path, path))
}

function replace(key: string, draft: FileDraft | null): void {
  const { drafts } = useFileDraftsStore.getState()
  const held = drafts.get(key)
  if (!draft && !held) return
  const changed = new Map(drafts)
  if (draft) changed.set(key, draft)
  else changed.delete(key)
  useFileDraftsStore.setState({ drafts: changed })
  keepDraft(key, draft, held)
}

onWorkspacePathMoved(({ runtimeKey, from, to }) => {
  for (const [key, draft] of draftsWithin(from, runtimeKey)) {
    const path = remapMovedPath(draft.path, from, to)!
    replace(key, null)
    replace(keyOf(path, runtimeKey), { ...draft, path })
  }
  for (const [key, file] of [...saves]) {
    const path = file.runtimeKey === runtimeKey && remapMovedPath(file.path, from, to)
    if (!path) continue
    saves.delete(key)
    saves.set(keyOf(path, runtimeKey), { ...file, path })
  }
})
