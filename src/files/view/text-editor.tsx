/*
 * Shows the text of an open file in a code editor, together with the search, line and symbol aids.
 * The text comes from the file's store and what is typed goes back through `file.type`, so the
 * component keeps no copy of its own. Once the editor has reported its view, that view is held in
 * state, and the noting of places, the overlays and the requested place all wait for it. A place
 * requested through the UI store is visited only after `file.check()` has settled, and the request
 * is then cleared.
 */
import { Prec } from '@codemirror/state'
import { EditorView, keymap } from '@codemirror/view'
import { useEffect, useLayoutEffect, useMemo, useState } from 'react'
import { useStore } from 'zustand'
import { useShallow } from 'zustand/react/shallow'
import { fileExtension } from '../../lib/file-kinds'
import { normalizePath, pathBaseName } from '../../lib/paths'
import { shortcutActionRegistry } from '../../shell/shortcuts/action-registry'
import { getShortcutBinding } from '../../shell/shortcuts/actions'
import { matchesShortcut } from '../../shell/shortcuts/matching'
import { useUIStore } from '../../shell/ui-store'
import { CodeEditor } from '../editor/code-editor'
import { longestColoredText, useFileLanguage } from '../editor/file-language'
import { DocumentSymbolPicker } from './document-symbol-picker'
import { noteEditorPlace, restoreEditorPlace } from './editor-places'
import { folding } from './folding'
import { GoToLineBox } from './go-to-line-box'
import type { OpenFile } from './open-file'
import { offsetOfPlace, showPlace } from './show-place'

/** The way back to the chat. The editor would have another use for its keys. */
const leaving = Prec.highest(
  keymap.of([{
    // The binding is looked up at each key press, so a changed shortcut works without rebuilding
    // the extension. A false result passes the key on to the other keymaps.
    any: (_view, event) =>
      matchesShortcut(event, getShortcutBinding('focus_input', useUIStore.getState().shortcutOverrides)) &&
      shortcutActionRegistry.invoke('focus_input'),
  }]),
)

/** What helps to find a place, one at a time. */
export type FileAid = 'find' | 'line' | 'symbols'

type TextEditorProps = {
  path: string
  file: OpenFile
  readOnly: boolean
  visible: boolean
  aid: FileAid | null
  onAidChange: (aid: FileAid | null) => void
}

export function TextEditor({ path, file, readOnly, visible, aid, onAidChange }: TextEditorProps) {
  const text = useStore(file.store, (state) => state.text)
  const [view, setView] = useState<EditorView | null>(null)
  const hasVimKeys = useUIStore((state) => state.fileEditorKeymap === 'vim')
  const language = useFileLanguage(path, text.length)
  const isSmall = text.length <= longestColoredText
  // Prose has a line for each paragraph.
  const isProse = isSmall && ['md', 'markdown', 'txt'].includes(fileExtension(path))
  // Typing renders anew with each letter, but the array stays the same until the language changes
  // or one of the two flags flips.
  const extensions = useMemo(
    () => [leaving, language, isSmall ? folding : [], isProse ? EditorView.lineWrapping : []],
    [language, isSmall, isProse],
  )

  // Noted while the editor still has its size.
  useLayoutEffect(() => {
    // Only the cleanup does the work. It still holds the earlier values, so when 'a.ts' gives way
    // to 'b.ts' the place is noted under 'a.ts'.
    return view && visible ? () => noteEditorPlace(path, view) : undefined
  }, [path, view, visible])
  useRequestedPlace({ path, file, view, visible })

  return (
    <div className="relative min-h-0 grow">
      <CodeEditor
        value={text}
        ariaLabel={pathBaseName(path)}
        detached={!visible}
        enableSearch
        searchOpen={aid === 'find'}
        vimMode={hasVimKeys}
        onSearchOpenChange={(isOpen) => {
          // A closing reported after the user went from 'find' to 'line' must not close the line
          // box, so it counts only while 'find' is the aid.
          if (isOpen || aid === 'find') onAidChange(isOpen ? 'find' : null)
        }}
        onSave={() => void file.save()}
        onViewReady={(ready) => {
          // Restored before the view is published: a requested line needs the view, so it comes
          // later and wins over the remembered place.
          restoreEditorPlace(path, ready)
          setView(ready)
        }}
        onViewDestroy={() => setView(null)}
        onChange={file.type}
        {...{ extensions, readOnly }}
      />
      {view && visible && aid === 'line' && <GoToLineBox view={view} onClose={() => onAidChange(null)} />}
      {view && visible && aid === 'symbols' && <DocumentSymbolPicker view={view} onClose={() => onAidChange(null)} />}
    </div>
  )
}

type RequestedPlace = Pick<TextEditorProps, 'path' | 'file' | 'visible'> & { view: EditorView | null }

/** Goes to the line that another part of the window has asked for, once the text is the one on the disk. */
function useRequestedPlace({ path, file, view, visible }: RequestedPlace): void {
  const place = useUIStore(useShallow(({ pendingFileNavigation }) => pendingFileNavigation))
  // The very request whose check has finished. It is compared by identity, so the check for an
  // earlier request does not count for a newer one.
  const [checkedPlace, setCheckedPlace] = useState<typeof place>(null)
  const isWanted = visible && view !== null && place !== null && normalizePath(place.path) === path
  useEffect(() => {
    if (!isWanted) return
    // If the request changes or the editor is hidden during the check, the late answer is dropped.
    let isCurrent = true
    // An agent may have changed it just now.
    void file.check().then(() => isCurrent && setCheckedPlace(place))
    return () => {
      isCurrent = false
    }
  }, [isWanted, place, file])
  useEffect(() => {
    if (!isWanted || checkedPlace !== place) return
    showPlace(view, offsetOfPlace(view, place.line ?? 1, place.column ?? 1))
    view.focus()
    // Without this the request would stay pending and pull the cursor back when the editor is next
    // shown.
    useUIStore.getState().setPendingFileNavigation(null)
  }, [isWanted, checkedPlace, place, view])
}
