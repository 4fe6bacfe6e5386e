/*
 * Mounts one CodeMirror view for the life of the component and keeps it in step with the `value`
 * of its owner. What is typed goes through the update listener to `OutsideText`, which works out
 * the text that `onChange` reports. When a new `value` arrives, `take` either knows it as such a
 * report coming back or brings it into the editor as a change. Callbacks are read through
 * `latest`, so the view never has to be built again for a new render.
 */
import { history } from '@codemirror/commands'
import { markdown, markdownLanguage } from '@codemirror/lang-markdown'
import { HighlightStyle, syntaxHighlighting } from '@codemirror/language'
import { EditorState } from '@codemirror/state'
import { EditorView, keymap } from '@codemirror/view'
import { tags } from '@lezer/highlight'
import { useLayoutEffect, useRef } from 'react'
import { keepCaret } from '../../../kit/editor/keep-caret'
import { textOf } from '../../../lib/editor-text'
import { lineEnds, textKeys } from '../line-ends'
import { isFromOutside, OutsideText } from '../outside-text'
import { noteDecorations } from './note-decorations'
import { historyKeys } from '../../../kit/editor/history-keys'
import './note-editor.css'

type NoteEditorProps = {
  /** Markdown. */
  value: string
  onChange: (text: string) => void
  onBlur: () => void
  onViewReady?: (view: EditorView) => void
  ariaLabel: string
  /** Typing and pasting stop here. */
  maxLength: number
}

/** Edits markdown that looks almost as it will be read: its signs show only on the lines that are being edited. */
export function NoteEditor(props: NoteEditorProps) {
  const { value } = props
  const containerRef = useRef<HTMLDivElement>(null)
  const outsideText = useRef<OutsideText | null>(null)
  const latest = useRef(props)

  // Has no dependencies and stands before the other effects, so after each render they find the
  // new props in `latest`.
  useLayoutEffect(() => {
    latest.current = props
  })

  // Runs once per mount, which lets the cursor and the undo history outlast renders. `ariaLabel`
  // and `maxLength` count as they are at that time.
  useLayoutEffect(() => {
    const { value: text, ariaLabel, maxLength } = latest.current
    const view = new EditorView({
      doc: text,
      extensions: [
        lineEnds,
        history(),
        keymap.of([...textKeys, ...historyKeys]),
        markdown({ base: markdownLanguage }),
        syntaxHighlighting(noteColors),
        noteDecorations,
        keepCaret,
        EditorView.lineWrapping,
        EditorView.contentAttributes.of({ 'aria-label': ariaLabel, tabindex: '0', spellcheck: 'true' }),
        limitLength(maxLength),
        EditorView.updateListener.of((update) => {
          if (!update.docChanged) return
          // The owner's present text goes along, because a text that equals it need not be awaited
          // back. The second way serves while there is no `OutsideText` yet.
          latest.current.onChange(outsideText.current?.noteChange(update, latest.current.value) ?? textOf(update.state))
        }),
        EditorView.domEventHandlers({ blur: () => latest.current.onBlur() }),
      ],
    })
    outsideText.current = new OutsideText(view)
    containerRef.current?.append(view.dom)
    latest.current.onViewReady?.(view)
    return () => view.destroy()
  }, [])

  // Has to stand after the effect that makes the view: effects run in their order, and `take`
  // needs the editor.
  useLayoutEffect(() => outsideText.current?.take(value), [value])

  return (
    <div
      ref={containerRef}
      className="mv-note-editor min-h-0 flex-1 text-markdown text-foreground"
      // The editor reads the input method's last letters after this event.
      onCompositionEnd={() => setTimeout(() => outsideText.current?.showWithheld())}
    />
  )
}

/** A note that is too long already can be shortened step by step, and one that comes from outside is shown as it is. */
function limitLength(most: number) {
  return EditorState.transactionFilter.of((transaction) => {
    if (!transaction.docChanged || isFromOutside(transaction)) return transaction
    const { length } = transaction.newDoc
    // With a limit of 100, a change from 99 to 101 letters is refused as a whole, not cut to fit.
    // A note of 120 may go to 119, but swapping one letter for another leaves it at 120 and is
    // refused. The empty list drops the cursor's move as well.
    return length > most && length >= transaction.startState.doc.length ? [] : transaction
  })
}

const noteColors = HighlightStyle.define([
  { tag: [tags.heading, tags.strong], fontWeight: '600' },
  { tag: tags.emphasis, fontStyle: 'italic' },
  { tag: tags.strikethrough, textDecoration: 'line-through' },
  { tag: tags.link, color: 'var(--markdown-link)', textDecoration: 'underline' },
  { tag: tags.monospace, fontFamily: 'var(--font-mono)', fontSize: '0.9em' },
  { tag: [tags.url, tags.processingInstruction, tags.quote], color: 'var(--surface-muted-foreground)' },
])
