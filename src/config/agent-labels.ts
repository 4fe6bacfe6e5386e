import { translateNow } from '../i18n/translate-now'
import { capitalize } from '../lib/capitalize'
import type { AgentRecord } from '../runtime/opencode/records'

type Agent = Pick<AgentRecord, 'name'> & { mode?: AgentRecord['mode'] | null }

/** Agents that the user talks to; the others work for these. */
export function isPrimaryAgentMode(mode: string | null | undefined): boolean {
  return mode == null || mode === 'primary' || mode === 'all'
}

export function selectPrimaryAgents<Listed extends Agent>(agents: readonly Listed[]): Listed[] {
  return agents.filter((agent) => isPrimaryAgentMode(agent.mode))
}

/** The agent's name as the composer shows it; without one that of the agent a new session would begin with. */
export function formatAgentLabel(agents: readonly Agent[], currentAgentName: string | null | undefined): string {
  if (currentAgentName) return capitalize(currentAgentName)
  const primary = selectPrimaryAgents(agents)
  const first = primary.find((agent) => agent.name === 'build') ?? primary[0] ?? agents[0]
  return first ? capitalize(first.name) : translateNow('chat.modelControls.selectAgent')
}

export function formatVariantLabel(variant: string | null | undefined): string {
  const name = variant?.trim()
  return name ? capitalize(name) : translateNow('chat.modelControls.default')
}
