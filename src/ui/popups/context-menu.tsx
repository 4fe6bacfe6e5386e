import type { ContextMenu as BaseContextMenu } from '@base-ui/react/context-menu'
import { mergeClassNames } from '../class-names'
import { MenuPopup } from './dropdown-menu'
import { useOpenMenuTracking } from './open-menu-tracking'
import { usePopupOpenState } from './popup-open-state'
import type { ComponentProps } from 'react'
import { PopupContent, PopupRoot, PopupTrigger } from './popup-parts'

/** A menu at the pointer, opened with the secondary button or a long press. Its items are those of `dropdown-menu.tsx`. */
export function ContextMenu({ open, defaultOpen, onOpenChange, ...props }: Omit<BaseContextMenu.Root.Props, 'actionsRef'>) {
  const state = usePopupOpenState({ open, defaultOpen, onOpenChange })
  const actionsRef = useOpenMenuTracking(state.isOpen)
  return <PopupRoot kind="ContextMenu" props={{ open, defaultOpen, onOpenChange: state.onOpenChange, actionsRef, ...props }} />
}

/** The area that has the menu. With `render`, an element of your own takes its place, a list row for instance. */
export function ContextMenuTrigger(props: BaseContextMenu.Trigger.Props) {
  return <PopupTrigger kind="ContextMenu" props={{ 'data-slot': 'context-menu-trigger', ...props }} />
}

export function ContextMenuContent({ positionerClassName, ...props }: ComponentProps<typeof MenuPopup> & { positionerClassName?: string }) {
  return (
    <PopupContent kind="ContextMenu">
      {({ ContextMenu: BaseContextMenu }) => (
        <BaseContextMenu.Portal>
          <BaseContextMenu.Positioner
            collisionPadding={8}
            className={mergeClassNames('app-region-no-drag z-50 outline-none', positionerClassName)}
          >
            {/* Whoever asks whether a menu is open looks for this one name. */}
            <MenuPopup data-slot="dropdown-menu-content" {...props} />
          </BaseContextMenu.Positioner>
        </BaseContextMenu.Portal>
      )}
    </PopupContent>
  )
}
