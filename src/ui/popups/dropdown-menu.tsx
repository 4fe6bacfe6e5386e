/*
 * Draws the app's menus on the headless library's Menu parts and gives them the shared menu look.
 * `DropdownMenu` makes the placement and puts it into a context: the trigger's handlers are built
 * from it, and the content and sub-content read from it where to hang. Root, trigger and content
 * go through `popup-parts`, so they can be drawn before the library has loaded. The items call
 * `popups()`, which throws until the library is there, so they belong inside a content.
 */
import type { Menu } from '@base-ui/react/menu'
import { createContext, useContext, type ComponentProps, type MouseEvent, type ReactNode } from 'react'
import { childElement, renderOrChildren } from '../as-child'
import { mergeClassNames, type WithClassName } from '../class-names'
import { GlassRedrawGuard } from '../glass-redraw-guard'
import { GradualChildren } from '../gradual-children'
import { Icon } from '../icons/icon'
import { forwardListKeys } from '../list-keys'
import { menuContentClasses, menuItemClasses, menuLabelClasses, menuSeparatorClasses, menuSubTriggerClasses } from './menu-classes'
import { keepFocusAtHighlight } from './menu-focus'
import { keepNamesWhole } from './menu-typing'
import { useOpenMenuTracking } from './open-menu-tracking'
import { usePopupOpenState } from './popup-open-state'
import { keepFocusLossInside, usePlacementHandlers, usePopupPlacement, type PopupPlacement } from './popup-placement'
import './popups.css'
import { popups } from './late-library'
import { PopupContent, PopupRoot, PopupTrigger } from './popup-parts'
import { useShortcutSuspension } from '../shortcut-suspension'

/**
 * Null where no `DropdownMenu` is around. The contents then leave container and boundary
 * undefined, and the library's own choice holds.
 */
const PlacementContext = createContext<PopupPlacement | null>(null)

/**
 * `actionsRef` is left out because the props are spread last: one from the caller would replace
 * the reference through which an open menu is closed from outside.
 */
type DropdownMenuProps = Omit<Menu.Root.Props, 'actionsRef'> & {
  /** The menu takes the keys for itself: no shortcut of the window runs while it is open. */
  disableGlobalShortcuts?: boolean
}

/**
 * `open` and `defaultOpen` reach the root as they came, so the root still decides whether it is
 * controlled. `state` only follows along, by way of the `onOpenChange` that it answers.
 */
export function DropdownMenu({ open, defaultOpen, onOpenChange, disableGlobalShortcuts = false, ...props }: DropdownMenuProps) {
  const placement = usePopupPlacement()
  const state = usePopupOpenState({ open, defaultOpen, onOpenChange })
  // The root that fills this reference has to be the one whose state is tracked. Losing the
  // window's focus closes the menu through it.
  const actionsRef = useOpenMenuTracking(state.isOpen)
  // The hook runs on every render and is switched by its argument, so closing the menu ends the
  // suspension without an unmount.
  useShortcutSuspension(disableGlobalShortcuts && state.isOpen)
  return (
    <PlacementContext value={placement}>
      <PopupRoot kind="Menu" props={{ open, defaultOpen, onOpenChange: state.onOpenChange, actionsRef, ...props }} />
    </PlacementContext>
  )
}

type DropdownMenuTriggerProps = WithClassName<Menu.Trigger.Props> & { asChild?: boolean }

/**
 * The two capture handlers are taken out of the props and passed to the placement. Left among
 * them, they would replace the placement's handlers in the spread below, and the placement would
 * not hear of the press or the focus.
 */
export function DropdownMenuTrigger({ asChild, children, onPointerDownCapture, onFocusCapture, ...props }: DropdownMenuTriggerProps) {
  const placementHandlers = usePlacementHandlers(useContext(PlacementContext), onPointerDownCapture, onFocusCapture)
  const drawn = renderOrChildren(asChild, children, props.render)
  // The order counts: the caller may change `data-slot`, but `drawn` comes last, since `props`
  // still holds the `render` that it was made from.
  return <PopupTrigger kind="Menu" props={{ 'data-slot': 'dropdown-menu-trigger', ...placementHandlers, ...props, ...drawn }} />
}

/**
 * No `ref`, because the popup's own one keeps the focus at the highlight. `style` is that of a
 * div, since it gets spread into an object.
 */
type MenuPopupProps = WithClassName<Omit<Menu.Popup.Props, 'style' | 'ref'>> & Pick<ComponentProps<'div'>, 'style'>

