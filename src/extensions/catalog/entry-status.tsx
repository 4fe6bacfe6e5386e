import type { McpServerStatus } from '../../config/catalogues/mcp-status-store'
import { useI18n } from '../../i18n/i18n-provider'
import { McpStatusPill } from '../../settings/agent/mcp/mcp-status'
import { StatusBadge } from '../../ui/badges'
import type { EntryState } from './entry-state'

/** How the user's MCP servers do. */
export type StatusOfServers = { statusOf(name: string): McpServerStatus | undefined; statusError: string | null }

/** What there is of an entry, in a word. A server says more: it may want a sign-in. */
export function EntryStatus({ state, servers: { statusOf, statusError } }: { state: EntryState; servers: StatusOfServers }) {
  const { t } = useI18n()
  const { kind, parts } = state
  if (kind === 'partly' || kind === 'taken') return <StatusBadge>{t(`integrationsCatalog.status.${kind}`)}</StatusBadge>
  if (kind !== 'installed') return null
  const server = parts.flatMap(({ found }) => (found && found !== 'taken' && found.kind === 'mcp' ? [found.server] : []))[0]
  if (server)
    return (
      <McpStatusPill
        status={statusOf(server.name)}
        isEnabled={!server.disabled}
        isForbidden={server.isForbidden}
        hasFailed={statusError !== null}
      />
    )
  return <StatusBadge tone="success">{t('integrationsCatalog.status.installed')}</StatusBadge>
}
