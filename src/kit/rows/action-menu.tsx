import { useMemo, type MouseEvent, type ReactNode, type SyntheticEvent } from 'react'
import { IconButton } from '../../ui/icon-button'
import { DropdownMenu, DropdownMenuContent, DropdownMenuTrigger } from '../../ui/popups/dropdown-menu'
import { isTextEntryTarget } from '../../ui/text-entry'
import { useLastShown } from '../../ui/use-last-shown'
import type { MenuPlace } from '../../shell/sidebar-view-store'
import type { FindFocus } from '../../ui/row-focus'

export function placeOfContextMenu(event: MouseEvent): MenuPlace {
  event.preventDefault()
  // The keyboard's menu key has no place of its own.
  return event.button < 0 ? 'button' : { x: event.clientX, y: event.clientY }
}

type ActionMenuProps = {
  label: string
  /** Null: it is closed. */
  place: MenuPlace | null
  onPlaceChange(place: MenuPlace | null): void
  /** Where the focus goes when the menu closes; to its button, if it doesn't say. */
  findFocus?: FindFocus
  align?: 'start' | 'end'
  side?: 'bottom' | 'inline-start'
  className?: string
  tabIndex?: number
  /** The items. While their code is on its way there are none, and the menu waits. */
  children: ReactNode
}

const stop = (event: SyntheticEvent) => event.stopPropagation()

/** What happens in a menu or on a button is nothing to the row or tab that it belongs to. */
export const ownEvents = { onClick: stop, onDoubleClick: stop, onAuxClick: stop, onPointerDown: stop, 'data-no-drag': true }

/** The "more" button of a row or tab with its menu, which is also their context menu. */
export function ActionMenu(props: ActionMenuProps) {
  const { label, place, onPlaceChange, findFocus, align = 'start', side, className, tabIndex, children } = props
  const shownPlace = useLastShown(place)
  const anchor = useMemo(() => {
    return shownPlace && shownPlace !== 'button' ? { getBoundingClientRect: () => DOMRect.fromRect(shownPlace) } : undefined
  }, [shownPlace])
  // An item may have opened a field, a dialog or a chat, and somebody may be writing there by now.
  const finalFocus = () => {
    const focused = document.activeElement
    return isTextEntryTarget(focused) || focused?.closest('input, [role="dialog"]') ? false : (findFocus?.() ?? true)
  }
  return (
    <DropdownMenu open={place !== null && Boolean(children)} onOpenChange={(isOpen) => onPlaceChange(isOpen ? 'button' : null)}>
      <DropdownMenuTrigger asChild>
        <IconButton icon="more-2" label={label} hasTooltip={false} className={className} tabIndex={tabIndex} />
      </DropdownMenuTrigger>
      <DropdownMenuContent
        anchor={anchor}
        align={anchor ? 'start' : align}
        side={side}
        finalFocus={finalFocus}
        className="min-w-48"
        onKeyDown={(event) => event.key !== 'Escape' && event.key !== 'Tab' && event.stopPropagation()}
        onContextMenu={(event) => {
          event.preventDefault()
          event.stopPropagation()
        }}
      >
        {children}
      </DropdownMenuContent>
    </DropdownMenu>
  )
}
