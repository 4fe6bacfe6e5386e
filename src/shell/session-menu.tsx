import type { ComponentType } from 'react'
import type { SessionRecord } from '../runtime/opencode/records'
import { lateEntries } from '../ui/late-entries'
import type { FindFocus } from '../ui/row-focus'

export type SessionMenuItemProps = {
  session: SessionRecord
  /** For what opens a dialog: where the focus goes after it. */
  findFocus: FindFocus
}

/** What can be done with a session, in the menus of its row and of its tab. */
export const sessionMenuItems = lateEntries<ComponentType<SessionMenuItemProps>>()

/** Fetches the menu itself, too: nothing is to move once it is open. */
export async function loadSessionMenu<Menu>(menu: Promise<Menu>): Promise<Menu> {
  const [module] = await Promise.all([menu, sessionMenuItems.load()])
  return module
}

export function EnteredMenuItems(props: SessionMenuItemProps) {
  return sessionMenuItems.useEntries().map(({ id, part: Item }) => <Item key={id} {...props} />)
}
