/*
 * Draws the icon of an identity in its color, with a fallback for names that the maps of looks
 * don't hold.
 */
import { mergeClassNames } from '../../ui/class-names'
import { Icon } from '../../ui/icons/icon'
import { globalIdentityLook, identityColors, identityIcons } from './identity-looks'

export function IdentityIcon({ look: { color, icon }, className }: { look: { color: string; icon: string }; className?: string }) {
  // Tested first because 'fingerprint' is no key of identityIcons and would end as 'git-branch'.
  const name = icon === globalIdentityLook.icon ? 'fingerprint' : (identityIcons[icon] ?? 'git-branch')
  return (
    <Icon
      name={name}
      className={mergeClassNames('shrink-0', className)}
      style={{ color: identityColors[color] ?? identityColors.keyword }}
    />
  )
}
