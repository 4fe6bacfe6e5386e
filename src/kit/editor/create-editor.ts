import { history, isolateHistory, standardKeymap } from '@codemirror/commands'
import { indentService } from '@codemirror/language'
import { Annotation, Compartment, EditorState, type Extension, Prec, Transaction } from '@codemirror/state'
import { EditorView, keymap, placeholder, type ViewUpdate } from '@codemirror/view'
import { textOf } from '../../lib/editor-text'
import { moveMark } from './text-mark'
import { DeferredEnter } from './deferred-enter'
import type { ComposerEditorHandlers, EditorSelection } from './editor-types'
import { languageContextField, promptDecorations } from './highlighting/decorations'
import { keepCaret } from './keep-caret'
import { findLeftPlace } from './left-places'
import { markOverflow } from './mark-overflow'
import { isIndentKept } from './typing-aid'
import { historyKeys } from './history-keys'

const fromValueProp = Annotation.define<true>()
const settings = new Compartment()
const undoHistory = new Compartment()

/** `key`: whose text it is. `handlers` is asked at every event, so that the newest ones are called. */
export function createEditor(text: string, key: string | null | undefined, handlers: () => ComposerEditorHandlers): EditorView {
  const deferredEnter = new DeferredEnter()
  const { doc } = EditorState.create({ doc: text })
  const view = new EditorView({
    doc,
    selection: { anchor: findLeftPlace(key, doc) },
    extensions: [
      Prec.highest(
        EditorView.domEventHandlers({
          keydown(event) {
            deferredEnter.restore(event, handlers().preserveDeferredEnterShift !== false)
            return handlers().onKeyDown?.(event) === true
          },
          keyup: (event) => void handlers().onKeyUp?.(event),
          focus: (event) => void handlers().onFocus?.(event),
          blur: (event) => void handlers().onBlur?.(event),
          paste: (event) => void handlers().onPaste?.(event),
          drop(event) {
            // Files and paths are for whoever holds the editor, which would write their content into the text.
            return event.dataTransfer?.types.some((type) => type === 'Files' || type.startsWith('application/x-morvalen-')) ?? false
          },
        }),
      ),
      keymap.of([
        ...standardKeymap.map((binding) => (binding.key?.startsWith('Page') ? { ...binding, preventDefault: true } : binding)),
        ...historyKeys,
      ]),
      indentService.of(({ state }, at) => {
        const line = state.doc.lineAt(at)
        // It moves down as it is.
        const isWhole = line.text.search(/\S/) >= at - line.from
        const isShell = state.field(languageContextField)?.inputMode === 'shell'
        // Null: like the line before.
        return isWhole || isShell || isIndentKept(state.sliceDoc(0, at)) ? null : 0
      }),
      undoHistory.of(history()),
      keepCaret,
      settings.of([]),
      EditorView.lineWrapping,
      languageContextField,
      promptDecorations,
      markOverflow,
      EditorView.updateListener.of(measureEarly),
      EditorView.updateListener.of(letCaretFollow),
      EditorView.updateListener.of((update) => report(update, handlers())),
    ],
  })
  view.contentDOM.addEventListener('keydown', (event) => deferredEnter.remember(event), { capture: true })
  return view
}

export function selectionOf({ selection: { main } }: EditorState): EditorSelection {
  return { start: main.from, end: main.to }
}

/** The editor measures a typed letter in the next frame, unless it is asked for a place before. Now the page has nothing else to do. */
function measureEarly({ view, transactions }: ViewUpdate): void {
  const isTyped = transactions.some((transaction) => transaction.isUserEvent('input.type'))
  if (isTyped && !view.composing) queueMicrotask(() => view.lineBlockAtHeight(0))
}

/**
 * On Android the editor leaves the browser's caret alone for a second after a tap. Whoever types sooner would go on at the place
 * where the caret was left. What ends that second is no part of the published interface.
 */
function letCaretFollow({ view, docChanged }: ViewUpdate): void {
  if (docChanged) (view as unknown as { inputState?: { endAndroidSelection?(): void } }).inputState?.endAndroidSelection?.()
}

function report({ state, docChanged, selectionSet, transactions }: ViewUpdate, handlers: ComposerEditorHandlers): void {
  if (!docChanged) return selectionSet ? handlers.onSelectionChange?.(selectionOf(state)) : undefined
  const edits = transactions.filter((transaction) => transaction.docChanged)
  let insertedText = ''
  // What undo brings back is nothing new.
  for (const { changes } of edits.filter((edit) => !edit.isUserEvent('undo')))
    changes.iterChanges((_from, _to, _newFrom, _newTo, inserted) => (insertedText += inserted.toString()))
  handlers.onChange({
    value: textOf(state),
    selection: selectionOf(state),
    fromPaste: edits.some((edit) => edit.isUserEvent('input.paste')),
    insertedText,
    fromValueProp: edits.every((edit) => edit.annotation(fromValueProp)),
  })
}

export type EditorSettings = { editable: boolean; placeholder: string; attributes: Record<string, string> }

export function configureEditor(view: EditorView, { editable, placeholder: hint, attributes }: EditorSettings): void {
  const extensions: Extension = [
    EditorView.editable.of(editable),
    EditorState.readOnly.of(!editable),
    hint ? placeholder(hint) : [],
    EditorView.contentAttributes.of(attributes),
  ]
  view.dispatch({ effects: settings.reconfigure(extensions) })
}

/**
 * Replaces the whole text from outside, as one step of the undo history or as none. `isInUse`: the next letter still belongs where
 * the caret is. Otherwise one goes on behind the text, or where it was left by the one whose `key` is given.
 */
export function applyValue(view: EditorView, value: string, isUndoable: boolean, isInUse = false, key?: string | null): void {
  const text = view.state.toText(value)
  const { doc, selection } = view.state
  if (text.eq(doc)) return
  const move = (at: number) => Math.min(text.length, moveMark({ text: doc.toString(), at }, text.toString()).at)
  const { anchor, head } = selection.main
  view.dispatch({
    changes: { from: 0, to: doc.length, insert: text },
    selection: isInUse && doc.length > 0 ? { anchor: move(anchor), head: move(head) } : { anchor: findLeftPlace(key, text) },
    annotations: [fromValueProp.of(true), isUndoable ? isolateHistory.of('full') : Transaction.addToHistory.of(false)],
    scrollIntoView: true,
  })
}

export function forgetUndoHistory(view: EditorView): void {
  view.dispatch({ effects: undoHistory.reconfigure([]) })
  view.dispatch({ effects: undoHistory.reconfigure(history()) })
  // The browser keeps undo steps of its own, with the nodes that they removed, until their field leaves the page once.
  if (!view.dom.matches(':focus-within')) view.dom.parentNode?.insertBefore(view.dom, view.dom.nextSibling)
}
