import type { SpaceEntry } from '../../contract/spaces'
import { translateNow } from '../../i18n/translate-now'

/** Why a space can't be reached, and what brings it back. */
export function explainUnreachable({ machine, failure }: SpaceEntry): string {
  const reason = failure?.code === 'place_not_found' ? 'machineRemoved' : machine ? 'unreachableMachine' : 'unreachable'
  return translateNow(`spaces.state.${reason}`, { machine: machine ?? '' })
}
