/*
 * Gives the owner of a CodeMirror editor a handle that doesn't depend on the view's lifetime. The
 * view is looked up at each call, so before it exists commands do nothing and questions get an
 * empty answer. Insertions and replacements share one function, which sets text and selection in a
 * single transaction; setting the whole value is left to the function passed in.
 */
import { isolateHistory } from '@codemirror/commands'
import type { EditorView } from '@codemirror/view'
import { textOf } from '../../lib/editor-text'
import { selectionOf } from './create-editor'
import type { ComposerEditorHandle } from './editor-types'

const clamp = (position: number, length: number) => Math.max(0, Math.min(position, length))

export function createEditorHandle(getView: () => EditorView | null, setValue: (text: string) => void): ComposerEditorHandle {
  function replace(from: number, to: number, text: string, userEvent: string, start?: number, end = start): void {
    const view = getView()
    if (!view) return
    const { length } = view.state.doc
    // Line ends of other systems become one character each.
    const insert = view.state.toText(text)
    // A range that ends before it begins becomes an insertion at `from`.
    const changes = view.state.changes({ from: clamp(from, length), to: clamp(Math.max(from, to), length), insert })
    // Counts the converted text: 'a\r\nb' put in at 4 ends at 7, not 8.
    const behind = clamp(from, length) + insert.length
    // Both ends are positions after the change, hence the new length. With `start` alone the
    // selection is a caret there.
    const selection = { anchor: clamp(start ?? behind, changes.newLength), head: clamp(end ?? behind, changes.newLength) }
    // What is put in as a whole is undone as a whole.
    view.dispatch({ changes, selection, userEvent, scrollIntoView: true, annotations: insert.length > 1 ? isolateHistory.of('full') : [] })
  }

  const handle: ComposerEditorHandle = {
    focus(options) {
      const view = getView()
      // Only the editor's own way also puts the caret where it was.
      view?.focus()
      if (!options?.preventScroll) view?.dom.scrollIntoView({ block: 'nearest' })
    },
    blur: () => getView()?.contentDOM.blur(),
    isFocused: () => getView()?.hasFocus ?? false,
    getValue() {
      const view = getView()
      return view ? textOf(view.state) : ''
    },
    setValue,
    getText: (from, to) => getView()?.state.sliceDoc(from, to) ?? '',
    getSelection() {
      const view = getView()
      return view ? selectionOf(view.state) : { start: 0, end: 0 }
    },
    setSelection(start, end = start) {
      const view = getView()
      const length = view?.state.doc.length ?? 0
      view?.dispatch({ selection: { anchor: clamp(start, length), head: clamp(end, length) }, scrollIntoView: true })
    },
    // Clamping turns Infinity into the end of the text.
    selectAll: () => handle.setSelection(0, Infinity),
    insertText(text, { asPaste = false } = {}) {
      const { start, end } = handle.getSelection()
      // Empty text leaves the selection alone, whereas `replaceRange` with empty text deletes the
      // range.
      if (text) replace(start, end, text, asPaste ? 'input.paste' : 'input.type')
    },
    replaceRange: (from, to, text, start, end) => replace(from, to, text, 'input.type', start, end),
    caretCoords(position) {
      const view = getView()
      // Without a view the optional call skips its arguments too, so `view.state` is not read.
      const place = view?.coordsAtPos(clamp(position ?? view.state.selection.main.head, view.state.doc.length))
      return place ? { top: place.top, bottom: place.bottom, left: place.left } : null
    },
    getScrollDOM: () => getView()?.scrollDOM ?? null,
  }
  return handle
}
