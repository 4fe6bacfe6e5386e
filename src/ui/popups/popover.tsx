/*
 * Opens a small surface beside its trigger, and works before the library has loaded because root,
 * trigger and content go through `popup-parts`. The root's open state is followed here, which lets
 * the popover close together with the menus. The content sits in a positioner that holds on to its
 * side as soon as something is typed in it.
 */
import type { Popover as BasePopover } from '@base-ui/react/popover'
import { useState } from 'react'
import { renderOrChildren } from '../as-child'
import { mergeClassNames, type WithClassName } from '../class-names'
import { useKeysAhead } from '../keys-ahead'
import { useOpenPopoverTracking } from './open-menu-tracking'
import { usePopupOpenState } from './popup-open-state'
import { PopupContent, PopupRoot, PopupTrigger } from './popup-parts'

/**
 * The root gets the answered `onOpenChange`, which calls the caller's in turn. Given the caller's
 * directly, an uncontrolled popover would open without being tracked.
 */
export function Popover({ open, defaultOpen, onOpenChange, ...props }: Omit<BasePopover.Root.Props, 'actionsRef'>) {
  const state = usePopupOpenState({ open, defaultOpen, onOpenChange })
  const actionsRef = useOpenPopoverTracking(state.isOpen)
  useKeysAhead(state.isOpen)
  return <PopupRoot kind="Popover" props={{ open, defaultOpen, onOpenChange: state.onOpenChange, actionsRef, ...props }} />
}

export function PopoverTrigger({ asChild, children, ...props }: BasePopover.Trigger.Props & { asChild?: boolean }) {
  const drawn = renderOrChildren(asChild, children, props.render)
  // `drawn` comes after the props because these still contain the `render` it was made from.
  return <PopupTrigger kind="Popover" props={{ 'data-slot': 'popover-trigger', ...props, ...drawn }} />
}

type PopoverContentProps = WithClassName<BasePopover.Popup.Props> &
  Pick<BasePopover.Positioner.Props, 'side' | 'align' | 'sideOffset' | 'alignOffset' | 'anchor'> &
  Pick<BasePopover.Portal.Props, 'container'>

/** A small surface beside its trigger. Give it an `aria-label` when it has no heading of its own. */
export function PopoverContent(props: PopoverContentProps) {
  // `className` must be taken out: the rest is spread after the merged classes and would replace
  // them.
  const { side, align = 'start', sideOffset = 4, alignOffset, anchor, container, className, ...popup } = props
  return (
    <PopupContent kind="Popover">
      {({ Popover: BasePopover }) => (
        <BasePopover.Portal container={container}>
          <SteadyPositioner as={BasePopover.Positioner} {...{ side, align, sideOffset, alignOffset, anchor }}>
            <BasePopover.Popup
              data-slot="popover-content"
              className={mergeClassNames(
                'max-h-(--available-height) max-w-(--available-width) origin-(--transform-origin) overflow-y-auto rounded-lg',
                'bg-popover p-3 text-ui text-popover-foreground shadow-popup outline-none',
                'transition-[opacity,scale] duration-150 ease-out data-instant:transition-none',
                'data-starting-style:scale-98 data-starting-style:opacity-0 data-ending-style:scale-98 data-ending-style:opacity-0',
                className,
              )}
              {...popup}
            />
          </SteadyPositioner>
        </BasePopover.Portal>
      )}
    </PopupContent>
  )
}

/**
 * The positioner is handed in as `as`, since it comes with the library and cannot be imported here
 * as a value.
 */
type SteadyPositionerProps = BasePopover.Positioner.Props & { as: typeof BasePopover.Positioner }

/** A list that gets shorter with every letter typed would find room on the other side of its button, and jump there. */
function SteadyPositioner({ as: Positioner, side, ...props }: SteadyPositionerProps) {
  // Undefined until the first input, and up to then the side asked for counts.
  const [settled, setSettled] = useState<typeof side>()
  // `data-side` is the side the library really chose. Asked for 'bottom' but placed at 'top' for
  // want of room, the popover asks for 'top' from the first letter on; later input keeps the
  // former answer.
  const settle = (popup: HTMLElement) => setSettled((former) => former ?? (popup.dataset.side as typeof side))
  return (
    <Positioner
      side={settled ?? side}
      collisionPadding={8}
      className="z-50"
      onInputCapture={(event) => settle(event.currentTarget)}
      {...props}
    />
  )
}
