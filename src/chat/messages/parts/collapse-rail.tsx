import type { MouseEvent } from 'react'

type CollapseRailProps = {
  /** Without it the `details` element around the rail is opened or closed. */
  onToggle?(): void
  topOffset?: number
  bottomOffset?: number
}

/** The line along the start of an open block: a click on it closes the block without a way back to its header. */
export function CollapseRail({ onToggle, topOffset: top = 0, bottomOffset: bottom = 0 }: CollapseRailProps) {
  const toggle = (event: MouseEvent<HTMLElement>) => {
    event.stopPropagation()
    if (onToggle) onToggle()
    else event.currentTarget.closest('details')?.toggleAttribute('open')
  }
  return (
    <div aria-hidden="true" className="group/rail absolute -start-[6px] w-[12px]" style={{ top, bottom }} onClick={toggle}>
      <div className="ms-[6px] h-full w-px bg-border transition-colors group-hover/rail:bg-muted-foreground" />
    </div>
  )
}