/** The surface that all menus lie on. It goes into a positioner. */
export function MenuPopup({ className, style, onKeyDown, children, ...props }: MenuPopupProps) {
  const { Menu } = popups()
  return (
    <Menu.Popup
      ref={keepFocusAtHighlight}
      className={className ? mergeClassNames(menuContentClasses, className) : menuContentClasses}
      style={{ color: 'var(--surface-elevated-foreground)', ...style }}
      onKeyDownCapture={keepNamesWhole}
      onKeyDown={(event) => {
        // The menu of a row or tab keeps its keys to itself.
        forwardListKeys(event)
        // Runs second, on the same event. It is taken out of the props because the spread below
        // would otherwise put it in place of this whole handler.
        onKeyDown?.(event)
      }}
      {...props}
    >
      <GradualChildren>{children}</GradualChildren>
      <GlassRedrawGuard />
    </Menu.Popup>
  )
}

type DropdownMenuContentProps = MenuPopupProps &
  Pick<Menu.Positioner.Props, 'side' | 'align' | 'sideOffset' | 'alignOffset' | 'collisionAvoidance' | 'anchor'> & {
    /** Hang it into the page's body even when the trigger lies in a dialog. */
    portalToBody?: boolean
    /** Keep it inside the main area around the trigger. */
    constrainToMain?: boolean
    /**
     * For the positioned box around the surface; `className` is for the surface itself.
     */
    positionerClassName?: string
    /** Has no effect; say with `finalFocus` where the focus goes. */
    onCloseAutoFocus?: (event: Event) => void
  }

/**
 * The function inside `PopupContent` may be called later and by another component, once the
 * library has come. Hooks therefore stay out here, and the function only uses their results.
 */
export function DropdownMenuContent(props: DropdownMenuContentProps) {
  const { side, align = 'start', sideOffset = 4, alignOffset, collisionAvoidance, anchor, ...more } = props
  // What is not named in these two lines goes on to `MenuPopup`, so a new prop for the positioner
  // has to be taken out here.
  const { portalToBody = false, constrainToMain = false, positionerClassName, onCloseAutoFocus: _unused, ...popupProps } = more
  const placement = useContext(PlacementContext)
  // False and null both become undefined. In a dialog with a container, `portalToBody` gives
  // `!true`, so the container is undefined and the position 'absolute'; without it the dialog's
  // container is used and the position is 'fixed'.
  const container = (!portalToBody && placement?.portalContainer) || undefined
  return (
    <PopupContent kind="Menu">
      {({ Menu }) => (
        <Menu.Portal ref={keepFocusLossInside} container={container} className="mv-popup-portal">
          <Menu.Positioner
            {...{ side, align, sideOffset, alignOffset, collisionAvoidance, anchor }}
            collisionBoundary={(constrainToMain && placement?.collisionBoundary) || undefined}
            collisionPadding={8}
            positionMethod={container ? 'fixed' : 'absolute'}
            className={mergeClassNames('app-region-no-drag z-50 outline-none', positionerClassName)}
          >
            <MenuPopup data-slot="dropdown-menu-content" {...popupProps} />
          </Menu.Positioner>
        </Menu.Portal>
      )}
    </PopupContent>
  )
}

type MenuClick = MouseEvent<HTMLElement>

/**
 * A DOM element's `onSelect` is about selected text. Both handlers are left out of the library's
 * props so that they can be declared anew with the plain click event.
 */
type DropdownMenuItemProps = WithClassName<Omit<Menu.Item.Props, 'onClick' | 'onSelect'>> & {
  /**
   * Ends up in `data-variant`, for which the item's classes have rules only when it is
   * 'destructive'.
   */
  variant?: 'default' | 'destructive'
  /** Leaves room at the start, so that the text lines up with items that have an icon. */
  inset?: boolean
  /**
   * The single child becomes the item's element instead of lying inside it.
   */
  asChild?: boolean
  /** Runs first; when it prevents the event's default, `onSelect` does not run. */
  onClick?: (event: MenuClick) => void
  onSelect?: (event: MenuClick) => void
}

export function DropdownMenuItem(props: DropdownMenuItemProps) {
  // `inset || undefined` below matters: React would write false as `data-inset="false"`, and the
  // class asks only whether the attribute is there.
  const { variant = 'default', inset, asChild, onClick, onSelect, className, children, ...itemProps } = props
  // With an element, the item gets no children of its own, or they would take the place of those
  // that the element brings. Without one, a `render` from the caller still counts.
  const element = childElement(asChild, children)
  const { Menu } = popups()
  return (
    <Menu.Item
      data-slot="dropdown-menu-item"
      data-inset={inset || undefined}
      data-variant={variant}
      className={className ? mergeClassNames(menuItemClasses, className) : menuItemClasses}
      onClick={(event) => {
        onClick?.(event)
        // Looks at the event, not at who stopped it: something inside the item that prevented the
        // default keeps `onSelect` from running, too.
        if (!event.defaultPrevented) onSelect?.(event)
      }}
      {...itemProps}
      render={element ?? itemProps.render}
    >
      {element ? undefined : children}
    </Menu.Item>
  )
}

