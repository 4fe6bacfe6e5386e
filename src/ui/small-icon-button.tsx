import type { ReactNode } from 'react'
import { mergeClassNames } from './class-names'
import type { IconName } from './icons/icon'
import { IconButton } from './icon-button'

type SmallIconButtonProps = { icon: IconName; label: string; tooltip?: string; isPressed?: boolean; className?: string; onPress(): void }

/** For what is in the line of a call, a `group/call`, only while the mouse or the focus is there. */
export const shownOnHover = 'opacity-0 group-hover/call:opacity-100 group-has-focus-visible/call:opacity-100 pointer-coarse:opacity-100'

/** A control inside a card. Its click is not the card's. */
export function SmallIconButton({ icon, label, tooltip, isPressed, className, onPress }: SmallIconButtonProps) {
  return (
    <IconButton
      icon={icon}
      label={label}
      tooltip={tooltip}
      aria-pressed={isPressed}
      className={mergeClassNames(
        'mv-touch-target size-6 aria-pressed:bg-active aria-pressed:text-foreground pointer-coarse:size-7',
        className,
      )}
      iconClassName="size-3.5"
      onClick={(event) => {
        event.stopPropagation()
        onPress()
      }}
    />
  )
}

/**
 * Controls in the corner of a `group/corner`. With a mouse they show only while it is there, or the focus. They are on the right in all
 * languages: what they lie on is code, which begins at the left.
 */
export function CornerControls({ children }: { children: ReactNode }) {
  return (
    <div
      className={
        'absolute top-1 right-1 z-20 flex rounded-md bg-background opacity-0 ring ring-border transition-opacity empty:hidden ' +
        'group-hover/corner:opacity-100 group-has-focus-visible/corner:opacity-100 focus-within:opacity-100 pointer-coarse:opacity-100'
      }
    >
      {children}
    </div>
  )
}
