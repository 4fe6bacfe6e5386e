import { useEffect, useState } from 'react'
import type { WalkthroughStage } from '../../contract/walkthroughs'

export const shownStages = ['collecting', 'asking', 'assembling'] as const

/** In milliseconds: each step shows for at least as long, however quickly the server passes it. */
const shortestStep = 450

/** The number of the step that is shown as under way; all of them when the last one is done, null when there is nothing to show. */
export function useStageProgress(stage: WalkthroughStage | null, isGenerating: boolean): number | null {
  const [shown, setShown] = useState<number | null>(null)
  const reached =
    stage === 'retrying'
      ? 1
      : Math.max(
          0,
          shownStages.findIndex((known) => known === stage),
        )
  const target = isGenerating ? reached : shown === null ? null : shownStages.length
  // Another one has begun.
  if (isGenerating && (shown === null || shown > reached)) setShown(reached)
  useEffect(() => {
    if (shown === null || target === null) return
    const isOver = shown === shownStages.length
    if (shown === target && !isOver) return
    const timer = setTimeout(() => setShown(isOver ? null : shown + 1), shortestStep)
    return () => clearTimeout(timer)
  }, [shown, target])
  return shown
}
