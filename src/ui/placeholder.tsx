import type { ReactNode } from 'react'
import { mergeClassNames } from './class-names'
import { Icon, type IconName } from './icons/icon'
import { Spinner } from './spinner'

type PlaceholderProps = {
  /** Left out: none, or the one of a failure. */
  icon?: IconName
  title?: ReactNode
  /** The content is still on its way. Shows only when that takes long. */
  isBusy?: boolean
  /** Something went wrong, which is read out at once. */
  isFailure?: boolean
  /** What to do about it. */
  action?: ReactNode
  className?: string
  children?: ReactNode
}

/** In the middle of a view or a list, in place of what isn't there: nothing yet, still on its way, or failed. */
export function Placeholder({ icon, title, isBusy = false, isFailure = false, action, className, children }: PlaceholderProps) {
  const shownIcon = icon ?? (isFailure ? 'error-warning' : undefined)
  return (
    <div
      role={isFailure ? 'alert' : isBusy ? 'status' : undefined}
      className={mergeClassNames(
        'flex size-full min-h-0 flex-col items-center justify-center gap-1.5 p-6 text-center text-balance text-muted-foreground',
        isBusy && 'mv-after-a-while',
        className,
      )}
    >
      {isBusy ? <Spinner className="shrink-0" /> : shownIcon && <Icon name={shownIcon} className="mb-0.5 size-5 shrink-0" />}
      {title && <h2 className="font-medium text-foreground">{title}</h2>}
      {children && <div className="max-w-md min-w-0 wrap-anywhere">{children}</div>}
      {action && <div className="mt-2 flex flex-wrap justify-center gap-2">{action}</div>}
    </div>
  )
}
