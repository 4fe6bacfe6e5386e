/*
 * Checks that saving leaves configuration files as they were written, apart from what was changed.
 * Each test puts files into a room of its own, reads the servers over the API, takes them through
 * `readMcpDraft` and `buildMcpServerConfig` and sends the result back. What counts is the exact
 * text of the files afterwards, not just its meaning.
 */
import { afterEach, beforeEach, expect, test } from 'vitest'
import { openTestRoom, type TestRoom } from '../../../../server/config/test-room'
import { buildMcpServerConfig, type McpServerConfig } from '../../../config/catalogues/mcp-servers'
import { readMcpDraft } from './mcp-drafts'

// The form of an MCP server with real configuration files: read, changed and saved as the application does it.

let room: TestRoom
// `void` keeps the room from being the hook's return value, since Vitest runs a function returned
// here as cleanup.
beforeEach(() => void (room = openTestRoom()))
afterEach(() => room.close())

const user = 'config/opencode/opencode.json'
const project = 'project/opencode.jsonc'

/**
 * Holds what a careless rewrite would lose: comments, closing commas, spaces around a value, a key
 * like `pool`, and a timeout beside the servers that isn't the server's own.
 */
const local = `{
  // Ours
  "mcp": {
    "timeout": { "catalog": 9 },
    "servers": {
      "files": {
        "type": "local",
        "command": ["npx", "-y", "files"], // new one every day
        "cwd": "/x",
        "environment": { "TOKEN": " a=b ", },
        "timeout": { "startup": 5, "execution": 1 },
        "protocol": "auto",
        "pool": true,
      },
    },
  },
}
`
const remote = (name: string, more = '') =>
  `{ "mcp": { "servers": { "${name}": { "type": "remote", "url": "https://a.test", "headers": {}, "oauth": {}${more} } } } }`

test.each<[name: string, files: Record<string, string>, changed: string]>([
  ['with comments', { [user]: local }, user],
  ['with Windows line ends', { [project]: local.replaceAll('\n', '\r\n') }, project],
  [
    'of which the project has one of the same name',
    { [user]: remote('files'), [project]: remote('files', ', "timeout": { "startup": 5, "execution": 1 }') },
    project,
  ],
])('servers %s change only where the form was changed', async (_name, files, changed) => {
  for (const [path, text] of Object.entries(files)) room.put(path, text)
  const save = async (change: object) => {
    const [server] = (await room.call('GET', '/api/config/mcp')).body as unknown as McpServerConfig[]
    // The name goes into the path of the request and not into the record.
    const { name, ...known } = server!
    const record = { ...known, ...buildMcpServerConfig({ ...readMcpDraft(server!), ...change }) }
    expect(await room.call('PATCH', `/api/config/mcp/${name}`, record)).toMatchObject({ status: 200 })
  }
  const readAll = () => Object.fromEntries(Object.keys(files).map((path) => [path, room.read(path)]))
  // Even a save without changes sends the whole record, and it must not alter a single character.
  await save({})
  expect(readAll()).toEqual(files)
  await save({ timeoutExecution: '7' })
  // Only the file named in `changed` may differ, and only in this number; the user's server of the
  // same name stays as it was.
  expect(readAll()).toEqual({ ...files, [changed]: files[changed]!.replace('"execution": 1', '"execution": 7') })
})

test('a server that is held to an older revision of the protocol is put right by the next change', async () => {
  room.put(user, remote('files', ', "protocol": "2025-06-18"'))
  const [server] = (await room.call('GET', '/api/config/mcp')).body as unknown as McpServerConfig[]
  await room.call('PATCH', '/api/config/mcp/files', { ...server, ...buildMcpServerConfig(readMcpDraft(server!)) })
  // No field was edited, yet the revision is gone from the file, whereas "auto" in the test above
  // stays.
  expect(room.read(user)).toBe(remote('files'))
})
