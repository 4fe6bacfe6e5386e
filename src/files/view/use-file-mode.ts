/*
 * Decides whether a file shows as text to edit or as a preview. The mode stays null until the
 * file's status is text; then a pending navigation to a line or heading comes first, next the mode
 * remembered for the path, and last the setting together with the form of the file. Remembered
 * modes lie in a map outside the hook, so they outlive the component and can be carried to a new
 * path when the file moves.
 */
import { useEffect, useState } from 'react'
import { useStore } from 'zustand'
import { useConfigStore } from '../../config/config-store'
import { normalizePath } from '../../lib/paths'
import { useUIStore } from '../../shell/ui-store'
import { getFileDraft } from '../../kit/files/file-drafts'
import { beginsAsPreview, previewFormOf } from '../../kit/files/file-forms'
import type { OpenFile } from '../../kit/files/open-file'
import { onWorkspacePathMoved, remapMovedPath } from '../../kit/files/tabs/workspace-path-moves'
import type { FileMode } from './file-toolbar'

/** How the user last wanted to see a file. */
const chosenModes = new Map<string, FileMode>()

/** Null until there is something to look at. */
export function useFileMode(path: string, file: OpenFile): [mode: FileMode | null, choose: (mode: FileMode) => void] {
  const isLoaded = useStore(file.store, ({ status }) => status === 'text')
  const prefersPreview = useConfigStore((state) => state.settingsDefaultFileViewerPreview)
  const isPlaceWanted = useUIStore(({ pendingFileNavigation: place }) => Boolean(place?.line) && normalizePath(place?.path) === path)
  const isHeadingWanted = useUIStore(({ pendingFileNavigation: place }) => Boolean(place?.heading) && normalizePath(place?.path) === path)
  const [mode, setMode] = useState<FileMode | null>(null)
  // The mode is set while rendering, so React renders again before anything is shown in the wrong
  // mode. Each branch first checks that the mode differs; without that the render would repeat
  // without end. A wanted line wins over a wanted heading.
  if (isLoaded && isPlaceWanted && mode !== 'edit') setMode('edit')
  else if (isLoaded && isHeadingWanted && mode !== 'preview' && previewFormOf(path) === 'markdown') setMode('preview')
  else if (isLoaded && mode === null) {
    const form = previewFormOf(path)
    // A diagram is drawn in its preview, also a new one.
    const isWritten = form !== 'diagram' && (file.store.getState().text.trim() === '' || getFileDraft(path) !== undefined)
    // Blank text or a draft counts as being written, so such a file begins in edit even where
    // previews are preferred, unless it is a diagram.
    const isPreviewed = prefersPreview && !isWritten && beginsAsPreview(form)
    setMode(chosenModes.get(path) ?? (isPreviewed ? 'preview' : 'edit'))
  }
  useEffect(() => {
    return onWorkspacePathMoved(({ from, to }) => {
      const moved = remapMovedPath(path, from, to)
      if (moved && mode) chosenModes.set(moved, mode)
    })
  }, [path, mode])
  useEffect(() => {
    // Whoever was led to a line and writes there has chosen that, too.
    return file.store.subscribe(() => mode === 'edit' && getFileDraft(path) && chosenModes.set(path, mode))
  }, [file, path, mode])
  // Both are needed: the state changes what shows now, the map what shows when the path is opened
  // again.
  const choose = (chosen: FileMode) => {
    chosenModes.set(path, chosen)
    setMode(chosen)
  }
  return [mode, choose]
}
