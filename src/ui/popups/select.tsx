/*
 * Draws a select for one text out of a list, on top of the library's parts. `Select` holds the
 * open state and the chosen value and shares both, with the place of the popup, through one
 * context. The trigger writes that place on press and focus, the value text reads what is chosen,
 * and the content reads the place, the open state and the value when it draws the popup. The parts
 * inside the popup ask `popups()` for the library as they draw, while the root and the trigger go
 * through `PopupRoot` and `PopupTrigger`.
 */
import type { Select as BaseSelect } from '@base-ui/react/select'
import { createContext, useContext, useMemo, useState, type ComponentProps, type ReactNode } from 'react'
import { childElement } from '../as-child'
import { mergeClassNames, type WithClassName } from '../class-names'
import { GlassRedrawGuard } from '../glass-redraw-guard'
import { GradualChildren } from '../gradual-children'
import { Icon } from '../icons/icon'
import { forwardListKeys } from '../list-keys'
import { menuItemClasses, menuLabelClasses, menuSeparatorClasses } from './menu-classes'
import { keepNamesWhole } from './menu-typing'
import { usePopupActions, usePopupOpenState } from './popup-open-state'
import { keepFocusLossInside, usePlacementHandlers, usePopupPlacement, type PopupPlacement } from './popup-placement'
import './popups.css'
import { popups } from './late-library'
import { PopupContent, PopupRoot, PopupTrigger } from './popup-parts'
import { useSafeAreaPadding } from '../safe-area-padding'
import { ScrollableOverlay } from '../scrolling/scroll-area'
import { useShortcutSuspension } from '../shortcut-suspension'

type SelectPortal = PopupPlacement & { isOpen: boolean; value: string | undefined }

/** What the parts of a select share: where its popup goes, whether it is open, and what is chosen. */
const SelectPortalContext = createContext<SelectPortal | null>(null)

/**
 * `multiple` is left out because the shared value is a single text, and `actionsRef` because
 * `Select` passes its own.
 */
type SelectProps = Omit<BaseSelect.Root.Props<string>, 'actionsRef' | 'multiple' | 'onValueChange'> & {
  onValueChange?: (value: string, details: BaseSelect.Root.ChangeEventDetails) => void
  /** The select takes the keys for itself: no shortcut of the window runs while it is open. */
  disableGlobalShortcuts?: boolean
}

/** One choice out of a list. Values are texts. */
export function Select({
  open,
  defaultOpen,
  onOpenChange,
  onValueChange,
  modal = false,
  disableGlobalShortcuts = false,
  ...props
}: SelectProps) {
  const placement = usePopupPlacement()
  // Follows each accepted choice even when the caller holds the value, but is read only while
  // `props.value` is undefined.
  const [ownValue, setOwnValue] = useState(props.defaultValue)
  // A `value` of null means that the caller has chosen nothing, and doesn't fall back to
  // `ownValue`: with null given and "a" in `ownValue`, the parts get undefined and not "a".
  const value = (props.value === undefined ? ownValue : props.value) ?? undefined
  const state = usePopupOpenState({ open, defaultOpen, onOpenChange })
  const { isOpen } = state
  const actionsRef = usePopupActions(isOpen)
  useShortcutSuspension(disableGlobalShortcuts && isOpen)
  // Both callbacks were taken out of `props` above, so spreading `props` after these handlers
  // can't put the caller's in their place.
  const handlers: BaseSelect.Root.Props<string> = {
    onOpenChange: state.onOpenChange,
    onValueChange(next, details) {
      // Refused before anyone hears of it: neither the caller nor `ownValue` changes.
      if (isMadeByNobody(details)) return details.cancel()
      // The library may also report null for no choice. Callers are promised a text, so that goes
      // no further.
      if (typeof next !== 'string') return
      onValueChange?.(next, details)
      // The caller may cancel the change within its callback. Storing the value all the same would
      // have `SelectValue` show a choice that the library has not taken.
      if (!details.isCanceled) setOwnValue(next)
    },
  }
  return (
    <SelectPortalContext value={useMemo(() => ({ ...placement, isOpen, value }), [placement, isOpen, value])}>
      <PopupRoot kind="Select" props={{ open, defaultOpen, actionsRef, modal, ...handlers, ...props }} />
    </SelectPortalContext>
  )
}

