/*
 * Checks that edits to JSON with comments and to Markdown definitions change the values asked for
 * and leave the rest as written. For JSON, the text is parsed, the steps to the wanted value are
 * worked out and applied, and the result is parsed again. Tables of cases compare whole texts,
 * while a long run of generated documents compares values only. Definitions go through their own
 * function, which takes just the fields or the text that change.
 */
import { parse as parseJson, type ParseError } from 'jsonc-parser'
import { describe, expect, test } from 'vitest'
import { changeDefinition, parseDefinition } from './definition-text'
import { stepsBetween, type Values } from './differences'
import { editJson } from './json-edit'

/**
 * Comments and trailing commas pass, but any other parse error fails the test and shows the text.
 */
function readJson(text: string): unknown {
  const errors: ParseError[] = []
  const value: unknown = parseJson(text, errors, { allowTrailingComma: true })
  expect(errors, text).toEqual([])
  return value
}

/**
 * `after` is the whole value wanted, not a patch: a key left out of it is removed from the text.
 */
function saveJson(text: string, after: unknown): string {
  const saved = editJson(text, stepsBetween(readJson(text), after))
  expect(readJson(saved), saved).toEqual(after)
  return saved
}

describe('a document', () => {
  const written = `{
  // Ours
  "theme": "dark", // not the light one
  "odd":   [1,2,   3],
  /* servers */
  "mcp": {
    "a": { "type": "local" }, // first
    "b": {
      "type": "remote"
    }
  }
}
`
  const mcp = { a: { type: 'local' }, b: { type: 'remote' } }
  const all = { theme: 'dark', odd: [1, 2, 3], mcp }

  // Each row holds a name, the whole value after the edit, and the pieces of `written` that may
  // differ. An edit that touches anything else fails.
  test.each<[string, unknown, [old: string, now: string][]]>([
    ['another value', { ...all, theme: 'light' }, [['"dark"', '"light"']]],
    ['a new entry', { ...all, mcp: { ...mcp, c: 1 } }, [['    }\n  }\n', '    },\n    "c": 1\n  }\n']]],
    ['a value within an entry', { ...all, mcp: { ...mcp, a: { type: 'local', x: true } } }, [['"local" }', '"local", "x": true }']]],
    [
      'a record on one line',
      { ...all, mcp: { ...mcp, a: { type: 'local', x: { y: [1, 2] } } } },
      [['"local" }', '"local", "x": { "y": [1, 2] } }']],
    ],
    [
      'a record with a list of words',
      { ...all, mcp: { ...mcp, b: { type: 'remote', x: { y: ['a', 'b'] } } } },
      [['"remote"\n', '"remote",\n      "x": {\n        "y": ["a", "b"]\n      }\n']],
    ],
    ['an entry less', { ...all, mcp: { b: mcp.b } }, [['    "a": { "type": "local" }, // first\n', '']]],
    [
      'the last entry less',
      { ...all, mcp: { a: mcp.a } },
      [[' }, // first\n    "b": {\n      "type": "remote"\n    }\n', ' } // first\n']],
    ],
    ['a longer list', { ...all, odd: [0, 1, 2, 3] }, [['[1,2,   3]', '[0, 1,2,   3]']]],
    ['no entry at all', { ...all, mcp: {} }, [[written.slice(written.indexOf('{\n    "a"'), -3), '{}']]],
  ])('keeps everything else as it was written: %s', (_name, after, changes) => {
    // Only the first match is replaced, so an old piece must be long enough to be found in the
    // right place. The function keeps a "$" in the new piece from being read as a pattern.
    const expected = changes.reduce((text, [old, now]) => text.replace(old, () => now), written)
    expect(saveJson(written, after)).toBe(expected)
  })

  test('keeps its line ends, its indentation and its last comma', () => {
    // The comma behind 1 is already there, so "b" goes in after it and brings its own, which keeps
    // a last comma in the object.
    expect(saveJson('{\r\n\t"a": 1,\r\n}\r\n', { a: 1, b: { c: [] } })).toBe('{\r\n\t"a": 1,\r\n\t"b": {\r\n\t\t"c": []\r\n\t},\r\n}\r\n')
  })

  test('keeps comments that have nothing beside them', () => {
    // The steps start from an empty object because a text of comments alone holds no value, and
    // `readJson` would report that as an error.
    const steps = stepsBetween({}, { mcp: { a: 1 } })
    expect(editJson('// { "theme": "dark" }', steps)).toBe('// { "theme": "dark" }\n{\n  "mcp": {\n    "a": 1\n  }\n}\n')
  })

  test('holds what it should after any edit, however it is written', () => {
    let seed = 7
    // The fixed seed gives the same documents on each run, so a failure can be repeated. Products
    // stay below 2^53 and are therefore exact. The first draw is 7 * 48271 = 337897, and
    // `chance(3)` makes 1 of it.
    const chance = (count: number) => (seed = (seed * 48_271) % 2_147_483_647) % count
    const pick = <Item>(items: ArrayLike<Item>) => items[chance(items.length)]!
    const make = (depth: number): unknown => {
      // The last string looks like syntax, to catch an edit that takes signs within a string for
      // commas, comments or braces.
      if (depth === 0 || chance(3) === 0) return pick([1, 'x', null, true, ', // {'])
      const parts = Array.from({ length: chance(4) }, () => make(depth - 1))
      // Names may be drawn twice; the later part wins, so a record can have fewer entries than
      // there are parts.
      return chance(2) ? parts : Object.fromEntries(parts.map((part) => [pick('abcdef'), part]))
    }
    for (let round = 0; round < 2_000; round += 1) {
      // Commas and brackets are put into comments at line ends, where a plain search for a
      // separator would go astray. With an indent of 0 there are no line ends, and the text stays
      // on one line.
      const text = JSON.stringify({ a: make(3), b: make(3) }, null, pick([0, 2, '\t']))
        .replace(/,\n/g, () => pick([',\n', ', // ], }\n', ' /* { */ ,\n', ',\n\n// ,\n']))
        .replace(/([^\s,{[])\n(\s*[}\]])/g, (_whole, end: string, close: string) => end + pick(['', ',', ' // ,']) + '\n' + close)
      // One save has to remove "a", turn "b" into an unrelated value and add "c", so later steps
      // work on text that earlier ones have moved.
      saveJson(text, { b: make(3), c: make(3) })
    }
  })
})

