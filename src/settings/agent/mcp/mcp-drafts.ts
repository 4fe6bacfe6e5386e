import { type KeyValueEntry, type McpServerConfig, type McpServerDraft, readMcpProtocol } from '../../../config/catalogues/mcp-servers'

const mcpOauthDefaults = {
  oauthEnabled: true,
  oauthClientId: '',
  oauthClientSecret: '',
  oauthScope: '',
  oauthRedirectUri: '',
  oauthCallbackPort: '',
} satisfies Partial<McpServerDraft>

export function newMcpDraft(name: string): McpServerDraft {
  return {
    ...mcpOauthDefaults,
    name,
    scope: 'user',
    type: 'local',
    command: [],
    url: '',
    environment: [],
    headers: [],
    oauthAuthServerMetadataUrl: '',
    timeoutStartup: '',
    timeoutCatalog: '',
    timeoutExecution: '',
    codemode: 'default',
    disabled: false,
    protocol: 'legacy',
  }
}

const toEntries = (record: Readonly<Record<string, string>> = {}): KeyValueEntry[] =>
  Object.entries(record).map(([key, value]) => ({ key, value }))
const toText = (value: unknown) => (value === undefined || value === null ? '' : String(value))

/** A server of the configuration as the form edits it. */
export function readMcpDraft(server: McpServerConfig): McpServerDraft {
  const { name, scope, type, command = [], url = '', environment, headers, timeout, codemode, disabled = false, protocol } = server
  const oauth = server.oauth || {}
  const isRemote = type === 'remote'
  return {
    name,
    scope,
    type,
    disabled,
    command: isRemote ? [] : command,
    url: isRemote ? url : '',
    environment: toEntries(environment),
    headers: isRemote ? toEntries(headers) : [],
    // Only false means off.
    oauthEnabled: server.oauth !== false,
    oauthClientId: toText(oauth.client_id),
    oauthClientSecret: toText(oauth.client_secret),
    oauthScope: toText(oauth.scope),
    oauthRedirectUri: toText(oauth.redirect_uri),
    oauthCallbackPort: toText(oauth.callback_port),
    oauthAuthServerMetadataUrl: toText(oauth.auth_server_metadata_url),
    timeoutStartup: toText(timeout?.startup),
    timeoutCatalog: toText(timeout?.catalog),
    timeoutExecution: toText(timeout?.execution),
    codemode: codemode === true ? 'on' : codemode === false ? 'off' : 'default',
    protocol: readMcpProtocol(protocol),
  }
}
