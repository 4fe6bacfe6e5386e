import { type ComponentProps, useLayoutEffect, useRef } from 'react'
import { createPortal } from 'react-dom'
import { mergeClassNames } from '../../ui/class-names'
import { useSharedRef } from '../../ui/shared-ref'

const margin = 8
const gap = 6
/** The window's own bar lies there. */
const topLimit = 52
/** In pixels. The handles of a selection hang below it. */
const handleHeight = 24

/** Phones have a menu of their own for selected text, above it where there is room, and it lies over the page. */
const hasSystemMenu = () => matchMedia('(pointer: coarse)').matches && getSelection()?.isCollapsed === false

/** Without what a phone's keyboard covers, also where only the phone's application knows of it. */
function visibleHeight(): number {
  const inset = parseFloat(document.documentElement.style.getPropertyValue('--mv-keyboard-inset')) || 0
  return Math.min(visualViewport ? visualViewport.height * visualViewport.scale : innerHeight, innerHeight - inset)
}

/** Looks again in the next frame whenever texts may have moved, other than by a change within `layer`. Answers how to stop. */
export function watchLayout(look: () => void, layer?: Element): () => void {
  let frame = 0
  const lookSoon = () => {
    cancelAnimationFrame(frame)
    frame = requestAnimationFrame(look)
  }
  const listeners = new AbortController()
  document.addEventListener('scroll', lookSoon, { capture: true, passive: true, signal: listeners.signal })
  window.addEventListener('resize', lookSoon, { signal: listeners.signal })
  window.addEventListener('mv:keyboard-settled', lookSoon, { signal: listeners.signal })
  visualViewport?.addEventListener('resize', lookSoon, { signal: listeners.signal })
  // Lines above the text come and go without any scrolling.
  const changes = new MutationObserver((records) => {
    if (records.some(({ target }) => !layer?.contains(target))) lookSoon()
  })
  changes.observe(document.body, { subtree: true, childList: true, characterData: true, attributeFilter: ['style', 'class', 'inert'] })
  return () => {
    listeners.abort()
    changes.disconnect()
    cancelAnimationFrame(frame)
  }
}

type AnchoredLayerProps = ComponentProps<'div'> & {
  /** Where the text is that the layer is about; null when it is gone. Must be stable. */
  getAnchorRect(): DOMRect | null
  /** Without it the layer stays where it is. Must be stable. */
  onAnchorLost?(): void
}

/** Floats above a piece of text, or below it where there is no room, and follows it. */
export function AnchoredLayer({ getAnchorRect, onAnchorLost, ref, className, ...props }: AnchoredLayerProps) {
  const layerRef = useRef<HTMLDivElement>(null)
  useLayoutEffect(() => {
    const layer = layerRef.current
    if (!layer) return undefined
    const place = () => {
      const anchor = getAnchorRect()
      if (!anchor) return onAnchorLost?.()
      const { offsetWidth: width, offsetHeight: height } = layer
      const lowest = visibleHeight() - margin - height
      const above = anchor.top - gap - height
      const belowHandles = anchor.bottom + handleHeight
      const top = hasSystemMenu() && belowHandles <= lowest ? belowHandles : above >= topLimit ? above : anchor.bottom + gap
      const left = anchor.left + (anchor.width - width) / 2
      layer.style.left = `${Math.round(Math.max(margin, Math.min(left, innerWidth - margin - width)))}px`
      layer.style.top = `${Math.round(Math.max(topLimit, Math.min(top, lowest)))}px`
    }
    const stopWatching = watchLayout(place, layer)
    const sizes = new ResizeObserver(place)
    sizes.observe(layer)
    place()
    return () => {
      stopWatching()
      sizes.disconnect()
    }
  }, [getAnchorRect, onAnchorLost])

  return createPortal(
    <div
      ref={useSharedRef(layerRef, ref)}
      className={mergeClassNames('app-region-no-drag fixed z-50 flex w-max rounded-lg bg-popover p-1 text-ui shadow-popup', className)}
      {...props}
    />,
    document.body,
  )
}

/** Null for a range whose text has left the page. */
export function rectOfRange(range: Range | undefined): DOMRect | null {
  return range && !range.collapsed && range.startContainer.isConnected ? range.getBoundingClientRect() : null
}
