import type { IntegrationMethod as PublishedMethod } from '@opencode-ai/client'
import { opencodeClient } from '../../../runtime/opencode/client'
import { runOpenCodeOperation } from '../../../runtime/opencode/errors'
import type { FormRequest } from '../../../runtime/opencode/records'

// What OpenCode can sign in to: model providers, search services and MCP servers. The published types lack what only some
// versions tell.

export type IntegrationField = FormRequest['fields'][number]

type ConnectionStatus = { type: 'ok' } | { type: 'reauth'; url?: string; message?: string }

export type IntegrationCredential = {
  type: 'credential'
  id: string
  /** The name of the account. */
  label: string
  method?: 'key' | 'oauth' | 'external'
  /** The one that OpenCode works with. */
  active?: boolean
  /** OpenCode has no use for it. */
  unused?: boolean
  status?: ConnectionStatus
}
export type IntegrationConnection = IntegrationCredential | { type: 'env'; name: string; status?: ConnectionStatus }

export type SignInMethod = { id: string; type: 'oauth' | 'external'; label: string; form?: readonly IntegrationField[] }
export type KeyMethod = { type: 'key'; label?: string; form?: readonly IntegrationField[] }
type OtherMethod = Extract<PublishedMethod, { type: 'env' | 'command' }>

export type IntegrationRecord = {
  id: string
  name: string
  metadata?: { websearch?: boolean; source?: string }
  methods: readonly (SignInMethod | KeyMethod | OtherMethod)[]
  connections: readonly IntegrationConnection[]
}

export async function listIntegrations(directory: string | null): Promise<readonly IntegrationRecord[]> {
  return (await runOpenCodeOperation('integration.list', () => opencodeClient.clientFor(directory).integration.list())).data
}

export async function readIntegration(integrationID: string, directory: string | null): Promise<IntegrationRecord | null> {
  const client = opencodeClient.clientFor(directory)
  return (await runOpenCodeOperation('integration.get', () => client.integration.get({ integrationID }))).data
}

export function isModelProvider({ id, metadata }: IntegrationRecord): boolean {
  return !metadata?.websearch && metadata?.source !== 'mcp' && !id.startsWith('mcp_')
}

export function credentialsOf(integration: IntegrationRecord | null | undefined): IntegrationCredential[] {
  return integration?.connections.filter((connection) => connection.type === 'credential') ?? []
}

export function findKeyMethod({ methods }: IntegrationRecord): KeyMethod | undefined {
  return methods.find((method) => method.type === 'key')
}

export function listSignInMethods({ methods }: IntegrationRecord): SignInMethod[] {
  return methods.filter((method): method is SignInMethod => method.type === 'oauth' || method.type === 'external')
}
