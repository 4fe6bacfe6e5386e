import { useCallback, useEffect, useRef, useState, type RefObject } from 'react'
import { enterOverlayStack } from '../dialogs/overlay-stack'

type OpenState<Details> = {
  open?: boolean
  defaultOpen?: boolean
  onOpenChange?: (open: boolean, details: Details) => void
}

/** Whether the popup of a headless root is open, controlled or not. The root gets the answered `onOpenChange`. */
export function usePopupOpenState<Details extends { isCanceled: boolean }>({
  open,
  defaultOpen = false,
  onOpenChange,
}: OpenState<Details>) {
  const [isOpenByItself, setOpenByItself] = useState(defaultOpen)
  const followOpenChange = useCallback(
    (nextOpen: boolean, details: Details) => {
      onOpenChange?.(nextOpen, details)
      if (!details.isCanceled) setOpenByItself(nextOpen)
    },
    [onOpenChange],
  )
  return { isOpen: open ?? isOpenByItself, onOpenChange: followOpenChange }
}

export type PopupActions = { close: () => void; unmount: () => void }

/** The headless root fills the answered reference. While open, its popup is what a phone's back gesture closes first. */
export function usePopupActions(isOpen: boolean): RefObject<PopupActions | null> {
  const actionsRef = useRef<PopupActions | null>(null)
  useEffect(() => (isOpen ? enterOverlayStack(() => actionsRef.current?.close()) : undefined), [isOpen])
  return actionsRef
}
