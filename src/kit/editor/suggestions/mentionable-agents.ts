import type { AgentRecord } from '../../../runtime/opencode/records'

/** The agents that can be called in for a part of the work. */
export function mentionableAgents<Agent extends Pick<AgentRecord, 'name' | 'mode' | 'hidden'>>(agents: readonly Agent[]): Agent[] {
  return agents.filter(({ hidden, mode }) => !hidden && mode && mode !== 'primary')
}
