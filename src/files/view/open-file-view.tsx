import { type FocusEvent, type KeyboardEvent, useCallback, useEffect, useEffectEvent, useLayoutEffect, useRef, useState } from 'react'
import { useStore } from 'zustand'
import { useShallow } from 'zustand/react/shallow'
import { useI18n } from '../../i18n/i18n-provider'
import { isExcalidrawFile } from '../../lib/file-kinds'
import { pathBaseName, relativePath } from '../../lib/paths'
import { pause } from '../../lib/pause'
import { isVSCodeWebView } from '../../runtime/platform'
import { FileContentCommentOverlay } from '../../review/comments/file-content-comment-overlay'
import { getShortcutBinding } from '../../shell/shortcuts/actions'
import { matchesShortcut } from '../../shell/shortcuts/matching'
import { useShortcutActions } from '../../shell/shortcuts/use-shortcut-actions'
import { useUIStore } from '../../shell/ui-store'
import { Button } from '../../ui/button'
import { LateView } from '../../ui/late-view'
import { PanelNotice } from '../../ui/panel-notice'
import { Placeholder } from '../../ui/placeholder'
import { isTextEntryTarget } from '../../ui/text-entry'
import { type EditorWork, useEditorsFor } from '../../kit/files/file-editors'
import { previewFormOf } from '../../kit/files/file-forms'
import { createOpenFile, type OpenFile } from '../../kit/files/open-file'
import { askForFileFocus } from '../../kit/files/open-file-to-use'
import { onWorkspacePathMoved, remapMovedPath } from '../../kit/files/tabs/workspace-path-moves'
import { longestColoredText } from '../editor/file-language'
import { BytesPreview } from '../previews/bytes-preview'
import { PreviewFindBar } from '../previews/finding/preview-find-bar'
import { findLastReadLine, findReadLine, noteReadLine } from '../previews/markdown/read-line'
import { findReadRow } from '../previews/tables/read-row'
import { TextPreview } from '../previews/text-preview'
import { registerCloseTabHandler } from './close-tab-target'
import { FileFailure } from './file-failure'
import { SaveObstacleNotice } from './file-notice'
import { type FileMode, FileToolbar } from './file-toolbar'
import { findEditedLine } from './text/show-place'
import { type FileAid, TextEditor } from './text/text-editor'
import { useFileMode } from './use-file-mode'
import { useFocusForNext } from './use-focus-for-next'
import { useFollowedDisk } from './use-followed-disk'
import { useIsUnsaved } from './use-is-unsaved'
import { useRequestedFocus } from './use-requested-focus'
import './view.css'

/** An editor that is left has so long to hand over its text. */
const longestFarewell = 1_000
/** In milliseconds. By then whoever is typing has the focus back. */
const longestTheft = 100

