/*
 * Draws a small ghost button with a muted icon before its children. It keeps no state: a click
 * goes straight to the caller's handler.
 */
import type { ReactNode } from 'react'
import { Button } from '../../ui/button'
import { Icon, type IconName } from '../../ui/icons/icon'

/** A button of the bar above selected text. */
export function SelectionButton({ icon, onClick, children }: { icon: IconName; onClick(): void; children: ReactNode }) {
  return (
    <Button variant="ghost" size="sm" className="px-2 text-foreground pointer-coarse:h-touch" onClick={onClick}>
      <Icon name={icon} className="size-3.5 text-muted-foreground" />
      {children}
    </Button>
  )
}
