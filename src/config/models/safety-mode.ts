import type { ClassifierSource } from '../../contract/routing'
import { useUIStore } from '../../shell/ui-store'
import { useRoutingStore } from './routing-store'

type SafetyModeAvailability = {
  available: boolean
  /** Through which the classifier is reached. */
  source: ClassifierSource | null
  /** Where the user sets the classifier up. */
  openSettings(): void
}

/** Whether permission requests can be judged by the classifier. */
export function useSafetyModeAvailability(): SafetyModeAvailability {
  const source = useRoutingStore(({ available, classifier }) => (available ? (classifier?.effective ?? null) : null))
  return { available: source !== null, source, openSettings }
}

function openSettings(): void {
  useUIStore.getState().requestSettingsJump('routing', 'providers.classification')
}