/** One file, from its first look to its last. Behind another one it keeps its editor and rests. */
export function OpenFileView({ directory, path, visible }: { directory: string; path: string; visible: boolean }) {
  const { t } = useI18n()
  const [file] = useState(() => createOpenFile(directory, path))
  // All but the text, which changes with every key.
  const { status, isUtf8, isReadOnly, version, obstacle, isSaving, failure, isLong } = useStore(
    file.store,
    useShallow(({ text, ...state }) => ({ ...state, isLong: text.length > longestColoredText })),
  )
  const isUnsaved = useIsUnsaved(path)
  const form = previewFormOf(path)
  const [mode, setMode] = useFileMode(path, file)
  const [readLine, setReadLine] = useState(() => findLastReadLine(path))
  const [hasEdited, setHasEdited] = useState(false)
  /** How far the document was scrolled before the first key or press in it. */
  const firstScrolled = useRef<number>(undefined)
  const [aid, setAid] = useState<FileAid | null>(null)
  const [findRequests, setFindRequests] = useState(0)
  const [quotable, setQuotable] = useState<{ quote: () => void } | null>(null)
  const noteQuotable = useCallback((quote: (() => void) | null) => setQuotable(quote && { quote }), [])
  const [commentable, setCommentable] = useState<{ comment: () => void } | null>(null)
  const noteCommentable = useCallback((comment: (() => void) | null) => setCommentable(comment && { comment }), [])
  const [preview, setPreview] = useState<HTMLElement | null>(null)
  const isText = status === 'text'
  const editors = useEditorsFor(path).filter(({ takesBytes }) => isText || (takesBytes && status === 'bytes'))
  const [editorId, setEditorId] = useState<string | null>(null)
  const otherEditor = editors.find(({ id }) => id === editorId)
  const [work, setWork] = useState<EditorWork | null>(null)
  const save = () => void (work ?? file).save()
  const changeEditor = async (id: string | null) => {
    setAid(null)
    await Promise.race([work?.settle(), pause(longestFarewell)])
    setEditorId(id)
  }
  const isEditing = isText && mode === 'edit' && !otherEditor
  // A page shows itself in a frame, and the others are no text to be read.
  const isReadable = isText && mode === 'preview' && form === 'markdown' && !otherEditor
  const sectionRef = useRef<HTMLElement>(null)
  useRequestedFocus(path, visible && status !== 'loading' && !isEditing, sectionRef)
  useFocusForNext(directory, path, sectionRef)
  useFollowedDisk(file, work, visible, { directory, path })
  useEffect(() => {
    // Nothing on screen could stop it.
    if (!visible) for (const player of sectionRef.current?.querySelectorAll<HTMLMediaElement>('audio, video') ?? []) player.pause()
  }, [visible])
  useEffect(() => {
    return visible ? registerCloseTabHandler(() => useUIStore.getState().closeContextFile(directory, path)) : undefined
  }, [visible, directory, path])

  const changeMode = (next: FileMode) => {
    setAid(null)
    setMode(next)
    // Some previews show what the disk has.
    void file.saveUnasked()
  }
  const changeAid = (next: FileAid | null) => {
    const isForPreview = next === 'find' && isReadable
    if (next && !isForPreview && !isEditing) changeMode('edit')
    if (next === 'find') setFindRequests((count) => count + 1)
    setAid(next)
  }
  const openAid = (next: FileAid) => (isText ? changeAid(next) : false)
  useShortcutActions(
    visible
      ? {
          save_file: save,
          open_go_to_line: () => openAid('line'),
          open_document_symbols: () => openAid('symbols'),
          comment_on_lines: () => (commentable ? commentable.comment() : false),
        }
      : {},
  )
  /** Elsewhere in the window these keys search the chat. */
  const findInFile = (event: globalThis.KeyboardEvent) => {
    const binding = getShortcutBinding('find_in_file', useUIStore.getState().shortcutOverrides)
    if (event.defaultPrevented || !isText || !matchesShortcut(event, binding)) return
    event.preventDefault()
    changeAid('find')
  }
  const findDocument = () => (isReadable || form === 'table' ? preview?.querySelector('[role="region"]') : null)
  const noteScrolled = () => {
    firstScrolled.current ??= findDocument()?.scrollTop
  }
  const hasStayed = ({ scrollTop, clientHeight }: Element) => Math.abs(scrollTop - (firstScrolled.current ?? scrollTop)) < clientHeight / 2
  /** The browser would mark the chat as well. */
  const markDocument = (event: globalThis.KeyboardEvent) => {
    const text = findDocument()
    if (event.defaultPrevented || !text || isTextEntryTarget(event.target) || !matchesShortcut(event, 'mod+a')) return
    event.preventDefault()
    getSelection()?.selectAllChildren(text)
  }
  const takeFileKey = (event: globalThis.KeyboardEvent) => {
    findInFile(event)
    markDocument(event)
  }
  useTreeKey(visible, takeFileKey)
  const takeKey = (event: KeyboardEvent) => {
    takeFileKey(event.nativeEvent)
    // A key that the editor has used is no shortcut as well.
    if (event.nativeEvent.defaultPrevented) event.stopPropagation()
  }
  const saveWhenLeft = async ({ currentTarget, relatedTarget }: FocusEvent) => {
    if (currentTarget.contains(relatedTarget)) return
    // A page beside it may take the focus as it loads, and doesn't keep it. If that saved the file, the page would load again, and so on.
    if (!relatedTarget) {
      await pause(longestTheft)
      if (document.hasFocus() && currentTarget.contains(document.activeElement)) return
    }
    void (work ?? file).saveUnasked()
  }
  useEffect(() => {
    if (!work || !visible) return undefined
    // A frame that loses the keyboard tells nobody.
    const notice = ({ target }: globalThis.FocusEvent) => {
      if (target instanceof Node && !sectionRef.current?.contains(target)) void work.saveUnasked()
    }
    document.addEventListener('focusin', notice)
    return () => document.removeEventListener('focusin', notice)
  }, [work, visible])

  const editorAids: FileAid[] = isLong ? ['find', 'line'] : ['find', 'symbols', 'line']
  const aids = isEditing ? editorAids : isReadable ? (['find'] as const) : []
  return (
    <section
      ref={sectionRef}
      aria-label={pathBaseName(path)}
      hidden={!visible}
      data-open-file=""
      tabIndex={-1}
      className="relative flex min-h-0 min-w-0 grow flex-col outline-none"
      onKeyDown={takeKey}
      onBlur={(event) => void saveWhenLeft(event)}
    >
      <FileToolbar
        path={relativePath(path, directory)}
        title={path}
        mode={isText && form && !otherEditor ? mode : null}
        editors={editors}
        editorId={otherEditor?.id ?? null}
        onEditorChange={(id) => void changeEditor(id)}
        onModeChange={(next) => {
          const read = findDocument()
          // Whoever has only looked at what they wrote goes on at their cursor.
          const isAtCursor = hasEdited && read && hasStayed(read)
          const findLine = isReadable ? findReadLine : findReadRow
          const line = read && !isAtCursor ? findLine(read, file.store.getState().text) : undefined
          firstScrolled.current = undefined
          setHasEdited(isEditing)
          setReadLine(isEditing ? findEditedLine(sectionRef.current!) : undefined)
          changeMode(next)
          // The next keys are meant for what it shows now: left on this button, a space that is to scroll would press it again.
          askForFileFocus(path, { line })
        }}
        onAidChange={changeAid}
        onSave={obstacle ? null : save}
        onQuote={quotable?.quote ?? null}
        onComment={commentable?.comment ?? null}
        {...{ aids, aid, isUnsaved, isSaving }}
      />
      {isText && !isUtf8 && (
        <PanelNotice role="status" tone="warning">
          {t('filesView.notice.notUtf8')}
        </PanelNotice>
      )}
      {isText && isReadOnly && (
        <PanelNotice role="status" tone="warning">
          {t('filesView.notice.outsideProjects')}
        </PanelNotice>
      )}
      {status === 'loading' && <Placeholder isBusy>{t('filesView.state.loading')}</Placeholder>}
      {status === 'failed' && <FileFailure onTryAgain={() => void file.load()} {...{ failure, directory, path }} />}
      {status === 'bytes' && !otherEditor && <BytesPreview {...{ path, directory, version }} />}
      {isEditing && (
        <TextEditor
          readOnly={!isUtf8 || isReadOnly}
          onAidChange={changeAid}
          onQuotable={noteQuotable}
          onCommentable={noteCommentable}
          {...{ path, directory, file, visible, aid }}
        />
      )}
      {otherEditor && (
        <LateView
          key={otherEditor.id}
          load={otherEditor.load}
          props={{ directory, path, file, visible, readOnly: !isUtf8 || isReadOnly, onGiveUp: () => setEditorId(null), onWork: setWork }}
        />
      )}
      {isText && mode === 'preview' && form && !otherEditor && (
        <div className="relative flex min-h-0 grow flex-col" onWheel={noteScrolled} onPointerDown={noteScrolled} onKeyDown={noteScrolled}>
          {isReadable && preview && visible && <ReadingAids container={preview} path={path} file={file} />}
          {/* What is found comes to rest below the bar. */}
          <div ref={setPreview} className={`flex min-h-0 grow flex-col ${aid === 'find' ? '**:scroll-mt-16' : ''}`}>
            {/* The scripts of a page would run on. */}
            {(visible || form !== 'page') && (
              <TextPreview readOnly={!isUtf8 || isReadOnly} line={readLine} {...{ form, path, directory, file, version }} />
            )}
          </div>
          {isReadable && preview && aid === 'find' && (
            <PreviewFindBar container={preview} focusRequest={findRequests} onClose={() => setAid(null)} />
          )}
        </div>
      )}
      {/* The text above stays where it is: what was aimed at a line must not land on another one. */}
      {isText && obstacle && isUnsaved && <SaveObstacleNotice {...{ file, path, obstacle }} />}
      {/* At the end: editors of extensions may come a moment later, and nothing moves when this goes. A code editor's window has none. */}
      {isText && isExcalidrawFile(path) && editors.length === 0 && !isVSCodeWebView() && <DrawingHint />}
    </section>
  )
}

