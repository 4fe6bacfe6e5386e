/*
 * A centred notice for a page with no content: an icon and a heading, then a description and
 * children, each drawn only if given.
 */
import type { ReactNode } from 'react'
import { Icon, type IconName } from '../../../ui/icons/icon'

type EmptyPageProps = { icon: IconName; title: string; description?: string; children?: ReactNode }

/** Beside a list from which nothing is chosen, or whose item has nothing to show. */
export function EmptyPage({ icon, title, description, children }: EmptyPageProps) {
  // `tabIndex={-1}` lets code move the focus to the heading, while the Tab key passes it by.
  return (
    <div className="flex h-full flex-col items-center justify-center gap-1.5 p-6 text-center text-balance text-muted-foreground">
      <Icon name={icon} className="mb-0.5 size-5" />
      <h1 data-settings-page-heading="" tabIndex={-1} className="text-ui font-medium text-foreground outline-none">
        {title}
      </h1>
      {description && <p className="max-w-md">{description}</p>}
      {children && <div className="mt-2">{children}</div>}
    </div>
  )
}
