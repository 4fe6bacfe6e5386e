import { indentMore, insertNewlineAndIndent } from '@codemirror/commands'
import { EditorState, type Transaction } from '@codemirror/state'
import { EditorView } from '@codemirror/view'
import { expect, test } from 'vitest'
import { loadLanguage } from './file-language'
import { indentation } from './indentation'

/** The text after keys at its end. In `keys`, "\n" is Enter and "\t" the key for indentation. */
async function typeInto(fileName: string, text: string, keys: string): Promise<string> {
  const extensions = [indentation, await loadLanguage(fileName)]
  let state = EditorState.create({ doc: text, selection: { anchor: text.length }, extensions })
  const dispatch = (...given: (Transaction | readonly Transaction[])[]) => {
    state = given.flat().at(-1)!.state
  }
  for (const key of keys) {
    const insert = () => state.update(state.replaceSelection(key), { userEvent: 'input.type' })
    const view = { state, dispatch, composing: false, compositionStarted: false } as unknown as EditorView
    const { head } = state.selection.main
    if (key === '\n') insertNewlineAndIndent({ state, dispatch })
    else if (key === '\t') indentMore({ state, dispatch })
    else if (!state.facet(EditorView.inputHandler).some((handle) => handle(view, head, head, key, insert))) dispatch(insert())
  }
  return state.doc.toString()
}

const usage = '"""Tides.\n\nUsage:\n  tides.py HOURS\n\nOptions:\n  -h\n"""\n'
const query = 'QUERY = """\n  select\n    all\n"""\n'
const licence = '/*\n  Free for all\n*/\n'

test.each([
  ['tides.py', `${usage}def tide():\n    level = 0`, '\nhigh', '\n    high'],
  ['tides.py', `${query}${query}def tide():\n    level = 0`, '\nhigh', '\n    high'],
  ['tides.py', 'def tide():\n  level = 0', '\nif level:\nhigh', '\n  if level:\n    high'],
  ['tides.py', '', 'def tide():\nhigh', 'def tide():\n    high'],
  ['tides.js', `${licence}function tide() {\n    let level`, '\nif (level) {\nhigh', '\n    if (level) {\n        high'],
  ['tides.js', '', 'if (a) {\nhigh\n}', 'if (a) {\n  high\n}'],
  ['Makefile', 'SOURCES = \\\n    a.c \\\n    b.c\n', 'all:\n\techo', 'all:\n\techo'],
  ['tides.php', '<?php\n', 'if ($a) {\nhigh', 'if ($a) {\n    high'],
  ['tides.ts', '', 'foo(\na,\n)', 'foo(\n  a,\n)'],
  ['tides.ts', '', 'if (a) {\nb = [\nc,\n]\n}', 'if (a) {\n  b = [\n    c,\n  ]\n}'],
  ['tides.go', 'package tides\n\n', 'func a() {\nfoo(\na,\n)\n}', 'func a() {\n\tfoo(\n\t\ta,\n\t)\n}'],
  ['tides.sql', 'select *\nfrom (\n  select 1\n', ') a', ') a'],
  ['tides.html', '<p>\n  tides (\n    high\n    ', ')', ')'],
  ['tides.tsx', 'const list = (\n  <ul>\n    ', '<li>a</li>', '<li>a</li>'],
  ['tides.html', '', '<h2>Title</h2>', '<h2>Title</h2>'],
  ['tides.vue', '<template>\n', '<p>a</p>', '<p>a</p>'],
  ['tides.svg', '', '<g><a/></g>', '<g><a/></g>'],
])('in %s after %j, the keys %j give %j', async (fileName, text, keys, typed) => {
  expect(await typeInto(fileName, text, keys)).toBe(text + typed)
})
