import { useEffect } from 'react'
import { hideFocusRing } from './focus-ring'
import { EdgeSwipes } from './swipes/edge-swipes'

/** What is different where a finger does most of the work. */
export function Fingers() {
  useEffect(() => (matchMedia('(pointer: coarse)').matches ? hideFocusRing() : undefined), [])
  return <EdgeSwipes />
}
