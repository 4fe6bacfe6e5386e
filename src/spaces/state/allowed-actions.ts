import type { SpaceEntry } from '../../contract/spaces'
import type { SpaceAction } from './spaces-store'

/** In the order in which menus list them. */
export function allowedSpaceActions({ state, damage }: SpaceEntry): SpaceAction[] {
  if (state === 'preparing') return []
  if (state === 'exited') return ['start', 'remove']
  if (state !== 'running') return ['remove']
  return damage === null ? ['restart_opencode', 'restart', 'setup', 'stop', 'remove'] : ['stop', 'remove']
}
