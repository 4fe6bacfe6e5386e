/*
 * Checks that the text remembered for an editor stays equal to its document through a chain of
 * edits, each of them made on the result of the one before.
 */
import { EditorState } from '@codemirror/state'
import { expect, it } from 'vitest'
import { rememberText, textOf } from './editor-text'

it('follows edits anywhere in a text of many lines', () => {
  const text = Array.from({ length: 5000 }, (_, line) => (line % 7 ? `line ${line}` : '')).join('\n')
  let state = EditorState.create({ doc: text })
  rememberText(state.doc, text)
  for (const changes of [
    { from: 0, insert: 'a' },
    { from: 20_000, insert: '\n\n' },
    { from: 500, to: 30_000 },
    { from: 1, to: 9000 },
  ]) {
    state = state.update({ changes }).state
    expect(textOf(state)).toBe(state.doc.toString())
  }
})
