/*
 * Wraps a session's menu entries in an `ActionMenu` and loads their module late, so that the
 * button can be drawn without them.
 */
import type { ComponentProps } from 'react'
import { loadSessionMenu } from '../../shell/session-menu'
import { lateModule, useLateModule } from '../../ui/late-module'
import { ActionMenu } from '../../kit/rows/action-menu'
import type { SessionTabMenuItemsProps } from './tab-menu-items'

type SessionMenuProps = SessionTabMenuItemsProps & Omit<ComponentProps<typeof ActionMenu>, 'children'>

const lateItems = lateModule(() => loadSessionMenu(import('./tab-menu-items')))

/** The menu of a session in the header, with its button. */
export function SessionMenu({ session, commands, hasOtherTabs, findFocus, ...menu }: SessionMenuProps) {
  // A `place` other than `null` means the menu is open; until the module is there, the menu has no
  // entries.
  const items = useLateModule(lateItems, menu.place !== null)
  return (
    <ActionMenu {...menu} findFocus={findFocus}>
      {items && <items.SessionTabMenuItems {...{ session, commands, hasOtherTabs, findFocus }} />}
    </ActionMenu>
  )
}
