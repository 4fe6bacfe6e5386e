/*
 * Types keys one by one into an editor state and compares the whole text, so that indentation is
 * checked as it arises while code is still unfinished. Enter and the indentation key run commands;
 * other characters are offered to the input handlers first and inserted if none takes them. After
 * each change the state is parsed to its end, because the next key's indentation is read from the
 * syntax tree.
 */
import { indentMore, insertNewlineAndIndent, toggleComment } from '@codemirror/commands'
import { ensureSyntaxTree } from '@codemirror/language'
import { EditorState, type Transaction } from '@codemirror/state'
import { EditorView, keymap } from '@codemirror/view'
import { expect, test } from 'vitest'
import { loadLanguage } from './file-language'
import { indentation } from './indentation'

/** On a busy machine the editor would go on before the language is done. */
function readWhole(state: EditorState): EditorState {
  // `syntaxTree` shows what was parsed here only in a state made afterwards, hence the empty
  // update. The ten seconds are a limit, not a wait.
  ensureSyntaxTree(state, state.doc.length, 10_000)
  return state.update({}).state
}

/** The first that has something to do does it. */
function enterKeys(state: EditorState) {
  // Bindings keep the order of their precedence. The plain newline comes last because it takes
  // whatever Enter it is offered; further up, it would keep a Markdown list from going on.
  const own = state.facet(keymap).flatMap((bindings) => bindings.filter(({ key }) => key === 'Enter'))
  return [...own.flatMap(({ run }) => run ?? []), insertNewlineAndIndent]
}

/** The text after keys between it and `rest`. In `keys`, "\n" is Enter and "\t" the key for indentation. */
async function typeInto(fileName: string, text: string, keys: string, rest = ''): Promise<string> {
  const extensions = [indentation, await loadLanguage(fileName)]
  let state = readWhole(EditorState.create({ doc: text + rest, selection: { anchor: text.length }, extensions }))
  const dispatch = (...given: (Transaction | readonly Transaction[])[]) => {
    // A command may hand over several transactions. The last state is enough as long as each
    // builds on the one before.
    state = readWhole(given.flat().at(-1)!.state)
  }
  for (const key of keys) {
    // `indentOnInput` reacts to typing events only: without this one a closing bracket would stay
    // as far in as Enter has put it.
    const insert = () => state.update(state.replaceSelection(key), { userEvent: 'input.type' })
    // Holds just what the commands and handlers run here read. One that needs the DOM would find
    // undefined.
    const view = { state, dispatch, composing: false, compositionStarted: false } as unknown as EditorView
    const { head } = state.selection.main
    if (key === '\n') enterKeys(state).some((run) => run(view))
    else if (key === '\t') indentMore({ state, dispatch })
    else if (!state.facet(EditorView.inputHandler).some((handle) => handle(view, head, head, key, insert))) dispatch(insert())
  }
  return state.doc.toString()
}

/**
 * The docstring, the query and the licence are indented by two in front of code that uses four.
 * The expected results follow the code.
 */
const usage = '"""Tides.\n\nUsage:\n  tides.py HOURS\n\nOptions:\n  -h\n"""\n'
const query = 'QUERY = """\n  select\n    all\n"""\n'
const licence = '/*\n  Free for all\n*/\n'
const list = 'function List() {\n  return (\n    <ul>\n      '

