import type { ReactNode } from 'react'
import { Icon } from '../../ui/icons/icon'
import { Spinner } from '../../ui/spinner'

type NoticeProps = { title?: string; isBusy?: boolean; action?: ReactNode; children: ReactNode }

/** In place of a repository. */
export function Notice({ title, isBusy = false, action, children }: NoticeProps) {
  return (
    <div role={isBusy ? 'status' : undefined} className="flex h-full flex-col items-center justify-center gap-2 p-6 text-center text-muted-foreground">
      {isBusy ? <Spinner /> : <Icon name="git-branch" className="size-5" />}
      {title && <h2 className="font-medium text-foreground">{title}</h2>}
      <p className="max-w-full">{children}</p>
      {action}
    </div>
  )
}
