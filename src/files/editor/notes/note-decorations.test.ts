/*
 * Checks the decorations of a markdown note without an editor view. A text is parsed into a state,
 * decorated over its whole length and written back as a plain string, so each case compares what
 * stands in the note with what a reader would see.
 */
import { markdown, markdownLanguage } from '@codemirror/lang-markdown'
import { EditorState } from '@codemirror/state'
import { expect, it } from 'vitest'
import { decorateNote } from './note-decorations'

/** The note as it is shown: hidden signs are gone, and classes of lines stand before them. */
function read(text: string, ...editedLines: number[]): string {
  const state = EditorState.create({ doc: text, extensions: markdown({ base: markdownLanguage }) })
  let shown = ''
  let position = 0
  // The ranges come in the order of their starts, so each step copies the text since the last one
  // and jumps to its end. A class of a line has no length and drops nothing. Inline code is passed
  // over, because its mark spans the code itself, which would be lost.
  decorateNote(state, [{ from: 0, to: text.length }], new Set(editedLines)).between(0, text.length, (from, to, { spec }) => {
    const { class: className, widget } = spec as { class?: string; widget?: object }
    if (className === 'cm-note-inline-code') return
    shown += text.slice(position, from) + (className ? `(${className.replace('cm-note-', '')})` : widget ? '•' : '')
    position = to
  })
  return shown + text.slice(position)
}

it.each([
  ['## Head `code`', '(h2)Head code'],
  ['##### Deep', '(h4)Deep'],
  ['- a\n* b\n1. c', '• a\n• b\n1. c'],
  ['*a* **b** ~~c~~', 'a b c'],
  ['[text](https://a.b "title")', 'text "title"'],
  ['![picture](a.png) <https://a.b>', 'picturea.png https://a.b'],
  ['> # Quoted\n> text', '(h1)Quoted\n(quote)text'],
  ['```sh\n- a\n```', '(codeblock)```sh\n(codeblock)- a\n(codeblock)```'],
])('shows %j nearly as it reads', (text, shown) => {
  expect(read(text)).toBe(shown)
})

it('keeps the signs on the lines that are edited', () => {
  expect(read('# a\n# b\n- c', 2)).toBe('(h1)a\n(h1)# b\n• c')
})
