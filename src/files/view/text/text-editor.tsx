import { type Extension, Prec } from '@codemirror/state'
import { EditorView, highlightActiveLine, highlightActiveLineGutter, keymap, type ViewUpdate } from '@codemirror/view'
import { useEffect, useEffectEvent, useLayoutEffect, useMemo, useRef, useState } from 'react'
import { useStore } from 'zustand'
import { useShallow } from 'zustand/react/shallow'
import { isProse } from '../../../lib/is-prose'
import { normalizePath, pathBaseName } from '../../../lib/paths'
import { shortcutActionRegistry } from '../../../shell/shortcuts/action-registry'
import { getShortcutBinding, type ShortcutActionId } from '../../../shell/shortcuts/actions'
import { matchesShortcut } from '../../../shell/shortcuts/matching'
import { useUIStore } from '../../../shell/ui-store'
import type { OpenFile } from '../../../kit/files/open-file'
import { takeFileFocus } from '../../../kit/files/open-file-to-use'
import { CodeEditor } from '../../editor/code-editor'
import { longestColoredText, useFileLanguage } from '../../editor/file-language'
import { useVimKeys } from '../../editor/vim/use-vim-keys'
import { onWorkspacePathMoved, remapMovedPath } from '../../../kit/files/tabs/workspace-path-moves'
import { clashChoices, showClashes } from './clashes'
import { DocumentSymbolPicker } from './document-symbol-picker'
import { noteEditorPlace, restoreEditorPlace, restoreHistory } from './editor-places'
import { folding } from './folding'
import { gitGutter } from './git-gutter'
import { GoToLineBox } from './go-to-line-box'
import { quoteSelectedLines } from './quote-lines'
import { findNearestLine, offsetOfPlace, showPlace } from './show-place'
import { useGitGutter } from './use-git-gutter'
import { useLineComments } from './use-line-comments'

const isShortcut = (event: KeyboardEvent, name: ShortcutActionId) =>
  matchesShortcut(event, getShortcutBinding(name, useUIStore.getState().shortcutOverrides))

/** The ways back to the chat. The editor would have another use for their keys. */
function leaving(quote: (view: EditorView) => boolean): Extension {
  return Prec.highest(
    keymap.of([
      {
        any: (view, event) =>
          (isShortcut(event, 'add_selection_to_chat') && quote(view)) ||
          (isShortcut(event, 'focus_input') && shortcutActionRegistry.invoke('focus_input')),
      },
    ]),
  )
}

/** What helps to find a place, one at a time. */
export type FileAid = 'find' | 'line' | 'symbols'

type TextEditorProps = {
  path: string
  directory: string
  file: OpenFile
  readOnly: boolean
  visible: boolean
  aid: FileAid | null
  onAidChange: (aid: FileAid | null) => void
  /** Gets what takes the selected text into the next message; null while nothing is selected. */
  onQuotable: (quote: (() => void) | null) => void
  /** Gets what comments on the selected lines. */
  onCommentable: (comment: (() => void) | null) => void
}

