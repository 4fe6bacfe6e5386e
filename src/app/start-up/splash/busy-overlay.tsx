import { useBusyStore } from '../../../shell/busy-store'
import { AnimatedLogo } from '../../../ui/icons/animated-logo'

/** Covers the window while nothing in it can be used. */
export function BusyOverlay() {
  const isUpdating = useBusyStore((state) => state.isUpdating)
  if (!isUpdating) return null
  return (
    <div className="fixed inset-0 z-9999 flex items-center justify-center bg-background/90">
      <AnimatedLogo width={80} height={80} isAnimated />
    </div>
  )
}
