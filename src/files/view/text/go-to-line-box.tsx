/*
 * Moves the editor to a line while its number is typed. The place from the opening is kept: each
 * change goes to the typed line at the old column, or back to the old place if the text gives no
 * line. Enter and the button set a ref before they close the box, and the cleanup on unmount reads
 * it to decide whether the old selection comes back.
 */
import { EditorSelection } from '@codemirror/state'
import { EditorView } from '@codemirror/view'
import { useEffect, useRef, useState } from 'react'
import { useI18n } from '../../../i18n/i18n-provider'
import { Button } from '../../../ui/button'
import { focusForKeys } from '../../../ui/finger-at-work'
import { isImeComposing } from '../../../ui/ime-composing'
import { Input } from '../../../ui/input'
import { EditorOverlay } from './editor-overlay'
import { offsetOfPlace, showPlace } from './show-place'

type GoToLineBoxProps = { view: EditorView; onClose: () => void }

/** Shows the line while its number is typed. Without Enter the cursor is back where it was. */
export function GoToLineBox({ view, onClose }: GoToLineBoxProps) {
  const { t } = useI18n()
  // Kept from the first render, since showPlace moves the selection with each change.
  const [origin] = useState(() => describePlace(view))
  const [text, setText] = useState('')
  const isCommitted = useRef(false)
  const most = view.state.doc.lines
  const line = readLine(text, most)

  // The work is all in the cleanup, so it runs however the box goes away. An editor that has left
  // the page is not touched, and one with its old selection does not scroll.
  useEffect(() => {
    return () => {
      if (isCommitted.current || !view.dom.isConnected || view.state.selection.eq(origin.selection)) return
      view.dispatch({ selection: limited(origin.selection, view), effects: centred(origin.selection.main.head, view) })
    }
  }, [view, origin])

  const type = (typed: string) => {
    setText(typed)
    // Read from the new text, because the line above still belongs to the last render.
    const target = readLine(typed, most)
    showPlace(view, target === null ? origin.selection.main.head : offsetOfPlace(view, target, origin.column))
  }
  const close = () => {
    onClose()
    focusForKeys(view)
  }
  const commit = () => {
    if (line === null) return
    // Set before closing, as the cleanup that reads it may follow from onClose.
    isCommitted.current = true
    close()
  }
  return (
    <EditorOverlay onClose={onClose} onEscape={close} className="w-72">
      <div className="mv-surface-elevated flex flex-col gap-1.5 rounded-lg bg-elevated p-2 shadow-popup">
        <div className="flex gap-1.5">
          <Input
            autoFocus
            inputSize="compact"
            inputMode="numeric"
            value={text}
            aria-label={t('goToLineDialog.field.linePlaceholder')}
            placeholder={t('goToLineDialog.field.linePlaceholder')}
            onChange={(event) => type(event.target.value)}
            onKeyDown={(event) => {
              // An Enter during IME composition confirms the composed text and must not jump.
              if (event.key !== 'Enter' || isImeComposing(event)) return
              event.preventDefault()
              commit()
            }}
          />
          <Button variant="outline" size="sm" disabled={line === null} onClick={commit}>
            {t('goToLineDialog.actions.go')}
          </Button>
        </div>
        <p role="status" className="px-0.5 text-meta text-muted-foreground">
          {line === null
            ? t('goToLineDialog.helper.currentLineRange', { current: origin.line, max: most })
            : t('goToLineDialog.helper.goToLine', { line })}
        </p>
      </div>
    </EditorOverlay>
  )
}

function describePlace({ state }: EditorView) {
  const { head } = state.selection.main
  const { number, from } = state.doc.lineAt(head)
  // With a line from 100 and the cursor at 104 the column is 5, counted from 1 as offsetOfPlace
  // takes it.
  return { selection: state.selection, line: number, column: head - from + 1 }
}

/** A number beyond the end means the last line. */
function readLine(text: string, most: number): number | null {
  // Of 50 lines, "80" gives 50; "0", "-3" and an empty text give null.
  const line = /^\s*\d+\s*$/.test(text) ? Number(text) : 0
  return line >= 1 ? Math.min(line, most) : null
}

/** The text may have become shorter meanwhile. */
function limited({ main }: EditorSelection, { state: { doc } }: EditorView): EditorSelection {
  // A selection beyond the end would make the dispatch throw.
  return EditorSelection.single(Math.min(main.anchor, doc.length), Math.min(main.head, doc.length))
}

function centred(head: number, { state: { doc } }: EditorView) {
  return EditorView.scrollIntoView(Math.min(head, doc.length), { y: 'center' })
}
