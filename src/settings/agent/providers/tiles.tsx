import type { ReactNode } from 'react'
import { mergeClassNames } from '../../../ui/class-names'
import { Icon, type IconName } from '../../../ui/icons/icon'
import { ProviderLogo } from '../../../ui/icons/provider-logo'

export function TileGrid({ children }: { children: ReactNode }) {
  return <div className="grid grid-cols-[repeat(auto-fill,minmax(min(100%,15rem),1fr))] gap-2.5">{children}</div>
}

/** A provider's logo, or a plain sign where it has none. */
export function ProviderMark({ providerId, className }: { providerId: string; className?: string }) {
  return (
    <span
      aria-hidden="true"
      className={mergeClassNames('grid size-8 shrink-0 place-items-center rounded-md bg-active *:not-first:hidden', className)}
    >
      <ProviderLogo providerId={providerId} alt="" />
      <Icon name="cloud" className="text-muted-foreground" />
    </span>
  )
}

const tileClasses =
  'flex min-w-0 items-start gap-3 rounded-lg border border-border p-3 text-start ' +
  'hover:border-border-strong active:bg-active disabled:pointer-events-none disabled:opacity-50'

type TileProps = {
  providerId: string
  title: string
  badge?: ReactNode
  children?: ReactNode
  onOpen: () => void
}

/** One provider, as a button. */
export function ProviderTile({ providerId, title, badge, children, onOpen }: TileProps) {
  return (
    <button type="button" className={mergeClassNames(tileClasses, 'bg-elevated')} onClick={onOpen}>
      <ProviderMark providerId={providerId} />
      <span className="flex min-w-0 grow flex-col gap-1">
        <bdi className="truncate text-ui font-semibold">{title}</bdi>
        <span className="flex flex-wrap items-center gap-x-2 gap-y-1 text-meta text-muted-foreground">
          {badge}
          {children}
        </span>
      </span>
    </button>
  )
}

type AddTileProps = { icon?: IconName; label: string; hint: string; settingsItem?: string; onClick: () => void }

/** Begins something new. */
export function AddTile({ icon = 'add', label, hint, settingsItem, onClick }: AddTileProps) {
  return (
    <button
      type="button"
      data-settings-item={settingsItem}
      className={mergeClassNames(tileClasses, 'border-dashed border-border-strong')}
      onClick={onClick}
    >
      <span className="grid size-8 shrink-0 place-items-center rounded-md bg-active text-muted-foreground">
        <Icon name={icon} />
      </span>
      <span className="flex min-w-0 flex-col gap-1">
        <span className="text-ui font-semibold">{label}</span>
        <span className="text-meta text-muted-foreground">{hint}</span>
      </span>
    </button>
  )
}
