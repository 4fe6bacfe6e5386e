/*
 * Turns what is known of a server into a tone and a label, drawn as a pill or as a dot. Both go
 * through `stateOf`, so they can't disagree. Policy is looked at first, then whether the server is
 * enabled, then the reported status, and last whether asking failed.
 */
import type { McpServerStatus } from '../../../config/catalogues/mcp-status-store'
import { useI18n } from '../../../i18n/i18n-provider'
import type { TranslationKey } from '../../../i18n/translate'
import { StatusBadge, type StatusTone } from '../../../ui/badges'
import { StatusDot } from '../kit/lists/status-dot'

type Shown = { tone: StatusTone; label: TranslationKey }

/**
 * The keys are the status words as reported. A word that isn't listed finds nothing here and ends
 * as `unread` or `unknown`.
 */
const states: Partial<Record<string, Shown>> = {
  connected: { tone: 'success', label: 'settings.mcp.page.status.label.connected' },
  failed: { tone: 'error', label: 'settings.mcp.page.status.label.failed' },
  needs_auth: { tone: 'warning', label: 'settings.mcp.page.status.label.needsAuth' },
  pending: { tone: 'neutral', label: 'settings.mcp.grid.status.pending' },
  disabled: { tone: 'neutral', label: 'settings.mcp.grid.status.disabled' },
}

const forbidden: Shown = { tone: 'warning', label: 'settings.mcp.grid.status.blockedByPolicy' }
const unknown: Shown = { tone: 'neutral', label: 'settings.mcp.page.status.unknown' }
const unread: Shown = { tone: 'warning', label: 'settings.mcp.page.status.unread' }

/** `status`: as OpenCode tells it; left out when it doesn't know the server. `hasFailed`: it couldn't be asked. */
type McpStatusProps = { status: McpServerStatus | undefined; isEnabled: boolean; isForbidden?: boolean; hasFailed: boolean }

function stateOf({ status, isEnabled, isForbidden, hasFailed }: McpStatusProps): Shown {
  if (isForbidden) return forbidden
  // A disabled server shows as disabled whatever is reported. An enabled one reported as
  // `connected` shows that even when `hasFailed` is set; without a status, the same flag makes it
  // `unread` instead of `unknown`.
  return (isEnabled ? states[status?.status.status ?? ''] : states.disabled) ?? (hasFailed ? unread : unknown)
}

export function McpStatusPill(props: McpStatusProps) {
  const { t } = useI18n()
  const { tone, label } = stateOf(props)
  return <StatusBadge tone={tone}>{t(label)}</StatusBadge>
}

/** The status as a dot, for the rows of a list. */
export function McpStatusDot(props: McpStatusProps) {
  const { t } = useI18n()
  const { tone, label } = stateOf(props)
  return <StatusDot tone={tone} label={t(label)} />
}
