import { useDroppable } from '@dnd-kit/core'
import { useSortable } from '@dnd-kit/sortable'
import { useI18n } from '../../i18n/i18n-provider'
import { Button } from '../../ui/button'
import { mergeClassNames } from '../../ui/class-names'
import { Icon, type IconName } from '../../ui/icon'
import type { DraftStarterItem } from './starter-items'

type DraftStarterChipProps = {
  item: DraftStarterItem
  disabled: boolean
  onSubmit(item: DraftStarterItem): void
  /** Left out where a finger would hit the corner by mistake. */
  onRemove?(item: DraftStarterItem): void
  onToggleShared?(item: DraftStarterItem): void
}

export function DraftStarterChip({ item, disabled, onSubmit, onRemove, onToggleShared }: DraftStarterChipProps) {
  const { t } = useI18n()
  const { setNodeRef, listeners, transform, transition, isDragging } = useSortable({ id: item.id, disabled: item.shared })
  return (
    <li
      ref={setNodeRef}
      className={mergeClassNames('group relative max-w-[calc(100%-0.5rem)]', isDragging && 'z-10 opacity-60')}
      style={{
        translate: transform ? `${transform.x}px ${transform.y}px` : undefined,
        transition: transition?.replace('transform', 'translate'),
      }}
    >
      <Button
        variant="chip"
        size="sm"
        disabled={disabled}
        title={item.shared ? t('chat.draftStarters.sharedTitle') : undefined}
        className="max-w-full touch-manipulation rounded-lg font-normal pointer-coarse:h-9"
        onClick={() => onSubmit(item)}
        {...listeners}
      >
        <Icon name={item.icon} className="size-3.5" />
        <bdi className="truncate">{item.label}</bdi>
      </Button>
      {onToggleShared && (
        <CornerButton
          icon={item.shared ? 'user' : 'team'}
          label={t(item.shared ? 'chat.draftStarters.makePersonal' : 'chat.draftStarters.share')}
          className="-start-1.5"
          onClick={() => onToggleShared(item)}
        />
      )}
      {onRemove && !item.shared && (
        <CornerButton icon="close" label={t('chat.draftStarters.remove')} className="-end-1.5" onClick={() => onRemove(item)} />
      )}
    </li>
  )
}

function CornerButton({ icon, label, className, onClick }: { icon: IconName; label: string; className: string; onClick(): void }) {
  return (
    <button
      type="button"
      aria-label={label}
      title={label}
      className={mergeClassNames(
        'absolute -top-1.5 grid size-4 place-items-center rounded-full bg-popover text-muted-foreground opacity-0 shadow-popup',
        'group-hover:opacity-100 hover:text-foreground focus-visible:opacity-100 active:bg-active',
        className,
      )}
      onClick={onClick}
    >
      <Icon name={icon} className="size-2.5" />
    </button>
  )
}

export const trashId = 'trash'

export function DraftStarterTrash() {
  const { t } = useI18n()
  const { setNodeRef, isOver } = useDroppable({ id: trashId })
  return (
    <span
      ref={setNodeRef}
      role="img"
      aria-label={t('chat.draftStarters.remove')}
      className={mergeClassNames('grid size-9 place-items-center rounded-lg border border-dashed', isOver && 'border-error text-error')}
    >
      <Icon name="delete-bin" />
    </span>
  )
}
