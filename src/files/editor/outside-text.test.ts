/*
 * Tests how texts from an owner meet what is typed, with a real editor state inside a bare object
 * that plays the view. The first case holds texts back during a composition, the second takes in a
 * reformatted text at once. Both end with an undo, which may touch only what was typed.
 */
import { history, undo } from '@codemirror/commands'
import { EditorState, type TransactionSpec } from '@codemirror/state'
import type { EditorView } from '@codemirror/view'
import { expect, it, vi } from 'vitest'
import { OutsideText } from './outside-text'

const start = 'one\ntwo more words\nthree'
/**
 * The editor counts as not focused, so no scrolling follows and the measures can all be 0.
 */
const screen = {
  dom: { matches: () => false },
  scrollDOM: { scrollTop: 0, clientHeight: 0 },
  lineBlockAt: () => ({ top: 0 }),
  lineBlockAtHeight: () => ({ top: 0 }),
}

it('keeps what comes from outside while an input method writes, and lets it be undone by nobody', () => {
  // Never calls back, so the colouring, which needs a real view, doesn't start.
  vi.stubGlobal('requestAnimationFrame', () => 0)
  const view = {
    ...screen,
    composing: true,
    state: EditorState.create({ doc: start, extensions: history() }),
    // Does the work of the editor's update listener: each change of the text is noted, and the
    // answer becomes the owner's text.
    dispatch(spec: TransactionSpec) {
      const transaction = view.state.update(spec)
      view.state = transaction.state
      if (transaction.docChanged) owned = outside.noteChange(transaction, owned)
    },
  }
  const outside = new OutsideText(view as unknown as EditorView)
  let owned = start
  const write = (text: string) => outside.take((owned = text))

  view.dispatch({ changes: { from: 3, insert: 'に' } })
  write('oneに\ntwo more words\nTHREE')
  view.dispatch({ changes: { from: 3, to: 4, insert: '日本' } })
  // This text is compared with the editor's, which still says `three`. The one change that is
  // withheld from here on therefore brings both `zero` and `THREE`.
  write('zero\none日本\ntwo more words\nTHREE')
  view.dispatch({ changes: { from: 5, insert: '語' } })
  expect([view.state.doc.toString(), owned]).toEqual(['one日本語\ntwo more words\nthree', 'zero\none日本語\ntwo more words\nTHREE'])

  view.composing = false
  outside.showWithheld()
  expect([view.state.doc.toString(), owned]).toEqual(['zero\none日本語\ntwo more words\nTHREE', 'zero\none日本語\ntwo more words\nTHREE'])
  undo({ state: view.state, dispatch: (transaction) => (view.state = transaction.state) })
  // The three inputs touch each other and came quickly, so a single undo takes them all back.
  expect(view.state.doc.toString()).toBe('zero\none\ntwo more words\nTHREE')
})

it('takes back what was typed where it stands, also after somebody has formatted the text', () => {
  vi.stubGlobal('requestAnimationFrame', () => 0)
  const begun = 'f() {\n  a = 1\n  b = 2\n  c = 3\n}\n'
  const view = {
    ...screen,
    composing: false,
    state: EditorState.create({ doc: begun, extensions: history() }),
    dispatch: (spec: TransactionSpec) => (view.state = view.state.update(spec).state),
  }
  const place = begun.indexOf('2')
  view.dispatch({ changes: { from: place, to: place + 1, insert: '5' }, selection: { anchor: place + 1 } })
  new OutsideText(view as unknown as EditorView).take('f() {\n    a = 1;\n    b = 5;\n    c = 3;\n}\n')
  const { state } = view
  // The cursor stood right behind the 5, and still does after the indents and semicolons have come
  // in around it.
  expect(state.sliceDoc(state.selection.main.head - 5, state.selection.main.head)).toBe('b = 5')
  undo({ state, dispatch: (transaction) => (view.state = transaction.state) })
  expect(view.state.doc.toString()).toBe('f() {\n    a = 1;\n    b = 2;\n    c = 3;\n}\n')
})