// Nothing stands after the cursor here, so brackets and tags are often still open. The blanks that
// begin a line in the last column come from the editor, not from the keys. In the shell row, "fi"
// of "find" first draws the line out from 2 to 0, and the "n" brings it back to 2. In the first
// Markdown row, one Enter adds a new "- " and the next takes it away.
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
  [
    'tides.go',
    'package tides\n\n',
    'func a() {\nb := 1\nif b == 1 {\nlow()\nhigh()\n}\nswitch b {\ncase 1:\nhigh()\ncase 2:\n}\n}',
    'func a() {\n\tb := 1\n\tif b == 1 {\n\t\tlow()\n\t\thigh()\n\t}\n\tswitch b {\n\tcase 1:\n\t\thigh()\n\tcase 2:\n\t}\n}',
  ],
  ['tides.php', '<?php\n', 'class Tide\n{\nhigh\n}', 'class Tide\n{\n    high\n}'],
  [
    'tides.php',
    '<?php\n',
    'switch ($a) {\ncase 1:\nhigh();\ndefault:\nlow();\n}',
    'switch ($a) {\n    case 1:\n        high();\n    default:\n        low();\n}',
  ],
  ['tides.yaml', '', 'on:\npush:\nbranches: [main]\ntags: [a]', 'on:\n  push:\n    branches: [main]\n    tags: [a]'],
  [
    'tides.sh',
    '',
    'if a; then\nfind .\nelse\ncase $1 in\na)\nhigh\n;;\nesac\nfi\nlow',
    'if a; then\n  find .\nelse\n  case $1 in\n    a)\n      high\n      ;;\n  esac\nfi\nlow',
  ],
  ['tides.tf', '', 'a "b" {\nc = [\n1,\n]\n}', 'a "b" {\n  c = [\n    1,\n  ]\n}'],
  ['tides.sql', '', 'create table a (\nid int\n);', 'create table a (\n  id int\n);'],
  ['tides.sql', 'select *\nfrom (\n  select 1\n', ') a', ') a'],
  ['tides.html', '<p>\n  tides (\n    high\n    ', ')', ')'],
  [
    'tides.tsx',
    list,
    '{a.map((b) => {\nconst c = b\nreturn (\n<li />\n)\n})}',
    '{a.map((b) => {\n        const c = b\n        return (\n          <li />\n        )\n      })}',
  ],
  [
    'tides.tsx',
    list,
    '{/* high */}\n{a && (\n<b\nid="a"\n/>\n)}\n<i />',
    '{/* high */}\n      {a && (\n        <b\n          id="a"\n        />\n      )}\n      <i />',
  ],
  [
    'tides.tsx',
    list,
    '<li onClick={() => {\nfoo()\nif (a &&\nb) {\nhigh()\n}\n}}>',
    '<li onClick={() => {\n        foo()\n        if (a &&\n            b) {\n          high()\n        }\n      }}>',
  ],
  ['tides.tsx', 'const list = (\n  <ul>\n    ', '<li>a</li>', '<li>a</li>'],
  [
    'tides.html',
    '',
    '<style>\na {\nb: c;\n}\n</style>\n<script>\nhigh()\n</script>\n<p>',
    '<style>\n  a {\n    b: c;\n  }\n</style>\n<script>\n  high()\n</script>\n<p>',
  ],
  ['tides.vue', '<script>\nlow()', '\nhigh()', '\nhigh()'],
  ['tides.md', '', '- high\n\nlow', '- high\nlow'],
  ['tides.md', '', '1. high\n2. low\n\n- a b\n- c', '1. high\n2. low\n- a b\n- c'],
  ['tides.html', '', '<h2>Title</h2>', '<h2>Title</h2>'],
  ['tides.vue', '<template>\n', '<p>a</p>', '<p>a</p>'],
  ['tides.svg', '', '<g><a/></g>', '<g><a/></g>'],
])('in %s after %j, the keys %j give %j', async (fileName, text, keys, typed) => {
  // Comparing with `text` in front also shows that nothing before the cursor has moved, such as
  // the blanks before a ")" typed in prose.
  expect(await typeInto(fileName, text, keys)).toBe(text + typed)
})

// What follows the cursor counts too. In the JavaScript row the new argument lines up at 10 with
// the one below, not at 12, four further in than the call. In the YAML row the list below stands
// at 2, the same as its key, so the new item goes to 2 and not a step deeper.
test.each([
  ['tides.sh', 'tide() {\n  case $1 in\n  low)\n    b\n    ;;\n  ', 'esac', 'esac', '\n}'],
  ['tides.sh', 'while [ $# -gt 0 ]; do\n  low |\n    ', 'first\ndone', 'first\ndone', '\n'],
  ['tides.toml', 'low = [\n  1,\n]\nhigh = [\n    1,\n', ']', ']', '\n'],
  ['tides.c', 'switch (a) {\ncase 1:\n  low();', '\ncase 2:\nhigh();', '\ncase 2:\n  high();', '\n}'],
  ['tides.py', 'from tides import (\n    low,', '\nhigh,', '\n    high,', '\n)'],
  ['tides.js', 'if (a) {\n    if (b) {\n        f(low,', '\nhigh', '\n          high', '\n          low)\n    }\n}'],
  ['tides.yaml', 'a:\n  steps:', '\n- low', '\n  - low', '\n  - high'],
])('in %s between %j and more, the keys %j give %j', async (fileName, text, keys, typed, rest) => {
  expect(await typeInto(fileName, text, keys, rest)).toBe(text + typed + rest)
})

// The tokens depend on the place: code and attributes take a line comment, while an element or a
// braced expression among the children needs the braced block, since "//" would be plain text
// there.
test.each([
  ['const low = 1', '// const low = 1'],
  ['<li>one</li>', '{/* <li>one</li> */}'],
  ['{low && <b>two</b>}', '{/* {low && <b>two</b>} */}'],
  ['title="three"', '// title="three"'],
])('the comment key makes %j in JSX %j, and takes that back', async (line, comment) => {
  const doc =
    'const low = 1\nconst list = (\n  <ul>\n    <li>one</li>\n    {low && <b>two</b>}\n    <li\n      title="three"\n    />\n  </ul>\n)'
  const extensions = [await loadLanguage('tides.tsx')]
  let state = readWhole(EditorState.create({ doc, selection: { anchor: doc.indexOf(line) }, extensions }))
  const dispatch = (transaction: Transaction) => void (state = readWhole(transaction.state))
  toggleComment({ state, dispatch })
  expect(state.doc.toString()).toBe(doc.replace(line, comment))
  // Taking the comment back looks up the tokens at a place that is now a comment, in the newly
  // parsed tree. They must be the same ones.
  toggleComment({ state, dispatch })
  expect(state.doc.toString()).toBe(doc)
})
