import type { ReactNode } from 'react'
import { useI18n } from '../i18n/i18n-provider'
import { Button, type ButtonSize } from './button'
import { Placeholder } from './placeholder'

type TryAgainButtonProps = { onClick: () => unknown; size?: ButtonSize }

export function TryAgainButton({ onClick, size = 'sm' }: TryAgainButtonProps) {
  const { t } = useI18n()
  return (
    <Button variant="outline" size={size} onClick={() => void onClick()}>
      {t('common.tryAgain')}
    </Button>
  )
}

type LoadFailureProps = {
  title: ReactNode
  onTryAgain: () => unknown
  className?: string
  /** Why it failed. */
  children?: ReactNode
}

/** In place of a view or a list that could not be loaded. */
export function LoadFailure({ onTryAgain, ...props }: LoadFailureProps) {
  return <Placeholder isFailure action={<TryAgainButton onClick={onTryAgain} />} {...props} />
}

/** The same in a line: in a dialog, or in a list that has other rows. */
export function FailureLine({ onTryAgain, className = '', children }: Omit<LoadFailureProps, 'title'>) {
  return (
    <div role="alert" className={`flex flex-wrap items-center gap-x-3 gap-y-2 ${className}`}>
      <p className="min-w-0 flex-[1_1_12rem] wrap-anywhere text-error">{children}</p>
      <TryAgainButton onClick={onTryAgain} />
    </div>
  )
}
