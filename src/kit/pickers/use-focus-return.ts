import { useLayoutEffect, useRef } from 'react'
import { useChatActions } from '../../sessions/chat-scope'
import { getFocusedAtPress, getPressedField, isFingerAtWork } from '../../ui/finger-at-work'
import { isTextEntryTarget } from '../../ui/text-entry'

/**
 * When a picker of the composer closes the user writes on at once, unless they have pressed into something else: in the message,
 * or after Escape in the field where they were. A finger gets the keyboard back only if it was there before. Answers what to tell why
 * it closes.
 */
export function useFocusReturn(isOpen: boolean): (reason: string) => void {
  const { focusInput } = useChatActions()
  const wasOpen = useRef(false)
  const fieldBefore = useRef<HTMLElement | null>(null)
  const isGivenUp = useRef(false)
  useLayoutEffect(() => {
    const focused = document.activeElement as HTMLElement | null
    if (isOpen && !wasOpen.current) {
      const before = isFingerAtWork() ? (getFocusedAtPress() as HTMLElement | null) : focused
      fieldBefore.current = isTextEntryTarget(before) ? before : null
      isGivenUp.current = false
    }
    const isLeftBehind =
      focused === document.body || focused?.closest('[data-slot="popover-content"], [role="menu"], [data-chat-input-footer]')
    if (wasOpen.current && !isOpen && isLeftBehind) {
      const isFinger = isFingerAtWork()
      const pressed = getPressedField()
      if ((isGivenUp.current || isFinger) && fieldBefore.current?.isConnected) fieldBefore.current.focus()
      else if (!isFinger) {
        const writeOn = () => (pressed ? pressed.focus() : focusInput())
        writeOn()
        // The rest of the press that has closed a menu may take the focus away once more.
        setTimeout(() => document.activeElement === document.body && writeOn())
      }
    }
    wasOpen.current = isOpen
  }, [isOpen, focusInput])
  return (reason) => void (isGivenUp.current = reason === 'escape-key')
}
