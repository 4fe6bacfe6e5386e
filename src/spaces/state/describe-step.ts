import type { SpaceEntry } from '../../contract/spaces'
import { translateNow } from '../../i18n/translate-now'

/** What is being done for a space that is being made. */
export function describeStep(step: SpaceEntry['step']): string {
  return translateNow(`spaces.state.${step === 'create' || step === 'copy' || step === 'start' ? step : 'image'}`)
}
