import { useUIStore } from '../shell/ui-store'
import { useReviewChoicesStore } from '../kit/diffs/review-choices-store'

/** Whether long lines are wrapped. Until somebody has chosen, they are on phones. */
export function useWrapsLines(): boolean {
  const chosen = useReviewChoicesStore((state) => state.wrapsLines)
  const isPhone = useUIStore((state) => state.isMobile)
  return chosen ?? isPhone
}
