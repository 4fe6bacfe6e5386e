/*
 * Fills its container with a centred message: a spinner or an icon, an optional title, the text,
 * and an optional action below it.
 */
import type { ReactNode } from 'react'
import { Icon, type IconName } from '../../ui/icons/icon'
import { Spinner } from '../../ui/spinner'

type NoticeProps = { icon?: IconName; title?: string; isBusy?: boolean; action?: ReactNode; children: ReactNode }

/** In place of a repository. */
export function Notice({ icon = 'git-branch', title, isBusy = false, action, children }: NoticeProps) {
  // Being busy wins over an icon that was passed, and only then is the message announced as a
  // status.
  return (
    <div role={isBusy ? 'status' : undefined} className="flex h-full flex-col items-center justify-center gap-2 p-6 text-center text-muted-foreground">
      {isBusy ? <Spinner /> : <Icon name={icon} className="size-5" />}
      {title && <h2 className="font-medium text-foreground">{title}</h2>}
      <p className="max-w-full">{children}</p>
      {action}
    </div>
  )
}
