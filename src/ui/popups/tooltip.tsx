// Only the provider comes with this import: the rest is the late library's.
import { Tooltip as BaseTooltip } from '@base-ui/react/tooltip'
import { createContext, useContext, useState } from 'react'
import { renderOrChildren } from '../as-child'
import { mergeClassNames, type WithClassName } from '../class-names'
import { GlassRedrawGuard } from '../glass-redraw-guard'
import { useLongPress, type LongPressHandlers } from '../long-press'
import { popups } from './late-library'
import { PopupContent, PopupRoot, PopupTrigger } from './popup-parts'
import { RenderGuard } from '../render-guard'

type TooltipProviderProps = BaseTooltip.Provider.Props & {
  delayDuration?: number
  skipDelayDuration?: number
}

/** Sets how long the pointer rests before tooltips below open (ms). Once one is open its neighbours follow at once. */
export function TooltipProvider({ delay, closeDelay, delayDuration, skipDelayDuration, ...props }: TooltipProviderProps) {
  return <BaseTooltip.Provider delay={delay ?? delayDuration ?? 0} closeDelay={closeDelay ?? skipDelayDuration} {...props} />
}

let lastKey = ''
globalThis.window?.addEventListener('keydown', ({ key }) => (lastKey = key), { capture: true })
// Safari takes every focus that a script gives after a press for one that keys have moved.
globalThis.window?.addEventListener('pointerdown', () => (lastKey = 'none'), { capture: true })

let lastPress = { clientX: -1, clientY: -1 }
globalThis.window?.addEventListener('mousedown', ({ clientX, clientY }) => (lastPress = { clientX, clientY }), { capture: true })

const focusMovers = /^(?:Tab|Arrow|Home|End|Page|F\d)/

/**
 * A hint belongs neither beside the menu that its element has opened, nor on an element that got the focus back from a menu or a
 * sheet, nor on one that a press has brought under a mouse at rest.
 */
function isInTheWay({ reason, trigger, event }: BaseTooltip.Root.ChangeEventDetails): boolean {
  if (event instanceof MouseEvent && event.clientX === lastPress.clientX && event.clientY === lastPress.clientY) return true
  if (trigger?.getAttribute('aria-expanded') === 'true') return true
  return reason === 'trigger-focus' && lastKey !== '' && !focusMovers.test(lastKey)
}

const LongPressContext = createContext<LongPressHandlers | null>(null)

type TooltipProps = BaseTooltip.Root.Props & { delayDuration?: number }

/**
 * An explanation shown by hover, keyboard focus or, on touch, a long press. It often lies over the next button, so it gives way to a
 * mouse on its way there. Only where its text has to be scrolled or read closely does it stay under the mouse.
 */
export function Tooltip({ open, defaultOpen = false, onOpenChange, delayDuration, disableHoverablePopup = true, ...props }: TooltipProps) {
  const [isOpenByItself, setOpenByItself] = useState(defaultOpen)
  const longPress = useLongPress(
    () => setOpenByItself(true),
    () => setOpenByItself(false),
  )
  const followOpenChange: TooltipProps['onOpenChange'] = (nextOpen, details) => {
    if (nextOpen && isInTheWay(details)) return details.cancel()
    // Escape is meant for what the hint belongs to.
    if (details.reason === 'escape-key') details.allowPropagation()
    onOpenChange?.(nextOpen, details)
    if (!details.isCanceled) setOpenByItself(nextOpen)
  }
  const tooltip = (
    <LongPressContext value={open === undefined ? longPress : null}>
      <PopupRoot kind="Tooltip" props={{ open: open ?? isOpenByItself, onOpenChange: followOpenChange, disableHoverablePopup, ...props }} />
    </LongPressContext>
  )
  return delayDuration === undefined ? tooltip : <TooltipProvider delay={delayDuration}>{tooltip}</TooltipProvider>
}

type TooltipTriggerProps = BaseTooltip.Trigger.Props & { asChild?: boolean }

export function TooltipTrigger(props: TooltipTriggerProps) {
  return (
    <RenderGuard fallback={props.children}>
      <Trigger {...props} />
    </RenderGuard>
  )
}

function Trigger({ asChild, children, ...props }: TooltipTriggerProps) {
  const longPress = useContext(LongPressContext)
  const handlers: BaseTooltip.Trigger.Props = {
    onPointerDown(event) {
      props.onPointerDown?.(event)
      longPress?.onPointerDown(event)
    },
    onPointerMove(event) {
      props.onPointerMove?.(event)
      longPress?.onPointerMove(event)
    },
    onPointerUp(event) {
      props.onPointerUp?.(event)
      longPress?.onPointerEnd()
    },
    onPointerCancel(event) {
      props.onPointerCancel?.(event)
      longPress?.onPointerEnd()
    },
    onClickCapture(event) {
      longPress?.onClickCapture(event)
      if (!event.defaultPrevented) props.onClickCapture?.(event)
    },
    onContextMenu(event) {
      longPress?.onContextMenu(event)
      if (!event.defaultPrevented) props.onContextMenu?.(event)
    },
  }
  const drawn = renderOrChildren(asChild, children, props.render)
  return <PopupTrigger kind="Tooltip" props={{ 'data-slot': 'tooltip-trigger', ...props, ...handlers, ...drawn }} />
}

type TooltipContentProps = WithClassName<BaseTooltip.Popup.Props> & {
  side?: 'top' | 'bottom' | 'left' | 'right'
  align?: 'start' | 'center' | 'end'
  /** Moves the tooltip further away (px). */
  sideOffset?: number
  showArrow?: boolean
}

export function TooltipContent(props: TooltipContentProps) {
  return (
    <PopupContent kind="Tooltip">
      {() => (
        <RenderGuard>
          <Content {...props} />
        </RenderGuard>
      )}
    </PopupContent>
  )
}

/** Between the tooltip and what it explains. */
const gap = 4

function Content({ side, align, sideOffset = 0, showArrow = false, className, children, ...props }: TooltipContentProps) {
  const { Tooltip: Base } = popups()
  return (
    <Base.Portal>
      <Base.Positioner side={side} align={align} sideOffset={sideOffset + gap} className="z-50">
        <Base.Popup
          data-slot="tooltip-content"
          className={mergeClassNames(
            'mv-glass-tooltip z-50 max-w-72 origin-(--transform-origin) rounded-md px-2 py-1 text-meta text-foreground shadow-popup',
            'transition-[opacity,scale] duration-150 ease-out data-instant:transition-none',
            'data-starting-style:scale-95 data-starting-style:opacity-0 data-ending-style:scale-95 data-ending-style:opacity-0',
            !showArrow && 'overflow-hidden',
            className,
          )}
          {...props}
        >
          {children}
          <GlassRedrawGuard />
          {showArrow && <Base.Arrow className="mv-tooltip-arrow" />}
        </Base.Popup>
      </Base.Positioner>
    </Base.Portal>
  )
}
