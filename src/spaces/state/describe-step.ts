import type { SpaceEntry, SpaceSetup } from '../../contract/spaces'
import { translateNow } from '../../i18n/translate-now'

/** What is being done for a space that is being made. */
export function describeStep(step: SpaceEntry['step']): string {
  return translateNow(`spaces.state.${step === 'create' || step === 'copy' || step === 'start' ? step : 'image'}`)
}

/** Null: none of its setup commands is due. */
export function describeSetup(setup: SpaceSetup | null): string | null {
  if (setup?.state === 'queued') return translateNow('spaces.state.setupQueued')
  if (setup?.state !== 'running') return null
  const { index, total, command } = setup
  return translateNow('spaces.state.setupRunning', { current: index + 1, total, command })
}
