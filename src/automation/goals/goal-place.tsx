import type { Composer } from '../../chat/composer/composer-types'
import { isVSCodeWebView } from '../../runtime/platform'
import { useUIStore } from '../../shell/ui-store'
import { lateView } from '../../ui/late-view'

const GoalButton = lateView(() => import('./goal-button').then((module) => module.GoalButton), { isInFirstPicture: true })

/** Where the goal's button will be in a composer's footer: it comes a moment after the others, which stay where they are. */
export function GoalPlace({ composer }: { composer: Composer }) {
  const isOn = useUIStore((state) => state.sessionGoalEnabled)
  if (!isOn || composer.target.side?.isActive || isVSCodeWebView()) return null
  return (
    <div className="mv-while-writing min-w-7 pointer-coarse:min-w-8">
      <GoalButton composer={composer} />
    </div>
  )
}
