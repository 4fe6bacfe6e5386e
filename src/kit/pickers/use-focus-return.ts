import { useLayoutEffect, useRef } from 'react'
import { useChatActions } from '../../sessions/chat-scope'
import { isFingerAtWork } from '../../ui/finger-at-work'
import { isTextEntryTarget } from '../../ui/text-entry'

/**
 * When a picker of the composer closes the user writes on at once, unless they have pressed into something else: in the message,
 * or after Escape in the field where they were. Answers what to tell why it closes.
 */
export function useFocusReturn(isOpen: boolean): (reason: string) => void {
  const { focusInput } = useChatActions()
  const wasOpen = useRef(false)
  const fieldBefore = useRef<HTMLElement | null>(null)
  const isGivenUp = useRef(false)
  useLayoutEffect(() => {
    const focused = document.activeElement as HTMLElement | null
    if (isOpen && !wasOpen.current) {
      fieldBefore.current = isTextEntryTarget(focused) ? focused : null
      isGivenUp.current = false
    }
    const isLeftBehind =
      focused === document.body || focused?.closest('[data-slot="popover-content"], [role="menu"], [data-chat-input-footer]')
    if (wasOpen.current && !isOpen && isLeftBehind && !isFingerAtWork()) {
      if (isGivenUp.current && fieldBefore.current?.isConnected) fieldBefore.current.focus()
      else focusInput()
    }
    wasOpen.current = isOpen
  }, [isOpen, focusInput])
  return (reason) => void (isGivenUp.current = reason === 'escape-key')
}
