import { useUIStore } from '../../shell/ui-store'

/** In tokens, for a new goal; null: it has no limit. */
export function usualBudget(): number | null {
  const { sessionGoalDefaultBudgetEnabled, sessionGoalDefaultBudget } = useUIStore.getState()
  return sessionGoalDefaultBudgetEnabled ? sessionGoalDefaultBudget : null
}
