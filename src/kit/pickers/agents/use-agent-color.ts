/*
 * Hands views the agent colours for the current theme and agents, and renders them again when
 * either changes.
 */
import { useConfigStore } from '../../../config/config-store'
import { selectCurrentTheme, useThemeStore } from '../../../theme/theme-store'
import { createAgentColorResolver } from './agent-colors'

type Resolver = ReturnType<typeof createAgentColorResolver>

/** By theme, then by list of agents: all views share the work. */
const resolvers = new WeakMap<object, WeakMap<object, Resolver>>()

export function useAgentColor(): Resolver {
  return findResolver(
    useThemeStore(selectCurrentTheme),
    useConfigStore((state) => state.agents),
  )
}

function findResolver(...[theme, agents]: Parameters<typeof createAgentColorResolver>): Resolver {
  // The maps go by identity, so a replaced theme or list gets a new resolver. Being weak, they
  // don't keep the old ones in memory.
  const byAgents = resolvers.get(theme) ?? new WeakMap<object, Resolver>()
  const resolver = byAgents.get(agents) ?? createAgentColorResolver(theme, agents)
  resolvers.set(theme, byAgents.set(agents, resolver))
  return resolver
}
