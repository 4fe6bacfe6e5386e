/*
 * Checks how `lineEnds` treats a text in which only some lines end with a carriage return. Each
 * case puts a cursor into the text, applies transactions one after another and looks at the text
 * and the cursor that come out.
 */
import { EditorSelection, EditorState, type TransactionSpec } from '@codemirror/state'
import { expect, it } from 'vitest'
import { lineEnds } from './line-ends'

/**
 * The places are a 0, \r 1, \n 2, b 3, \n 4, c 5. Place 2, between \r and \n, is the one where no
 * cursor may stay.
 */
const mixed = 'a\r\nb\nc'

function edit(cursor: number, ...specs: TransactionSpec[]): { text: string; cursor: number } {
  // The cursor is set by a transaction of its own, so that the extension gets to see this step as
  // well.
  const begun = EditorState.create({ doc: mixed, extensions: lineEnds }).update({ selection: { anchor: cursor } }).state
  const state = specs.reduce((last, spec) => last.update(spec).state, begun)
  return { text: state.doc.toString(), cursor: state.selection.main.head }
}

it('keeps carriage returns at the end of their lines', () => {
  expect(edit(2), 'the end of the line').toEqual({ text: mixed, cursor: 1 })
  expect(edit(1, { selection: { anchor: 2 } }), 'the end of the line once more').toEqual({ text: mixed, cursor: 1 })
  expect(edit(3, { selection: { anchor: 2 } }), 'a step to the left').toEqual({ text: mixed, cursor: 1 })
  expect(edit(4, { selection: { anchor: 5 } }), 'a line without one').toEqual({ text: mixed, cursor: 5 })
})

it('takes the carriage return away with its line feed', () => {
  // Only the line feed at 2 is deleted here, and only the carriage return at 1 in the next case.
  // Both times the whole line end goes.
  expect(edit(3, { changes: { from: 2, to: 3 }, userEvent: 'delete.backward' })).toEqual({ text: 'ab\nc', cursor: 1 })
  expect(edit(1, { changes: { from: 1, to: 2 }, userEvent: 'delete.forward' })).toEqual({ text: 'ab\nc', cursor: 1 })
  // The same change as before, but as a replacement it takes the carriage return alone and leaves
  // the lines apart.
  expect(edit(1, { changes: { from: 1, to: 2 }, userEvent: 'input.replace' }), 'replaced by nothing').toEqual({
    text: 'a\nb\nc',
    cursor: 1,
  })
  expect(edit(3, { changes: { from: 2, to: 3, insert: ' ' }, userEvent: 'input.replace' }).text, 'joined by a blank').toBe('a b\nc')
  expect(edit(1, { changes: { from: 1, insert: 'x' } })).toEqual({ text: 'ax\r\nb\nc', cursor: 1 })
  const lines = EditorState.create({ doc: 'a\r\nb\r\n', extensions: lineEnds })
  const emptied = lines.update({
    changes: [
      { from: 2, to: 3 },
      { from: 5, to: 6 },
    ],
    userEvent: 'delete.backward',
  })
  expect(emptied.newDoc.toString(), 'at several cursors, one of them in the last line').toBe('ab')
})

it('keeps the column that steps up and down aim at', () => {
  const state = EditorState.create({ doc: mixed, extensions: lineEnds })
  const goalAt = (place: number) => {
    const selection = EditorSelection.create([EditorSelection.cursor(place, -1, undefined, 40)])
    return state.update({ selection }).newSelection.main.goalColumn
  }
  // The cursor at 2 has to move, the one at 4 does not. Both must still aim at column 40.
  expect([goalAt(4), goalAt(2)]).toEqual([40, 40])
})
