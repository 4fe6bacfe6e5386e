/*
 * Plays typing, a formatter's change, undo and redo through a bare editor state. Its `dispatch`
 * puts the completing transaction on top of a history step, so each expectation sees the text
 * after both.
 */
import { history, redo, undo } from '@codemirror/commands'
import { EditorSelection, EditorState, Transaction } from '@codemirror/state'
import { expect, test } from 'vitest'
import { completeHistoryStep, typedLines } from './typed-lines'

test.each([
  ['below another', 'if a:\n  b\nc', 'if a:\n  b'.length, '\n  mine', [6, 10, 12], 'if a:\n    b\n    mine\nc'],
  ['above another', 'if a:\n  b\nc', 'if a:\n  '.length, 'mine\n  ', [6, 13], 'if a:\n    mine\n    b\nc'],
])('a typed line %s goes and comes with the indentation that others have given it', (_name, begun, place, typed, lines, formatted) => {
  let state = EditorState.create({ doc: begun, extensions: [history(), typedLines] })
  const dispatch = (transaction: Transaction) => {
    state = (completeHistoryStep(transaction) ?? transaction).state
  }
  dispatch(state.update({ changes: { from: place, insert: typed }, userEvent: 'input.type' }))
  // Position 12 of the first row lies within the typed line, which begins at 10, so it is dropped:
  // only beginnings of lines get the two blanks.
  const changes = lines.filter((from) => state.doc.lineAt(from).from === from).map((from) => ({ from, insert: '  ' }))
  dispatch(state.update({ changes, annotations: Transaction.addToHistory.of(false) }))
  expect(state.doc.toString()).toBe(formatted)
  // The second round shows that a redo leaves things so that the next undo can clear the line
  // again.
  for (let round = 0; round < 2; round++) {
    undo({ state, dispatch })
    expect(state.doc.toString()).toBe('if a:\n    b\nc')
    redo({ state, dispatch })
    expect(state.doc.toString()).toBe(formatted)
  }
})

test('an undo for two cursors in one indentation leaves it as it was', () => {
  const selection = EditorSelection.create([1, 3].map((place) => EditorSelection.cursor(place)))
  const extensions = [history(), typedLines, EditorState.allowMultipleSelections.of(true)]
  let state = EditorState.create({ doc: '    a', selection, extensions })
  const dispatch = (transaction: Transaction) => {
    state = (completeHistoryStep(transaction) ?? transaction).state
  }
  // Undo takes out both line breaks. The two blanks between them look like a leftover, but cursors
  // at 1 and 3 enclose them, so they must stay.
  dispatch(state.update(state.replaceSelection('\n'), { userEvent: 'input' }))
  expect(state.doc.toString()).toBe(' \n  \n a')
  undo({ state, dispatch })
  expect(state.doc.toString()).toBe('    a')
})
