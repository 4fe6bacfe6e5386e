import { useState } from 'react'
import { lateModule, useLateModule } from '../late-module'
import { latePopups } from '../popups/late-library'
import type { MobileOverlayProps } from './sheet'

const lateSheet = lateModule(() => import('./sheet'))

/** What a phone shows in place of dialogs, menus and pickers: a sheet that comes up from the bottom. */
export function MobileOverlay(props: MobileOverlayProps) {
  // A page has many sheets, and most of them never open.
  const [hasOpened, setHasOpened] = useState(props.open)
  if (props.open && !hasOpened) setHasOpened(true)
  const library = useLateModule(latePopups, props.open)
  const sheet = useLateModule(lateSheet, props.open)
  return hasOpened && library && sheet ? <sheet.Sheet {...props} /> : null
}
