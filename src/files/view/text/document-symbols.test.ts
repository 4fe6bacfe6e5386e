/*
 * Checks `collectDocumentSymbols` on short texts, each parsed with the language that its file name
 * selects.
 */
import { LanguageDescription } from '@codemirror/language'
import { languages } from '@codemirror/language-data'
import { EditorState } from '@codemirror/state'
import { expect, test } from 'vitest'
import { collectDocumentSymbols } from './document-symbols'

test.each([
  ['a.md', '# One\ntext\n## Two ##\nThree\n=====\n# ', '1 One, 3 .Two, 4 Three'],
  [
    'a.ts',
    'class A<T> extends B {\n  render() { const inner = 1 }\n}\nexport const render = () => {}\nenum C { D }',
    '1 A, 2 .render, 4 render, 5 C',
  ],
  ['a.py', 'class A(B):\n  @x\n  async def f(self):\n    pass\n', '1 A, 3 .f'],
  ['a.go', 'func (s *T) Run() {}\ntype T struct { a int }\n', '1 Run, 2 T'],
  ['a.cpp', 'Result run(Task task) { }\nint A::size() {}\n', '1 run, 2 A::size'],
  ['a.csv', 'a,b\n', ''],
])('%s', async (name, text, expected) => {
  const language = await LanguageDescription.matchFilename(languages, name)?.load()
  // Without a matching language the state gets no extensions. The generous time limit leaves room
  // to finish in a single call, as nothing here tries again.
  const symbols = collectDocumentSymbols(EditorState.create({ doc: text, extensions: language ?? [] }), 30_000)
  expect(symbols?.map((symbol) => `${symbol.line} ${'.'.repeat(symbol.depth)}${symbol.name}`).join(', ')).toBe(expected)
})
