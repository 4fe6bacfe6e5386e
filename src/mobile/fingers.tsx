import { useEffect } from 'react'
import { quietFocus } from './focus/quiet-focus'
import { EdgeSwipes } from './swipes/edge-swipes'

/** What is different where a finger does most of the work. */
export function Fingers() {
  useEffect(() => (matchMedia('(pointer: coarse)').matches ? quietFocus() : undefined), [])
  return <EdgeSwipes />
}