type DropdownMenuRadioGroupProps = Omit<Menu.RadioGroup.Props, 'value' | 'onValueChange'> & {
  value?: string
  onValueChange?: (value: string) => void
}

/**
 * Hands on the value alone; the library's second argument, the details of the change, does not
 * reach the caller.
 */
export function DropdownMenuRadioGroup({ onValueChange, ...props }: DropdownMenuRadioGroupProps) {
  const { Menu } = popups()
  return <Menu.RadioGroup data-slot="dropdown-menu-radio-group" onValueChange={(value: string) => onValueChange?.(value)} {...props} />
}

/**
 * The mark has a box of fixed width, so the text does not shift when the check comes or goes. Both
 * start at the top, which keeps the mark beside the first line of a long text.
 */
export function DropdownMenuRadioItem({ className, children, ...props }: WithClassName<Menu.RadioItem.Props>) {
  const { Menu } = popups()
  return (
    <Menu.RadioItem
      data-slot="dropdown-menu-radio-item"
      className={mergeClassNames(menuItemClasses, 'items-start pe-2', className)}
      {...props}
    >
      <span className="flex min-w-0 grow items-start gap-2">{children}</span>
      <span className="flex h-5 w-4 shrink-0 items-center">
        <Menu.RadioItemIndicator render={<Icon name="check" />} />
      </span>
    </Menu.RadioItem>
  )
}

/** The menu stays open: several may be meant. */
export function DropdownMenuCheckboxItem({ className, children, ...props }: WithClassName<Menu.CheckboxItem.Props>) {
  // Staying open is the library's default for these items; `closeOnClick` among the props changes
  // it.
  const { Menu } = popups()
  return (
    <Menu.CheckboxItem data-slot="dropdown-menu-checkbox-item" className={mergeClassNames(menuItemClasses, 'pe-2', className)} {...props}>
      <span className="flex min-w-0 grow gap-2">{children}</span>
      <span className="flex h-5 w-4 shrink-0 items-center">
        <Menu.CheckboxItemIndicator render={<Icon name="check" />} />
      </span>
    </Menu.CheckboxItem>
  )
}

/**
 * A plain div, so it needs no group around it. Unlike the items' classes, those of the label have
 * no rule for `data-inset`, hence the one added here.
 */
export function DropdownMenuLabel({ inset, className, ...props }: ComponentProps<'div'> & { inset?: boolean }) {
  return (
    <div
      data-slot="dropdown-menu-label"
      data-inset={inset || undefined}
      className={mergeClassNames(menuLabelClasses, 'data-inset:ps-8', className)}
      {...props}
    />
  )
}

/**
 * The classes' `-mx-1` takes back the surface's `p-1`, so the line runs from edge to edge.
 */
export function DropdownMenuSeparator({ className, ...props }: WithClassName<Menu.Separator.Props>) {
  const { Menu } = popups()
  return <Menu.Separator data-slot="dropdown-menu-separator" className={mergeClassNames(menuSeparatorClasses, className)} {...props} />
}

/** Holds a sub-trigger and its content. */
export function DropdownMenuSub(props: Menu.SubmenuRoot.Props) {
  // The library's root is used directly, since inside an open menu it has already arrived. A
  // submenu makes no placement of its own.
  const { Menu } = popups()
  return <Menu.SubmenuRoot {...props} />
}

type DropdownMenuSubTriggerProps = WithClassName<Menu.SubmenuTrigger.Props> & { inset?: boolean; children?: ReactNode }

/**
 * The trigger's classes also colour it while its submenu is open, when the highlight may have
 * moved on into that.
 */
export function DropdownMenuSubTrigger({ inset, className, children, ...props }: DropdownMenuSubTriggerProps) {
  const { Menu } = popups()
  return (
    <Menu.SubmenuTrigger
      data-slot="dropdown-menu-sub-trigger"
      data-inset={inset || undefined}
      className={className ? mergeClassNames(menuSubTriggerClasses, className) : menuSubTriggerClasses}
      {...props}
    >
      {children}
      <Icon name="arrow-right-s" className="ms-auto text-muted-foreground" />
    </Menu.SubmenuTrigger>
  )
}

/**
 * Takes the container from the placement of the menu around it. The offset of -4 makes up for the
 * surface's padding, so that its first item lines up with the sub-trigger.
 */
export function DropdownMenuSubContent(props: MenuPopupProps) {
  const container = useContext(PlacementContext)?.portalContainer ?? undefined
  const { Menu } = popups()
  return (
    <Menu.Portal ref={keepFocusLossInside} container={container} className="mv-popup-portal">
      <Menu.Positioner
        alignOffset={-4}
        collisionPadding={8}
        positionMethod={container ? 'fixed' : 'absolute'}
        className="z-50 outline-none"
      >
        <MenuPopup data-slot="dropdown-menu-sub-content" {...props} />
      </Menu.Positioner>
    </Menu.Portal>
  )
}
