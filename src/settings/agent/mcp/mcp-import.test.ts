/*
 * Pins down how a pasted server configuration becomes the fields of the form, and how a typed
 * command line is cut into words. The configurations go through `parseMcpServerImport`, and only
 * the fields that matter to a case are compared. Failures are compared as English sentences, so
 * that the reason, its parameters and its translation are checked together.
 */
import { expect, test } from 'vitest'
import { english } from '../../../i18n/en'
import { translate } from '../../../i18n/translate'
import { splitCommandLine } from './command-line'
import { parseMcpServerImport } from './mcp-import'

test.each([
  ['a tool’s file', '{ "mcpServers": { "git hub": { "command": "npx", "args": ["-y", "server"], "env": { "TOKEN": "a", "LEVEL": 3 } } } }'],
  [
    'OpenCode’s own',
    '{ "mcp": { "servers": { "git-hub": { "type": "local", "command": ["npx", "-y", "server"], "environment": { "TOKEN": "a", "LEVEL": 3 } } } } }',
  ],
  [
    'a part of a file, with a comment',
    '"git-hub": {\n  // the usual one\n  "command": "npx -y server", "env": { "TOKEN": "a", "LEVEL": "3" },\n},',
  ],
])('a local server is read from %s', (_form, text) => {
  // "git hub" becomes "git-hub" and the number 3 the text "3", so that all three forms end alike.
  // The last one relies on braces being added, on the comment and the closing comma being allowed,
  // and on the command being split.
  expect(parseMcpServerImport(text)).toMatchObject({
    ok: true,
    name: 'git-hub',
    fields: {
      type: 'local',
      command: ['npx', '-y', 'server'],
      environment: [
        { key: 'TOKEN', value: 'a' },
        { key: 'LEVEL', value: '3' },
      ],
    },
  })
})

test('a variable called "url" makes no remote server', () => {
  expect(parseMcpServerImport('{ "command": "npx", "env": { "url": "https://a.example" } }')).toMatchObject({
    ok: true,
    fields: { type: 'local', command: ['npx'], environment: [{ key: 'url', value: 'https://a.example' }] },
  })
})

test('a remote server signs in unless that is switched off', () => {
  const read = (more: string) =>
    parseMcpServerImport(`{ "type": "http", "url": " https://a.example/mcp ", "headers": { "X": "1" }${more} }`)
  const remote = { type: 'remote', url: 'https://a.example/mcp', command: [], headers: [{ key: 'X', value: '1' }] }
  expect(read('')).toMatchObject({ name: undefined, fields: { ...remote, oauthEnabled: true } })
  // The two spellings of the OAuth keys may be mixed: `clientId` and `callback_port` are both
  // found.
  expect(read(', "oauth": { "clientId": "me", "callback_port": 80 }')).toMatchObject({
    fields: { oauthClientId: 'me', oauthCallbackPort: '80' },
  })
  expect(read(', "oauth": false, "enabled": false')).toMatchObject({ fields: { oauthEnabled: false, disabled: true } })
})

// Columns count from 1 in the text as it was pasted: in the fourth case "args" begins at the 23rd
// character, though the parser sees an added brace before it.
test.each([
  [' ', 'No JSON content provided'],
  ['[]', 'Expected a JSON object, not an array or primitive'],
  ['{\n  "mcpServers": {\n    "a" { "command": "x" }\n  }\n}', 'Line 3, column 9: a colon is missing.'],
  ['"a": { "command": "x" "args": [] }', 'Line 1, column 23: a comma is missing.'],
  ['{ "mcpServers": {} }', 'mcpServers object is empty'],
  ['{ "mcp": { "a": {}, "b": {} } }', 'Paste one server at a time. Found 2 servers in mcp'],
  ['{ "mcpServers": { "a": 1 } }', 'Server entry in mcpServers is not a valid object'],
  ['{ "theme": "dark" }', 'No recognizable MCP server configuration found in JSON'],
])('what is wrong with %j', (text, expected) => {
  const result = parseMcpServerImport(text)
  if (result.ok) throw new Error('It was read.')
  expect(translate(english, result.problem.key, result.problem.params)).toBe(expected)
})

// Quotes vanish where they group words and stay inside quotes of the other kind. A backslash ties
// a space to its word but is kept in a Windows path, and a lone apostrophe is plain text.
test.each([
  [`npx -y "a b" 'c "d"' e\\ f`, ['npx', '-y', 'a b', 'c "d"', 'e f']],
  [String.raw`C:\tools\run.exe --name="x y" it's`, [String.raw`C:\tools\run.exe`, '--name=x y', "it's"]],
])('%s', (line, words) => {
  expect(splitCommandLine(line)).toEqual(words)
})