/** When what is chosen leaves the list, the library goes back to what was chosen at first. Letters typed on the closed trigger choose, too. */
function isMadeByNobody({ reason, event }: BaseSelect.Root.ChangeEventDetails): boolean {
  // `window.event` is what the browser is dispatching at this moment. A change made while a
  // keydown is handled therefore counts as the user's, and one with the same reason and event type
  // but no key behind it is refused.
  return reason === 'none' && event.type === 'base-ui' && window.event?.type !== 'keydown'
}

/**
 * `default` grows to the touch height only under a coarse pointer, `mobile` has it everywhere.
 */
const triggerSizes = {
  default: 'h-8 px-2.5 pointer-coarse:h-touch',
  mobile: 'h-touch px-3',
}

/** The look of a select's trigger, for everything else that opens a list of choices. */
function selectTriggerClasses(size: keyof typeof triggerSizes = 'default'): string {
  return mergeClassNames(
    'mv-field flex w-fit min-w-0 items-center justify-between gap-1.5 rounded-md border',
    'border-border bg-elevated text-ui text-foreground select-none',
    'hover:border-border-strong focus-visible:border-focus data-popup-open:border-border-strong',
    'disabled:pointer-events-none disabled:opacity-50 data-disabled:pointer-events-none data-disabled:opacity-50',
    triggerSizes[size],
  )
}

type SelectTriggerProps = WithClassName<BaseSelect.Trigger.Props> & { asChild?: boolean }

export function SelectTrigger({ asChild, className, children, onPointerDownCapture, onFocusCapture, ...props }: SelectTriggerProps) {
  // The two capture handlers must not stay in `props`, which is spread later and would replace the
  // lookup. Capture runs before the trigger's bubbling handlers, so the place is looked up before
  // those can open the list.
  const placementHandlers = usePlacementHandlers(useContext(SelectPortalContext), onPointerDownCapture, onFocusCapture)
  const element = childElement(asChild, children)
  const ownLook = mergeClassNames(
    selectTriggerClasses(),
    'data-placeholder:text-muted-foreground',
    '*:data-[slot=select-value]:min-w-0 *:data-[slot=select-value]:flex-1 *:data-[slot=select-value]:truncate',
    className,
  )
  const ownChildren = (
    <>
      {children}
      <Icon name="arrow-down-s" className="text-muted-foreground" />
    </>
  )
  // A child that serves as the trigger keeps its own look: it gets the caller's classes, but
  // neither the field's classes nor the arrow. Spread last, so that this wins over `props`.
  const drawn = element ? { className, render: element } : { className: ownLook, children: ownChildren }
  return <PopupTrigger kind="Select" props={{ 'data-slot': 'select-trigger', ...placementHandlers, ...props, ...drawn }} />
}

type SelectValueProps = Omit<ComponentProps<'span'>, 'children'> & {
  placeholder?: ReactNode
  /** What to show instead of the value itself. */
  children?: ReactNode | ((value: string | undefined) => ReactNode)
}

/**
 * Without children it shows the value itself and not the label of its item: "dark" reads "dark"
 * even if the item says otherwise. An empty value gives way to the placeholder. A function is
 * called even when nothing is chosen, and then has to deal with undefined. The trigger's classes
 * find this span by its `data-slot`, which keeps a long text on one line.
 */
export function SelectValue({ placeholder, children, ...props }: SelectValueProps) {
  const value = useContext(SelectPortalContext)?.value
  return (
    <span data-slot="select-value" {...props}>
      {typeof children === 'function' ? children(value) : (children ?? (value || placeholder))}
    </span>
  )
}

type SelectContentProps = WithClassName<BaseSelect.Popup.Props> &
  Pick<BaseSelect.Positioner.Props, 'side' | 'align' | 'sideOffset' | 'collisionAvoidance'> & {
    /** "item-aligned" lays the chosen item over the trigger. */
    position?: 'popper' | 'item-aligned'
    /** As wide as its content, not as the trigger. */
    fitContent?: boolean
    /** Hang it into the page's body even when the trigger lies in a dialog. */
    portalToBody?: boolean
    /** Keep it inside the main area around the trigger. */
    constrainToMain?: boolean
  }

export function SelectContent(props: SelectContentProps) {
  // Handed over as a function, so the content is made only when `PopupContent` calls for it.
  return <PopupContent kind="Select">{() => <Content {...props} />}</PopupContent>
}