describe('a definition', () => {
  const written = `---
# Who it is
description:   "Looks for holes"   # shown in lists
mode: subagent
permissions:
- { action: edit,  resource: "*", effect: deny }   # never
- action: shell
  resource: '*'
  effect: ask
ours: [1,   2]
---

Look for   holes.
`
  const path = 'agent.md'

  // A field set to undefined goes, and one that is not named stays. In the first row the old piece
  // takes in two of the three blanks before the value, so one blank is left, while those before
  // the comment stay.
  test.each<[string, Values, [old: string, now: string][]]>([
    ['another text', { description: 'Finds: holes' }, [['  "Looks for holes"', '"Finds: holes"']]],
    ['a text of two lines', { description: 'One\nTwo' }, [['  "Looks for holes"', '"One\\nTwo"']]],
    ['a field less', { description: undefined }, [['description:   "Looks for holes"   # shown in lists\n', '']]],
    ['a new field', { steps: 5 }, [['ours: [1,   2]\n', 'ours: [1,   2]\nsteps: 5\n']]],
    [
      'the same value',
      { mode: 'subagent', permissions: undefined },
      [[written.slice(written.indexOf('perm'), written.indexOf('ours')), '']],
    ],
  ])('keeps everything else as it was written: %s', (_name, fields, changes) => {
    const expected = changes.reduce((text, [old, now]) => text.replace(old, () => now), written)
    expect(changeDefinition(path, written, { fields })).toBe(expected)
  })

  test('keeps comments within a list that changes', () => {
    const { permissions } = parseDefinition(path, written).fields as { permissions: object[] }
    // The first entry is passed on as it was read; only `effect` of the second differs, so the
    // comment beside the first has to survive.
    const changed = changeDefinition(path, written, { fields: { permissions: [permissions[0], { ...permissions[1], effect: 'allow' }] } })
    expect(changed).toContain('# never')
    expect(parseDefinition(path, changed).fields.permissions).toMatchObject([{ effect: 'deny' }, { action: 'shell', effect: 'allow' }])
  })

  // These rows fix the edges: a file without fields gains dashes, line ends follow those present,
  // and dashes go once the last field does. A text that itself begins with dashes gets an empty
  // pair before it, or it would be read back as fields.
  test.each([
    ['', { fields: { a: 1 }, text: 'Text' }, '---\na: 1\n---\n\nText\n'],
    ['Only text\n', { fields: { a: 1 } }, '---\na: 1\n---\nOnly text\n'],
    ['---\r\na: 1\r\n---\r\nOld', { fields: { b: 'x' }, text: 'One\nTwo' }, '---\r\na: 1\r\nb: x\r\n---\r\nOne\r\nTwo\r\n'],
    ['---\na: 1\n---\n\nOne\r\nTwo\nThree\r\n', { text: 'One\nTwo\nFour' }, '---\na: 1\n---\n\nOne\r\nTwo\nFour\r\n'],
    ['', { text: '---\nno: field\n---' }, '---\n---\n\n---\nno: field\n---\n'],
    ['---\na: 1\n---\n\nText\n', { text: '' }, '---\na: 1\n---\n'],
    ['---\na: 1\n---\n\nText\n', { fields: { a: undefined } }, 'Text\n'],
    ['---\nl:\n  - { a: 1 }\n---\n', { fields: { l: [{ a: 1 }, { a: 2 }] } }, '---\nl:\n  - { a: 1 }\n  - { a: 2 }\n---\n'],
  ])('%j with %j', (text, change, expected) => {
    expect(changeDefinition(path, text, change)).toBe(expected)
  })
})
