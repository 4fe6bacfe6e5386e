import type { AgentRecord } from '../../../runtime/opencode/records'

export type PermissionSummary = 'allow' | 'deny' | 'ask' | 'custom'

/** What an agent may do with one action, in a word. Later rules overrule earlier ones. */
export function summarizePermission(rules: AgentRecord['permissions'], action: string): PermissionSummary {
  const own = rules.filter((rule) => rule.action === action || (rule.action === '*' && rule.resource === '*'))
  const last = own.at(-1)
  return !last ? 'ask' : last.resource === '*' ? last.effect : 'custom'
}

/** Not so an agent that only plans, though it may write its plans down. */
export function mayChangeFiles({ permissions }: AgentRecord): boolean {
  const concernsAll = ({ action, resource }: AgentRecord['permissions'][number]) => ['edit', '*'].includes(action) && resource === '*'
  return permissions.findLast(concernsAll)?.effect !== 'deny'
}
