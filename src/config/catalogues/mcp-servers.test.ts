/*
 * Runs partial form drafts of an MCP server through `buildMcpServerConfig` and compares the fields
 * that a write would carry. Each row holds a title, a draft and the expected result.
 */
import { expect, test } from 'vitest'
import { buildMcpServerConfig } from './mcp-servers'

// A port typed as "8080" comes out as the number 8080. Of the three times, "9" falls away because
// a remote server has no start-up and "x" because it is no number, which leaves `catalog: 5`.
test.each([
  ['a local server', { type: 'local', command: ['npx', ' ', '-y', 'a b'], url: '' }, { type: 'local', command: ['npx', '-y', 'a b'] }],
  ['a remote server', { type: 'remote', url: ' https://mcp.test ' }, { type: 'remote', url: 'https://mcp.test' }],
  [
    'names without blanks and values as typed',
    {
      environment: [
        { key: ' TOKEN ', value: ' a=b ' },
        { key: '', value: 'x' },
      ],
      headers: [],
    },
    { environment: { TOKEN: ' a=b ' }, headers: {} },
  ],
  ['OAuth with nothing set', { oauthEnabled: true, oauthClientId: ' ' }, { oauth: {} }],
  ['OAuth that is off', { oauthEnabled: false, oauthClientId: 'me' }, { oauth: false }],
  ['OAuth as far as it is set', { oauthScope: 'read', oauthCallbackPort: '8080' }, { oauth: { scope: 'read', callback_port: 8080 } }],
  [
    'no start-up time for a remote server',
    { type: 'remote', url: 'u', timeoutStartup: '9', timeoutCatalog: '5', timeoutExecution: 'x' },
    { type: 'remote', url: 'u', timeout: { catalog: 5 } },
  ],
  ['the usual times', { timeoutStartup: '', timeoutCatalog: '' }, { timeout: null }],
  ['switches', { codemode: 'off', protocol: 'legacy', disabled: false }, { codemode: false, protocol: null, disabled: false }],
  ['defaults', { codemode: 'default', protocol: 'auto' }, { codemode: null, protocol: 'auto' }],
] as const)('a draft becomes %s', (_, draft, expected) => {
  // `toEqual` passes over undefined values, so a field that is left out and one set to undefined
  // look alike here.
  expect(buildMcpServerConfig(draft as object)).toEqual(expected)
})
