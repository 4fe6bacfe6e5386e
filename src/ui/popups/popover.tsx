import type { Popover as BasePopover } from '@base-ui/react/popover'
import { renderOrChildren } from '../as-child'
import { mergeClassNames, type WithClassName } from '../class-names'
import { usePopupActions, usePopupOpenState } from './popup-open-state'
import { PopupContent, PopupRoot, PopupTrigger } from './popup-parts'

export function Popover({ open, defaultOpen, onOpenChange, ...props }: Omit<BasePopover.Root.Props, 'actionsRef'>) {
  const state = usePopupOpenState({ open, defaultOpen, onOpenChange })
  const actionsRef = usePopupActions(state.isOpen)
  return <PopupRoot kind="Popover" props={{ open, defaultOpen, onOpenChange: state.onOpenChange, actionsRef, ...props }} />
}

export function PopoverTrigger({ asChild, children, ...props }: BasePopover.Trigger.Props & { asChild?: boolean }) {
  const drawn = renderOrChildren(asChild, children, props.render)
  return <PopupTrigger kind="Popover" props={{ 'data-slot': 'popover-trigger', ...props, ...drawn }} />
}

type PopoverContentProps = WithClassName<BasePopover.Popup.Props> &
  Pick<BasePopover.Positioner.Props, 'side' | 'align' | 'sideOffset' | 'alignOffset' | 'anchor'> &
  Pick<BasePopover.Portal.Props, 'container'>

/** A small surface beside its trigger. Give it an `aria-label` when it has no heading of its own. */
export function PopoverContent(props: PopoverContentProps) {
  const { side, align = 'start', sideOffset = 4, alignOffset, anchor, container, className, ...popup } = props
  return (
    <PopupContent kind="Popover">
      {({ Popover: BasePopover }) => (
        <BasePopover.Portal container={container}>
          <BasePopover.Positioner {...{ side, align, sideOffset, alignOffset, anchor }} collisionPadding={8} className="z-50">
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
          </BasePopover.Positioner>
        </BasePopover.Portal>
      )}
    </PopupContent>
  )
}
