import { mergeClassNames } from '../class-names'
import { Icon, type IconName } from './icon'

/** Of something that may bring a picture of its own along, as extensions do. */
export function EntryIcon({ icon, iconSrc, className }: { icon: IconName; iconSrc?: string; className?: string }) {
  if (!iconSrc) return <Icon name={icon} className={className} />
  return <img src={iconSrc} alt="" draggable={false} className={mergeClassNames('size-4 shrink-0 object-contain', className)} />
}
