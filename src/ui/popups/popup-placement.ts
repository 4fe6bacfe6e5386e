import { useCallback, useMemo, useState } from 'react'

/** Where a menu or select hangs its popup in the page, and what the popup may have to stay inside. */
export type PopupPlacement = {
  /** None: the document's body. */
  portalContainer: HTMLElement | null
  /** The main area around the trigger. Only popups that ask for it keep to it. */
  collisionBoundary: HTMLElement | null
  setPortalContainer: (container: HTMLElement | null) => void
  setCollisionBoundary: (boundary: HTMLElement | null) => void
}

/** The dialog or sheet that an element lies in. */
export function closestDialogElement(element: Element | null): HTMLElement | null {
  return element?.closest<HTMLElement>('[data-slot="dialog-content"], [role="dialog"]') ?? null
}

export function usePopupPlacement(): PopupPlacement {
  const [portalContainer, setPortalContainer] = useState<HTMLElement | null>(null)
  const [collisionBoundary, setCollisionBoundary] = useState<HTMLElement | null>(null)
  return useMemo(
    () => ({ portalContainer, collisionBoundary, setPortalContainer, setCollisionBoundary }),
    [portalContainer, collisionBoundary],
  )
}

type TriggerHandler<Event> = ((event: Event) => void) | undefined

/**
 * Handlers for a trigger that look up the place of its popup anew with each press and focus: by then a dialog may have
 * opened around it. What they replace is called after them.
 */
export function usePlacementHandlers<Press extends { currentTarget: Element }, Focus extends { currentTarget: Element }>(
  placement: PopupPlacement | null,
  onPointerDownCapture: TriggerHandler<Press>,
  onFocusCapture: TriggerHandler<Focus>,
) {
  const look = useCallback(
    (trigger: Element) => {
      placement?.setCollisionBoundary(trigger.closest('main'))
      placement?.setPortalContainer(closestDialogElement(trigger))
    },
    [placement],
  )
  return {
    onPointerDownCapture: (event: Press) => {
      look(event.currentTarget)
      onPointerDownCapture?.(event)
    },
    onFocusCapture: (event: Focus) => {
      look(event.currentTarget)
      onFocusCapture?.(event)
    },
  }
}

/**
 * Reference for the portal of a popup. Browsers report the focus as lost when a popup that has it goes away, and a dialog
 * around it would then take the focus that belongs to the trigger. The listener stays until the element is gone.
 */
export function keepFocusLossInside(portal: HTMLElement | null): void {
  portal?.addEventListener('focusout', (event) => {
    if (!event.relatedTarget) event.stopPropagation()
  })
}
