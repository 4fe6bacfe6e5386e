import { useRef } from 'react'

/** For a form that goes when it is done: whoever uses the keyboard goes on at the button that opened it. */
export function useOpener() {
  const opener = useRef<HTMLButtonElement>(null)
  // Only then is the button there again.
  const returnFocus = () => void setTimeout(() => opener.current?.focus())
  return { opener, returnFocus }
}
