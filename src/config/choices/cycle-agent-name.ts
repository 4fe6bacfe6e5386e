import type { AgentRecord } from '../../runtime/opencode/records'
import { selectPrimaryAgents } from '../agent-labels'

/** The agent that the shortcut goes to: among the favourites when there are any. Null: there is no other. */
export function cycleAgentName(
  agents: readonly { name: string; mode?: AgentRecord['mode'] | null }[],
  currentName: string | null | undefined,
  direction: 1 | -1 = 1,
  favouriteNames: readonly string[] = [],
): string | null {
  const names = selectPrimaryAgents(agents).map(({ name }) => name)
  const favourites = names.filter((name) => favouriteNames.includes(name))
  const candidates = favourites.length > 0 ? favourites : names
  const index = candidates.indexOf(currentName ?? '')
  if (index < 0 && favourites.length > 0) return favourites.at(direction === 1 ? 0 : -1) ?? null
  if (candidates.length <= 1) return null
  return candidates[(Math.max(index, 0) + direction + candidates.length) % candidates.length] ?? null
}
