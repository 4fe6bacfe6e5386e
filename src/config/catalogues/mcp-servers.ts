import type { McpRecord } from '../../contract/config'
import { definedOnly } from '../../lib/defined-only'
import type { ConfigRecord } from '../../runtime/opencode/conversion/convert-records'
import type { ForProject } from './for-project'

// MCP servers as configuration files hold them, and as a form edits them.

export type McpServerConfig = Omit<McpRecord, 'oauth'> & {
  name: string
  isForbidden?: true
  /** Empty: on, with nothing set. */
  oauth?: false | McpOAuth
}

type McpOAuth = {
  client_id?: string
  client_secret?: string
  scope?: string
  redirect_uri?: string
  auth_server_metadata_url?: string
  callback_port?: number
}
type McpTimeout = NonNullable<McpRecord['timeout']>

export type KeyValueEntry = { key: string; value: string }

/** Numbers are texts here, as the user types them. */
export type McpServerDraft = ForProject & {
  name: string
  scope: 'user' | 'project'
  type: 'local' | 'remote'
  command: string[]
  url: string
  environment: KeyValueEntry[]
  headers: KeyValueEntry[]
  oauthEnabled: boolean
  oauthClientId: string
  oauthClientSecret: string
  oauthScope: string
  oauthRedirectUri: string
  oauthCallbackPort: string
  oauthAuthServerMetadataUrl: string
  timeoutStartup: string
  timeoutCatalog: string
  timeoutExecution: string
  codemode: 'default' | 'on' | 'off'
  disabled: boolean
  /** "legacy" or one of `mcpProtocols`. */
  protocol: string
}

type OpenCodeServer = NonNullable<NonNullable<ConfigRecord['mcp']>['servers']>[string]

/** What else a server can be spoken to in. OpenCode passes over a server with any other word. */
export const mcpProtocols = ['auto', '2026-07-28'] as const satisfies readonly OpenCodeServer['protocol'][]

/** Some files name older revisions, which are all spoken by "legacy". */
export function readMcpProtocol(written: unknown): 'legacy' | (typeof mcpProtocols)[number] {
  return mcpProtocols.find((protocol) => protocol === written) ?? 'legacy'
}

/** What a write sends; fields that the draft lacks are left out. */
export function buildMcpServerConfig(draft: Partial<McpServerDraft>): Partial<Omit<McpServerConfig, 'name'>> {
  const { scope, type, command, url, environment, headers, codemode, disabled, protocol } = draft
  return definedOnly({
    scope,
    type,
    command: type === 'local' || command ? (command ?? []).filter((word) => word.trim()) : undefined,
    url: type === 'remote' || url ? (url ?? '').trim() : undefined,
    environment: environment && toRecord(environment),
    headers: headers && toRecord(headers),
    oauth: buildOAuth(draft),
    timeout: buildTimeout(draft),
    codemode: codemode && (codemode === 'default' ? null : codemode === 'on'),
    disabled,
    protocol: protocol && (protocol === 'legacy' ? null : protocol),
  })
}

/** Rows without a name are rows that the user has not filled in; values count as they are typed. */
function toRecord(entries: readonly KeyValueEntry[]): Record<string, string> {
  return Object.fromEntries(entries.map(({ key, value }) => [key.trim(), value]).filter(([key]) => key))
}

function buildOAuth(draft: Partial<McpServerDraft>): McpServerConfig['oauth'] {
  const { oauthEnabled, oauthCallbackPort: port } = draft
  const texts = {
    client_id: draft.oauthClientId,
    client_secret: draft.oauthClientSecret,
    scope: draft.oauthScope,
    redirect_uri: draft.oauthRedirectUri,
    auth_server_metadata_url: draft.oauthAuthServerMetadataUrl,
  }
  if ([oauthEnabled, port, ...Object.values(texts)].every((field) => field === undefined)) return undefined
  if (oauthEnabled === false) return false
  const given = Object.entries(texts).filter(([, text]) => text?.trim())
  const oauth: McpOAuth = definedOnly({ ...Object.fromEntries(given), callback_port: readNumber(port) })
  return oauthEnabled || Object.keys(oauth).length > 0 ? oauth : false
}

function buildTimeout({ type, timeoutStartup, timeoutCatalog, timeoutExecution }: Partial<McpServerDraft>): McpServerConfig['timeout'] {
  if ([timeoutStartup, timeoutCatalog, timeoutExecution].every((field) => field === undefined)) return undefined
  const timeout: McpTimeout = definedOnly({
    // Nothing is started there.
    startup: type === 'remote' ? undefined : readNumber(timeoutStartup),
    catalog: readNumber(timeoutCatalog),
    execution: readNumber(timeoutExecution),
  })
  return Object.keys(timeout).length > 0 ? timeout : null
}

/** Whole numbers from 1. */
function readNumber(text: string | undefined): number | undefined {
  return text && /^\s*\d+\s*$/.test(text) ? Number(text) || undefined : undefined
}
