import { lateView } from '../../../ui/late-view'

// What the button of the context panel tells. Its figures come later than the button.

const loadFigures = () => import('../../../usage/context/rail-figures')
const ContextUsageArc = lateView(() => loadFigures().then((module) => module.ContextUsageArc))

export const ContextUsageTooltipLines = lateView(() => loadFigures().then((module) => module.ContextUsageTooltipLines))

/** How full the context of the session on screen is, as a ring that closes. */
export function ContextUsageRing({ className }: { className?: string }) {
  return (
    <svg aria-hidden="true" viewBox="0 0 24 24" fill="none" stroke="currentColor" strokeWidth="3" className={className}>
      <circle cx="12" cy="12" r="9" opacity="0.3" />
      <ContextUsageArc />
    </svg>
  )
}
