import type { McpServerConfig, McpServerDraft } from '../../config/catalogues/mcp-servers'
import { parseUrl } from '../../lib/parse-url'
import { newMcpDraft } from '../../settings/agent/mcp/mcp-drafts'
import { pluginPackageName } from '../../settings/agent/plugins/plugin-names'
import type { CatalogEntry, CatalogServer } from './catalog-entry'

/** What was typed for an entry before it is installed. */
export type CatalogAnswers = { inputs: Readonly<Record<string, string>>; token: string }

export const noAnswers: CatalogAnswers = { inputs: {}, token: '' }

export function serverOf({ components }: CatalogEntry): CatalogServer | undefined {
  return components.find((component) => component.kind === 'mcp')
}

/** Puts what was typed in the place of its name in braces. */
export function fillCatalogTemplate(text: string, inputs: CatalogAnswers['inputs']): string {
  return text.replace(/\{([a-z][a-z\d]*)\}/gi, (place, id: string) => inputs[id]?.trim() || place)
}

/** Whether all is there that the server can't do without. */
export function catalogInputsComplete(entry: CatalogEntry, answers: CatalogAnswers): boolean {
  const token = serverOf(entry)?.token
  const needsToken = token !== undefined && !token.isOptional
  return (entry.inputs ?? []).every(({ id }) => answers.inputs[id]?.trim()) && (!needsToken || answers.token.trim() !== '')
}

export function buildCatalogMcpForm(id: string, server: CatalogServer, answers: CatalogAnswers): McpServerDraft {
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

/** Whether this is that server, however it was set up. Another one of the same name is the user's own. */
export function isServerOf(server: CatalogServer, { type, url = '', command = [] }: McpServerConfig): boolean {
  if (type !== server.type) return false
  if (server.type === 'remote') return parseUrl(url)?.host === new URL(server.url).host
  return command.some((word) => pluginPackageName(word) === server.package)
}
