import { Icon } from '../../ui/icons/icon'
import type { CatalogEntry } from './catalog-entry'

type EntryIconProps = { entry: CatalogEntry; className: string; iconClassName: string }

/** In the colour of its maker, by which it is found sooner than by its name, on a breath of it: full tiles side by side would shout. */
export function EntryIcon({ entry: { icon, color }, className, iconClassName }: EntryIconProps) {
  const look = {
    background: `color-mix(in srgb, ${color} 12%, var(--surface-elevated))`,
    color: `color-mix(in srgb, ${color} 78%, var(--surface-foreground))`,
  }
  return (
    <span className={`grid shrink-0 place-items-center ${className}`} style={look}>
      <Icon name={icon} className={iconClassName} />
    </span>
  )
}
