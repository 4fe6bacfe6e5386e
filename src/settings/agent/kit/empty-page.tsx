import type { ReactNode } from 'react'
import { Icon, type IconName } from '../../../ui/icons/icon'

type EmptyPageProps = { icon: IconName; title: string; description?: string; children?: ReactNode }

/** Beside a list from which nothing is chosen, or whose item has nothing to show. */
export function EmptyPage({ icon, title, description, children }: EmptyPageProps) {
  return (
    <div className="flex h-full flex-col items-center justify-center gap-2 px-8 text-center">
      <Icon name={icon} className="size-6 text-faint-foreground" />
      <h1 data-settings-page-heading="" tabIndex={-1} className="text-ui font-medium outline-none">{title}</h1>
      {description && <p className="max-w-80 text-meta text-muted-foreground">{description}</p>}
      {children}
    </div>
  )
}
