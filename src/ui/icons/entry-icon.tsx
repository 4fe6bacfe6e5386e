import { Icon, type IconName } from './icon'
import { PictureIcon } from './picture-icon'

/** Of something that may bring a picture of its own along, as extensions do. */
export function EntryIcon({ icon, iconSrc, className }: { icon: IconName; iconSrc?: string; className?: string }) {
  if (!iconSrc) return <Icon name={icon} className={className} />
  return <PictureIcon src={iconSrc} className={className} />
}
