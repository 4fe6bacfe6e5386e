/*
 * Draws a starter as a chip with optional corner buttons, and the trash that chips are dropped on.
 * The chips don't handle dragging themselves: they carry data attributes by which
 * `watchStarterDrags` finds them, and it sets others that their classes react to.
 */
import type { ComponentProps } from 'react'
import { useI18n } from '../../i18n/i18n-provider'
import { Button } from '../../ui/button'
import { mergeClassNames } from '../../ui/class-names'
import { Icon } from '../../ui/icons/icon'
import { IconButton } from '../../ui/icon-button'
import type { DraftStarterItem } from './starter-items'

/**
 * The two optional callbacks double as switches: a corner button appears only if its callback is
 * given.
 */
type DraftStarterChipProps = {
  item: DraftStarterItem
  disabled: boolean
  onSubmit(item: DraftStarterItem): void
  /** Left out where a finger would hit the corner by mistake. */
  onRemove?(item: DraftStarterItem): void
  /**
   * Called for sharing and for taking back alike; `item.shared` tells which.
   */
  onToggleShared?(item: DraftStarterItem): void
}

/**
 * `data-starter` and `data-group` must stay on the outer element, as a drag measures and moves it
 * among those of the same group. A shared starter is marked `data-no-drag` and gets no remove
 * button; it has to be made personal first.
 */
export function DraftStarterChip({ item, disabled, onSubmit, onRemove, onToggleShared }: DraftStarterChipProps) {
  const { t } = useI18n()
  return (
    <li
      data-starter={item.id}
      data-group={item.group}
      data-no-drag={item.shared || undefined}
      className="group relative max-w-[calc(100%-0.5rem)] data-dragged:z-10 data-dragged:opacity-60"
    >
      <Button
        variant="chip"
        size="sm"
        disabled={disabled}
        title={item.shared ? t('chat.draftStarters.sharedTitle') : undefined}
        className="max-w-full touch-manipulation rounded-lg font-normal pointer-coarse:h-9"
        onClick={() => onSubmit(item)}
      >
        <Icon name={item.icon} className="size-3.5" />
        <bdi className="truncate">{item.label}</bdi>
      </Button>
      {onToggleShared && (
        <CornerButton
          icon={item.shared ? 'user' : 'team'}
          label={t(item.shared ? 'chat.draftStarters.makePersonal' : 'chat.draftStarters.share', { name: item.label })}
          className="-start-1.5"
          onClick={() => onToggleShared(item)}
        />
      )}
      {onRemove && !item.shared && (
        <CornerButton
          icon="close"
          label={t('chat.draftStarters.removeNamed', { name: item.label })}
          className="-end-1.5"
          onClick={() => onRemove(item)}
        />
      )}
    </li>
  )
}

/**
 * Invisible until the chip is hovered or the button has keyboard focus. It uses opacity, so it can
 * still be reached by Tab. `className` is taken out of the props; otherwise the spread would
 * replace the merged classes.
 */
function CornerButton({ className, ...props }: ComponentProps<typeof IconButton>) {
  const look = 'absolute -top-1.5 size-4 rounded-full bg-popover opacity-0 shadow-popup group-hover:opacity-100 focus-visible:opacity-100'
  return <IconButton iconClassName="size-2.5" className={mergeClassNames(look, 'hover:bg-popover', className)} {...props} />
}

/**
 * Found by `data-starter-trash` on each move of a drag, so it may appear after the drag has begun.
 * `data-over` is set from there while the trash is the nearest target.
 */
export function DraftStarterTrash() {
  const { t } = useI18n()
  return (
    <span
      data-starter-trash=""
      role="img"
      aria-label={t('chat.draftStarters.remove')}
      className="grid size-9 place-items-center rounded-lg border border-dashed data-over:border-error data-over:text-error"
    >
      <Icon name="delete-bin" />
    </span>
  )
}
