import { mergeClassNames } from './class-names'
import { Icon } from './icons/icon'

/** Says that something is on its way. Put words beside it, or a label on what it stands for: it has none of its own. */
export function Spinner({ className }: { className?: string }) {
  return <Icon name="loader-4" className={mergeClassNames('animate-spin', className)} />
}
