/*
 * Draws the header of a space's sessions, with label, count and folding. Entries in
 * spaceGroupParts extend it: each supplies a State beside the label and Actions for the row, both
 * given the id of the space. Whether the menu is open is kept in the sidebar view store under the
 * row's key; Actions report it there and the row reads it back.
 */
import { useRef } from 'react'
import type { SessionSpace } from '../../../sessions/spaces/session-spaces'
import { setMenuPlace, useSidebarViewStore } from '../../../shell/sidebar-view-store'
import { spaceGroupParts } from '../../../shell/space-group-parts'
import { Icon } from '../../../ui/icons/icon'
import { useRowFocus } from '../../../ui/row-focus'
import type { GroupRow } from '../../model/sidebar-row'
import { toggleRow } from '../sidebar-actions'
import { HiddenActivity } from './collapsed-activity-icon'
import { HeaderButton, HeaderCount, HeaderRow } from './header-parts'

/** Heads the sessions of an isolated space. */
export function SpaceGroupHeader({ row, space: { id } }: { row: GroupRow; space: SessionSpace }) {
  const { group, collapsed, empty, forceExpanded } = row
  const parts = spaceGroupParts.useEntries()
  const rowRef = useRef<HTMLDivElement>(null)
  const { onFocus, onBlur } = useRowFocus(rowRef)
  const isMenuOpen = useSidebarViewStore((view) => view.openSidebarMenuKey === row.key)
  const setMenuOpen = (isOpen: boolean) => setMenuPlace(row.key, isOpen ? 'button' : null)
  // An empty group, or one that is held open, cannot be folded: the button then gets no collapsed
  // state and a click does nothing.
  const canToggle = !empty && !forceExpanded
  // Gives false when there are no parts, because an empty array would count as true wherever the
  // row tests for actions.
  const actions =
    parts.length > 0 && parts.map(({ id: name, part: { Actions } }) => <Actions key={name} spaceId={id} onMenuChange={setMenuOpen} />)
  return (
    <HeaderRow ref={rowRef} className="text-muted-foreground" {...{ actions, isMenuOpen, onFocus, onBlur }}>
      <HeaderButton
        glyph={<Icon name="box-3" className="size-3.5" />}
        collapsed={canToggle ? collapsed : undefined}
        onClick={() => canToggle && toggleRow(row)}
      >
        <bdi className="truncate font-medium">{group.label}</bdi>
        {parts.map(({ id: name, part: { State } }) => (
          <State key={name} spaceId={id} />
        ))}
        {collapsed && <HiddenActivity nodes={group.sessions} />}
        {!forceExpanded && <HeaderCount count={group.sessions.length} />}
      </HeaderButton>
    </HeaderRow>
  )
}
