import { useUIStore } from '../shell/ui-store'
import { useReviewChoicesStore } from '../kit/diffs/review-choices-store'
import { isProse } from '../lib/is-prose'

/** Whether long lines of these files are wrapped. Until somebody has chosen, those of prose are, and on phones all. */
export function useWrapsLines(files: readonly { path: string }[]): boolean {
  const chosen = useReviewChoicesStore((state) => state.wrapsLines)
  const isPhone = useUIStore((state) => state.isMobile)
  return chosen ?? (isPhone || (files.length > 0 && files.every(({ path }) => isProse(path))))
}