function DrawingHint() {
  const { t } = useI18n()
  const action = (
    <Button size="xs" variant="outline" onClick={() => useUIStore.getState().requestSettingsJump('extensions')}>
      {t('filesView.excalidraw.extensions')}
    </Button>
  )
  return (
    <PanelNotice side="bottom" actions={action}>
      {t('filesView.excalidraw.hint')}
    </PanelNotice>
  )
}

/** What a document has while it is read: comments, and its place is noted for later. */
function ReadingAids({ container, path, file }: { container: HTMLElement; path: string; file: OpenFile }) {
  const text = useStore(file.store, (state) => state.text)
  useLayoutEffect(() => {
    const note = (place: string) => noteReadLine(place, container.querySelector('[role="region"]'), file.store.getState().text)
    // The file goes on under its new name in a view of its own.
    const stop = onWorkspacePathMoved(({ from, to }) => {
      const moved = remapMovedPath(path, from, to)
      if (moved) note(moved)
    })
    return () => {
      stop()
      // The document still has its size.
      note(path)
    }
  }, [container, path, file])
  return <FileContentCommentOverlay container={container} filePath={path} fileContent={text} />
}

/** It has the focus once the file has taken the tree's place. */
const panelAround = '[data-context-zone] :has([data-open-file])'

/** Whoever has chosen the file in the tree looks at the file: some keys are meant for it. */
function useTreeKey(isListening: boolean, take: (event: globalThis.KeyboardEvent) => void): void {
  const takeLatest = useEffectEvent(take)
  useEffect(() => {
    if (!isListening) return
    const listener = (event: globalThis.KeyboardEvent) => {
      if (!(event.target instanceof Element) || !(event.target.closest('[data-file-tree]') || event.target.matches(panelAround))) return
      takeLatest(event)
      if (event.defaultPrevented) event.stopPropagation()
    }
    document.addEventListener('keydown', listener, { capture: true })
    return () => document.removeEventListener('keydown', listener, { capture: true })
  }, [isListening])
}
