import { Icon } from '../../ui/icons/icon'
import type { CatalogEntry } from './catalog-entry'

type EntryIconProps = { entry: CatalogEntry; className: string; iconClassName: string }

/** A tile in the colour of its maker, by which it is found sooner than by its name. */
export function EntryIcon({ entry: { icon, color }, className, iconClassName }: EntryIconProps) {
  return (
    <span className={`grid shrink-0 place-items-center ${className}`} style={{ background: color, color: 'white' }}>
      <Icon name={icon} className={iconClassName} />
    </span>
  )
}
