import type { SpaceEntry } from '../../contract/spaces'
import type { SpaceAction } from './spaces-store'

/** In the order in which menus list them. */
export function allowedSpaceActions({ state, damage, failure }: SpaceEntry): SpaceAction[] {
  if (state === 'preparing') return []
  // A space that can't be reached comes back by itself, unless its machine was removed.
  if (state === 'unreachable') return failure?.code === 'place_not_found' ? ['remove'] : []
  if (state === 'exited') return ['start', 'remove']
  if (state !== 'running') return ['remove']
  return damage === null ? ['restart_opencode', 'restart', 'setup', 'stop', 'remove'] : ['stop', 'remove']
}
