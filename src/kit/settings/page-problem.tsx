import { Icon } from '../../ui/icons/icon'
import { TryAgainButton } from '../../ui/load-failure'

/** On top of a page: what it shows could not be loaded, or what was changed on it could not be saved. */
export function PageProblem({ text, onRetry }: { text: string; onRetry: () => unknown }) {
  return (
    <div
      role="alert"
      className="mb-6 flex flex-wrap items-center gap-x-3 gap-y-2 rounded-lg border border-error-border bg-error-background px-3.5 py-2.5 text-ui"
    >
      <Icon name="error-warning" className="size-4 text-error" />
      <p className="min-w-0 flex-[1_1_14rem] wrap-anywhere">{text}</p>
      <TryAgainButton onClick={onRetry} />
    </div>
  )
}
