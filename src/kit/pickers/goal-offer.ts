import { useSmallModelAvailability } from '../../config/models/small-model-availability'
import { useUIStore } from '../../shell/ui-store'

/** Whether a session that begins in the folder can go on until a goal is reached. `hasJudge`: there is a small model that looks at that. */
export function useGoalOffer(directory: string | null, isMeant = true): { isOffered: boolean; hasJudge: boolean } {
  const isOffered = useUIStore((state) => state.sessionGoalEnabled) && isMeant
  const hasJudge = useSmallModelAvailability(directory, isOffered) !== 'unavailable'
  return { isOffered, hasJudge }
}

/** What a new goal may use, in tokens; null: as much as it needs. */
export function usualBudget(): number | null {
  const { sessionGoalDefaultBudgetEnabled, sessionGoalDefaultBudget } = useUIStore.getState()
  return sessionGoalDefaultBudgetEnabled ? sessionGoalDefaultBudget : null
}
