/*
 * Draws one item of a list as a selectable row, with its actions in a menu. The same entries serve
 * a button at the row's end and a context menu on the whole row; an item without actions gets
 * neither. Drafts pass through the same row: `toDraftRow` turns their unfinished fields into an
 * ordinary listed item. The row keeps no state, as the list tells it whether it is selected and
 * what a click does.
 */
import type { ReactNode } from 'react'
import { useI18n } from '../../../../i18n/i18n-provider'
import { StatusBadge } from '../../../../ui/badges'
import { mergeClassNames } from '../../../../ui/class-names'
import { IconButton } from '../../../../ui/icon-button'
import { Icon, type IconName } from '../../../../ui/icons/icon'
import { ContextMenu, ContextMenuContent, ContextMenuTrigger } from '../../../../ui/popups/context-menu'
import { DropdownMenu, DropdownMenuContent, DropdownMenuItem, DropdownMenuTrigger } from '../../../../ui/popups/dropdown-menu'
import { draftName } from '../editing/drafts'
import { ScopeMark } from '../scope-mark'

/**
 * The label is also the React key of its entry, so labels must differ within one item.
 */
export type ItemAction = { label: string; icon: IconName; isDestructive?: boolean; onSelect(): void }

export type ListedItem = {
  /**
   * Identifies the item for selection, and serves as its key in the list if there is no `id`.
   */
  name: string
  /** Where two items of the list can have one name. */
  id?: string
  /** Left out: the name. */
  label?: string
  /**
   * The list's search looks through this too, not only through the label and name.
   */
  description?: string
  /** Before the name. */
  icon?: ReactNode
  /** Behind the name: its state, for instance. */
  marker?: ReactNode
  /** It belongs to the project, not to the user. */
  isOfProject?: boolean
  /** It has been begun and isn't created yet. */
  isDraft?: boolean
  /**
   * Keeps the label in the muted colour even when the row is selected.
   */
  isMuted?: boolean
  actions?: readonly ItemAction[]
  /** Where its name doesn't tell. */
  isSelected?: boolean
  /**
   * Takes the place of the list's own `onSelect` for this row.
   */
  onSelect?(): void
}

/** `unnamed`: for one whose name is being typed anew. */
export function toDraftRow({ name = '', description }: { name?: string; description?: string | null }, unnamed: string): ListedItem {
  // Each draft gets the same `name`, so selection doesn't depend on what is typed. The typed name
  // is only the label: "  " trims to nothing and shows `unnamed`. A null description becomes
  // undefined, which is what `ListedItem` allows.
  return { name: draftName, label: name.trim() || unnamed, description: description ?? undefined, isDraft: true }
}

type ItemRowProps = { item: ListedItem; isSelected: boolean; onSelect(): void }

/**
 * `isSelected` and `onSelect` come from the props, not from `item`: the list has already weighed
 * the item's own values against its defaults.
 */
export function ItemRow({ item, isSelected, onSelect }: ItemRowProps) {
  const { t } = useI18n()
  // `name` must be unpacked before `label`, whose default it is. The default applies only to
  // undefined, so an empty label would stay empty.
  const { name, label = name, description, icon, marker, isOfProject = false, isDraft = false, isMuted = false, actions = [] } = item
  const entries = actions.map((action) => (
    <DropdownMenuItem key={action.label} variant={action.isDestructive ? 'destructive' : undefined} onSelect={action.onSelect}>
      <Icon name={action.icon} />
      {action.label}
    </DropdownMenuItem>
  ))
  // The menu's button lies beside the main button, not in it, since buttons can't be nested. It is
  // hidden by opacity alone, so the keyboard still reaches it, and focus makes it visible. On
  // touch and narrow screens, where hovering can't be relied on, it always shows.
  const row = (
    <div
      className={mergeClassNames(
        'group/row relative flex items-center rounded-md hover:bg-hover',
        isSelected && 'bg-active hover:bg-active',
      )}
    >
      <button
        type="button"
        data-row-main
        aria-current={isSelected ? 'page' : undefined}
        className={mergeClassNames(
          'flex min-h-8 min-w-0 grow flex-col justify-center rounded-md py-1.5 ps-2 text-start pointer-coarse:min-h-touch',
          'pe-2',
          // Room for the menu's button, as long as that shows.
          entries.length > 0 &&
            'group-hover/row:pe-9 group-has-focus-visible/row:pe-9 group-has-data-popup-open/row:pe-9 max-sm:pe-9 pointer-coarse:pe-12',
        )}
        onClick={onSelect}
      >
        <span className="flex w-full min-w-0 items-center gap-1.5">
          {icon}
          <bdi className={mergeClassNames('truncate text-ui', (isMuted || !isSelected) && 'text-muted-foreground')}>{label}</bdi>
          {marker}
          {isOfProject && <ScopeMark scope="project" />}
          {isDraft && (
            <StatusBadge tone="info" className="ms-auto">
              {t('settings.item.notCreated')}
            </StatusBadge>
          )}
        </span>
        {description && <bdi className="w-full truncate text-meta text-faint-foreground">{description}</bdi>}
      </button>
      {entries.length > 0 && (
        <DropdownMenu>
          <DropdownMenuTrigger asChild>
            <IconButton
              icon="more-2"
              label={t('settings.item.actions.more', { name: label })}
              hasTooltip={false}
              className={mergeClassNames(
                'absolute end-1 opacity-0 group-hover/row:opacity-100 focus-visible:opacity-100 data-popup-open:opacity-100',
                'pointer-coarse:size-touch pointer-coarse:opacity-100 max-sm:opacity-100',
              )}
            />
          </DropdownMenuTrigger>
          <DropdownMenuContent align="end">{entries}</DropdownMenuContent>
        </DropdownMenu>
      )}
    </div>
  )
  // Without entries there is no context menu to open, so a right click keeps the browser's own.
  if (entries.length === 0) return row
  return (
    <ContextMenu>
      <ContextMenuTrigger render={row} />
      <ContextMenuContent>{entries}</ContextMenuContent>
    </ContextMenu>
  )
}
