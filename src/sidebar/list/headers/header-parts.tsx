import { useState, type ComponentProps, type ReactNode } from 'react'
import { mergeClassNames } from '../../../ui/class-names'
import { Icon } from '../../../ui/icons/icon'
import { ownEvents } from '../../../kit/rows/action-menu'
import '../../rows/rows.css'
import { useSidebarOptions } from '../../sidebar-options'
import { whenPointerStays } from '../virtual-list/viewport'

// What the headers of activities, projects, groups and folders are made of.

type HeaderRowProps = ComponentProps<'div'> & { isMenuOpen?: boolean; actions?: ReactNode }

/** The buttons of a header show while it is pointed at or has the focus. */
export function HeaderRow({ isMenuOpen = false, actions, className, onFocus, children, ...props }: HeaderRowProps) {
  const { alwaysShowActions } = useSidebarOptions()
  // Buttons with their tooltips and menus are the dear part of a header, and most headers only scroll by.
  const [wasVisited, setVisited] = useState(false)
  const hasActions = Boolean(actions) && (wasVisited || alwaysShowActions || isMenuOpen)
  return (
    <div
      data-actions={hasActions ? (alwaysShowActions ? 'always' : isMenuOpen ? 'open' : 'hover') : undefined}
      className={mergeClassNames('mv-row h-7 hover:bg-hover data-[actions=open]:bg-hover', className)}
      onPointerEnter={({ currentTarget }) => whenPointerStays(currentTarget, () => setVisited(true))}
      onFocus={(event) => {
        setVisited(true)
        onFocus?.(event)
      }}
      {...props}
    >
      {children}
      {hasActions && (
        <div className="mv-row-actions font-normal" {...ownEvents}>
          {actions}
        </div>
      )}
    </div>
  )
}

type HeaderButtonProps = ComponentProps<'button'> & {
  /** Undefined: it can't be closed. */
  collapsed?: boolean
  /** Left out where the header has a button of its own for that. */
  glyph?: ReactNode
}

/** Opens and closes what is below the header. */
export function HeaderButton({ collapsed, glyph, children, ...props }: HeaderButtonProps) {
  return (
    <button
      type="button"
      // The row draws the focus ring of its child with this role.
      role="button"
      data-row-main
      aria-expanded={collapsed === undefined ? undefined : !collapsed}
      {...props}
      className="mv-row-line flex min-w-0 grow items-center gap-2 self-stretch text-start outline-none active:opacity-70"
    >
      {glyph && <HeaderLead collapsed={collapsed}>{glyph}</HeaderLead>}
      {children}
    </button>
  )
}

/** A chevron takes the place of the glyph while the header is pointed at, and for good where nobody points. */
export function HeaderLead({ collapsed, children }: { collapsed: boolean | undefined; children: ReactNode }) {
  const { alwaysShowActions } = useSidebarOptions()
  const canToggle = collapsed !== undefined
  return (
    <span className="mv-row-lead">
      {!(canToggle && alwaysShowActions) && <span className="mv-row-glyph flex">{children}</span>}
      {canToggle && (
        <span className="mv-row-chevron text-muted-foreground">
          <Icon name={collapsed ? 'arrow-right-s' : 'arrow-down-s'} className="size-3.5" />
        </span>
      )}
    </span>
  )
}

export function HeaderCount({ count }: { count: number }) {
  if (count === 0) return null
  return (
    <span aria-hidden="true" className="mv-row-marks ms-auto text-micro font-normal text-faint-foreground tabular-nums">
      {count}
    </span>
  )
}
