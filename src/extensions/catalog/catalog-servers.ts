import type { McpServerConfig, McpServerDraft } from '../../config/catalogues/mcp-servers'
import type { McpServerStatus } from '../../config/catalogues/mcp-status-store'
import { parseUrl } from '../../lib/parse-url'
import { newMcpDraft } from '../../settings/agent/mcp/mcp-drafts'
import { pluginPackageName } from '../../settings/agent/plugins/plugin-names'
import type { CatalogEntry } from './catalog-entries'

/** What is there of an entry in the configuration. */
export type EntryState =
  | { kind: 'unknown' | 'absent' }
  | { kind: 'installed'; server: McpServerConfig; status: McpServerStatus | undefined; statusError: string | null }
  /** The user has another server of that name. */
  | { kind: 'taken' }

/** What was typed for an entry before it is installed. */
export type CatalogAnswers = { inputs: Readonly<Record<string, string>>; token: string }

export const noAnswers: CatalogAnswers = { inputs: {}, token: '' }

/** Puts what was typed in the place of its name in braces. */
export function fillCatalogTemplate(text: string, inputs: CatalogAnswers['inputs']): string {
  return text.replace(/\{([a-z][a-z\d]*)\}/gi, (place, id: string) => inputs[id]?.trim() || place)
}

/** Whether all is there that the server can't do without. */
export function catalogInputsComplete({ inputs = [], server }: CatalogEntry, answers: CatalogAnswers): boolean {
  const needsToken = server.token !== undefined && !server.token.isOptional
  return inputs.every(({ id }) => answers.inputs[id]?.trim()) && (!needsToken || answers.token.trim() !== '')
}

export function buildCatalogMcpForm({ id, server }: CatalogEntry, answers: CatalogAnswers): McpServerDraft {
  const form = newMcpDraft(id)
  // A key that was copied from a narrow page may have line breaks.
  const token = answers.token.replace(/\s+/g, '')
  if (server.type === 'remote') {
    const headers = token ? [{ key: 'Authorization', value: `Bearer ${token}` }] : []
    return { ...form, type: 'remote', url: fillCatalogTemplate(server.url, answers.inputs), headers }
  }
  const options = (server.options ?? []).map((option) => fillCatalogTemplate(option, answers.inputs))
  const environment = server.token && token ? [{ key: server.token.variable, value: token }] : []
  return { ...form, command: ['npx', '-y', `${server.package}@latest`, ...options], environment }
}

/** Whether this is the entry's server, however it was set up. Another one of the same name is the user's own. */
export function isServerOf({ id, server }: CatalogEntry, { name, type, url = '', command = [] }: McpServerConfig): boolean {
  if (name !== id || type !== server.type) return false
  if (server.type === 'remote') return parseUrl(url)?.host === new URL(server.url).host
  return command.some((word) => pluginPackageName(word) === server.package)
}