export function TextEditor({ path, directory, file, readOnly, visible, aid, onAidChange, onQuotable, onCommentable }: TextEditorProps) {
  const text = useStore(file.store, (state) => state.text)
  const [view, setView] = useState<EditorView | null>(null)
  const [past] = useState(() => restoreHistory(path, text))
  const hasVimKeys = useUIStore((state) => state.fileEditorKeymap === 'vim')
  const language = useFileLanguage(path, text)
  const isSmall = text.length <= longestColoredText
  // On phones hardly a line of code fits.
  const isPhone = useUIStore((state) => state.isMobile)
  const wrapsLines = isSmall && (isPhone || isProse(path))
  const quoting = useMemo(() => {
    const quote = (quoted: EditorView) => quoteSelectedLines(quoted, path, directory)
    const tell = ({ startState, state, view: changed }: ViewUpdate) => {
      const { empty } = state.selection.main
      if (empty !== startState.selection.main.empty) onQuotable(empty ? null : () => void quote(changed))
    }
    return [leaving(quote), EditorView.updateListener.of(tell)]
  }, [path, directory, onQuotable])
  const extensions = useMemo(
    () => [
      past,
      quoting,
      language,
      highlightActiveLine(),
      highlightActiveLineGutter(),
      clashChoices(file),
      isSmall ? [gitGutter, folding] : [],
      wrapsLines ? EditorView.lineWrapping : [],
    ],
    [past, quoting, language, file, isSmall, wrapsLines],
  )
  useEffect(() => () => onQuotable(null), [onQuotable])
  const { above, commentOnSelection, ...comments } = useLineComments({ path, file, view, visible })
  const comment = useEffectEvent(commentOnSelection)
  useEffect(() => {
    onCommentable(() => comment())
    return () => onCommentable(null)
  }, [onCommentable])

  // Noted while the editor still has its size.
  useLayoutEffect(() => {
    return view && visible ? () => noteEditorPlace(path, view) : undefined
  }, [path, view, visible])
  // The file goes on under its new name in an editor of its own.
  useEffect(() => {
    if (!view || !visible) return
    return onWorkspacePathMoved(({ from, to }) => {
      const moved = remapMovedPath(path, from, to)
      if (moved) noteEditorPlace(moved, view)
    })
  }, [path, view, visible])
  const clashes = useStore(file.store, (state) => state.clashes)
  const shownClashes = useRef<unknown>(null)
  useEffect(() => {
    const isShown = shownClashes.current === clashes || (!shownClashes.current && clashes.length === 0)
    if (view && !isShown && showClashes(view, file)) shownClashes.current = clashes
    // With each text, until the editor has the one that they are found in.
  }, [view, clashes, text, file])
  const isEditable = !useVimKeys(hasVimKeys).isComing
  useRequestedPlace({ path, file, view, visible, isEditable })
  useGitGutter(isSmall && visible ? view : null, { path, directory, file })

  return (
    <>
      {above}
      <div className="relative min-h-0 grow">
        <CodeEditor
          value={text}
          ariaLabel={pathBaseName(path)}
          detached={!visible}
          enableSearch
          searchOpen={aid === 'find'}
          vimMode={hasVimKeys}
          onSearchOpenChange={(isOpen) => {
            if (isOpen || aid === 'find') onAidChange(isOpen ? 'find' : null)
          }}
          onSave={() => file.save()}
          onClose={({ isTextGivenUp }) => {
            if (isTextGivenUp) file.discard()
            useUIStore.getState().closeContextFile(directory, path)
          }}
          onViewReady={(ready) => {
            restoreEditorPlace(path, ready)
            setView(ready)
          }}
          onViewDestroy={() => setView(null)}
          onChange={file.type}
          {...{ extensions, readOnly }}
          {...comments}
        />
        {view && visible && aid === 'line' && <GoToLineBox view={view} onClose={() => onAidChange(null)} />}
        {view && visible && aid === 'symbols' && <DocumentSymbolPicker view={view} language={language} onClose={() => onAidChange(null)} />}
      </div>
    </>
  )
}

type RequestedPlace = Pick<TextEditorProps, 'path' | 'file' | 'visible'> & { view: EditorView | null; isEditable: boolean }

/**
 * Goes to the line that another part of the window has asked for, once the text is the one on the disk. Whoever asked for no line writes
 * on at once: on a slow connection their words would wait for that.
 */
function useRequestedPlace({ path, file, view, visible, isEditable }: RequestedPlace): void {
  const place = useUIStore(useShallow(({ pendingFileNavigation }) => pendingFileNavigation))
  const [checkedPlace, setCheckedPlace] = useState<typeof place>(null)
  const isWanted = visible && view !== null && place !== null && normalizePath(place.path) === path
  // Before anything else of the text can be seen.
  useLayoutEffect(() => {
    if (isWanted) showLine(view, place)
  }, [isWanted, place, view])
  useEffect(() => {
    if (!isWanted) return
    let isCurrent = true
    // An agent may have changed it just now.
    void file.check().then(() => isCurrent && setCheckedPlace(place))
    return () => {
      isCurrent = false
    }
  }, [isWanted, place, file])
  useEffect(() => {
    if (!isWanted || !isEditable || (place.line && checkedPlace !== place)) return
    showLine(view, place)
    takeFileFocus(view)
    useUIStore.getState().setPendingFileNavigation(null)
  }, [isWanted, isEditable, checkedPlace, place, view])
}

function showLine(view: EditorView, { line, column = 1, text = '' }: { line?: number; column?: number; text?: string }): void {
  if (!line) return
  const nearest = findNearestLine(view, line, text)
  const start = offsetOfPlace(view, nearest, 1)
  // Of a long line only the text around the place is known.
  const textStart = Math.max(0, view.state.doc.lineAt(start).text.indexOf(text))
  showPlace(view, offsetOfPlace(view, nearest, textStart + column))
}
