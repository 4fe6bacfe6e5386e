import { useLayoutEffect, useRef } from 'react'
import { useChatActions } from '../../sessions/chat-scope'
import { isFingerAtWork } from '../../ui/finger-at-work'

/** When a picker of the composer closes the user writes on at once, unless they have pressed into something else. */
export function useFocusReturn(isOpen: boolean): void {
  const { focusInput } = useChatActions()
  const wasOpen = useRef(false)
  useLayoutEffect(() => {
    const focused = document.activeElement
    const isLeftBehind =
      focused === document.body || focused?.closest('[data-slot="popover-content"], [role="menu"], [data-chat-input-footer]')
    if (wasOpen.current && !isOpen && isLeftBehind && !isFingerAtWork()) focusInput()
    wasOpen.current = isOpen
  }, [isOpen, focusInput])
}
