/*
 * Draws the shield that stands for a permission mode, in the button and in its menu alike.
 */
import type { PermissionMode } from '../../../sessions/session-ui-store'
import { Icon, type IconName } from '../../../ui/icons/icon'

/**
 * The `Record` type makes the compiler demand an entry for each mode. `ask` has no colour and
 * takes that of its surroundings.
 */
const looks: Record<PermissionMode, { icon: IconName; color?: string }> = {
  ask: { icon: 'shield-user' },
  safety: { icon: 'shield-star', color: 'text-success' },
  auto: { icon: 'shield-check', color: 'text-info' },
}

export function PermissionModeIcon({ mode }: { mode: PermissionMode }) {
  const { icon, color } = looks[mode]
  return <Icon name={icon} className={color} />
}