function Content(props: SelectContentProps) {
  // What the positioner and this component use is taken out in two steps; only the rest reaches
  // the popup element.
  const { side, align = 'start', sideOffset = 4, collisionAvoidance, position = 'popper', fitContent = false, ...more } = props
  const { portalToBody = false, constrainToMain = false, className, onKeyDown, children, ...popupProps } = more
  const placement = useContext(SelectPortalContext)
  // Decides three things at once. In a dialog the portal hangs there, a backdrop lies behind the
  // list and the position is fixed. With no dialog, or with `portalToBody`, it is undefined: the
  // portal goes to the body, without a backdrop and positioned absolutely.
  const container = (!portalToBody && placement?.portalContainer) || undefined
  // The import of the same name at the top holds types only; this is the library itself.
  const { Select: BaseSelect } = popups()
  return (
    <BaseSelect.Portal ref={keepFocusLossInside} container={container} className="mv-popup-portal">
      {/* A press beside the list closes the list, and not the dialog around it as well. */}
      {container && <BaseSelect.Backdrop className="fixed inset-0 z-120" />}
      <BaseSelect.Positioner
        {...{ side, align, sideOffset, collisionAvoidance }}
        alignItemWithTrigger={position === 'item-aligned'}
        collisionBoundary={(constrainToMain && placement?.collisionBoundary) || undefined}
        collisionPadding={useSafeAreaPadding(placement?.isOpen ?? false)}
        positionMethod={container ? 'fixed' : 'absolute'}
        className="z-120 outline-none"
      >
        <BaseSelect.Popup
          data-slot="select-content"
          className={mergeClassNames(
            'mv-glass-popover mv-glass-floating z-120 flex max-h-(--available-height) max-w-(--available-width) flex-col rounded-lg',
            'text-ui text-elevated-foreground shadow-popup outline-none transition-opacity duration-100 ease-out data-ending-style:opacity-0',
            !fitContent && 'min-w-32',
            className,
          )}
          onKeyDownCapture={keepNamesWhole}
          onKeyDown={(event) => {
            // The caller's handler goes first, so `forwardListKeys` sees the event as the caller
            // has left it.
            onKeyDown?.(event)
            forwardListKeys(event)
          }}
          {...popupProps}
        >
          <ScrollableOverlay
            disableHorizontal
            preventOverscroll
            fillContainer={false}
            observeMutations={false}
            className="scroll-py-1"
            scrollbarClassName="overlay-scrollbar--flush overlay-scrollbar--dense"
          >
            <BaseSelect.List className={mergeClassNames('p-1', !fitContent && position === 'popper' && 'min-w-(--anchor-width)')}>
              <GradualChildren startValue={placement?.value}>{children}</GradualChildren>
            </BaseSelect.List>
          </ScrollableOverlay>
          <GlassRedrawGuard />
        </BaseSelect.Popup>
      </BaseSelect.Positioner>
    </BaseSelect.Portal>
  )
}

export function SelectGroup(props: BaseSelect.Group.Props) {
  const { Select: BaseSelect } = popups()
  return <BaseSelect.Group data-slot="select-group" {...props} />
}

export function SelectLabel({ className, ...props }: WithClassName<BaseSelect.GroupLabel.Props>) {
  const { Select: BaseSelect } = popups()
  return <BaseSelect.GroupLabel data-slot="select-label" className={mergeClassNames(menuLabelClasses, className)} {...props} />
}

/**
 * The library would take values of other kinds, but `onValueChange` above drops whatever isn't a
 * text.
 */
type SelectItemProps = WithClassName<Omit<BaseSelect.Item.Props, 'value'>> & { value: string }

/**
 * The check mark's column keeps its width on items that aren't chosen, so texts line up and don't
 * shift with the choice.
 */
export function SelectItem({ className, children, ...props }: SelectItemProps) {
  const { Select: BaseSelect } = popups()
  return (
    <BaseSelect.Item
      data-slot="select-item"
      className={className ? mergeClassNames(menuItemClasses, className) : menuItemClasses}
      {...props}
    >
      <BaseSelect.ItemText className="flex min-w-0 grow items-center gap-2">{children}</BaseSelect.ItemText>
      <span className="w-4 shrink-0">
        <BaseSelect.ItemIndicator render={<Icon name="check" />} />
      </span>
    </BaseSelect.Item>
  )
}

export function SelectSeparator({ className, ...props }: WithClassName<BaseSelect.Separator.Props>) {
  // Lists of options hold nothing but options for assistive technology.
  const look = mergeClassNames(menuSeparatorClasses, className)
  const { Select: BaseSelect } = popups()
  // `props` comes last, so a caller's `role` would replace this one.
  return <BaseSelect.Separator data-slot="select-separator" role="presentation" className={look} {...props} />
}
