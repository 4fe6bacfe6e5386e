import { useUIStore } from '../../shell/ui-store'
import { StarterRow } from './starter-row'

/** Ways to begin a session with one click. */
export function DraftStarters({ className }: { className?: string }) {
  const isVisible = useUIStore((state) => state.draftStartersVisible)
  return (
    isVisible && (
      <div className={className}>
        <StarterRow />
      </div>
    )
  )
}
