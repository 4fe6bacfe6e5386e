/*
 * Draws one entry either as a card in a list or opened as a detail, along with the pin button and
 * menu that both can carry. A card hands its press to onOpen and a detail hands Escape or its back
 * button to onClose; which entry is open is the caller's state. Controls take isAlwaysShown where
 * there is no card to hover over, as their usual classes hide them until the surrounding
 * group/entry is hovered or focused.
 */
import { type KeyboardEvent, type ReactNode, useLayoutEffect, useRef, useState } from 'react'
import { useI18n } from '../../i18n/i18n-provider'
import { mergeClassNames } from '../../ui/class-names'
import { useCloseOnBack } from '../../ui/dialogs/use-close-on-back'
import { IconButton } from '../../ui/icon-button'
import { keepWriter } from '../../ui/keep-focus'
import { isPlainEscape } from '../../ui/list-keys'
import { DropdownMenu, DropdownMenuContent, DropdownMenuItem, DropdownMenuTrigger } from '../../ui/popups/dropdown-menu'

// What the lists of notes, to-dos, plans and memories are made of.

/** For controls of a `group/entry`: with a mouse they show while it is there, or the focus. */
export const shownWithEntry =
  'opacity-0 group-hover/entry:opacity-100 group-focus-within/entry:opacity-100 data-popup-open:opacity-100 pointer-coarse:opacity-100'

type EntryCardProps = {
  /**
   * Written to data-knowledge-entry-id, by which handOnFocus finds the card and its neighbours.
   */
  id: string
  label: string
  isSelected: boolean
  canOpen?: boolean
  onOpen(): void
  title: ReactNode
  controls: ReactNode
  footer: ReactNode
  children?: ReactNode
}

/**
 * One button lies under the whole card, and the content above it lets the pointer through.
 * Anything in title, children or footer that should be pressed needs pointer-events-auto, as the
 * controls have it here. Nesting it inside the button instead would be invalid HTML.
 */
export function EntryCard({ id, label, isSelected, canOpen = true, onOpen, title, controls, footer, children }: EntryCardProps) {
  // What is written beside the list is saved at the press on the next card, which must not move away under it.
  const [excerpt, setExcerpt] = useState(children)
  // Follows the children only while the card is not selected; a selected one keeps the excerpt it
  // had. React renders again at once with the same children, so this settles after one round.
  if (!isSelected && excerpt !== children) setExcerpt(children)
  return (
    <li className="group/entry relative rounded-lg border bg-elevated hover:border-border-strong has-aria-[current=true]:border-focus">
      <button
        type="button"
        data-knowledge-entry-id={id}
        aria-label={label}
        aria-current={isSelected || undefined}
        disabled={!canOpen}
        className="absolute inset-0 rounded-lg"
        onClick={onOpen}
      />
      <div className="pointer-events-none relative flex flex-col gap-1 px-3 py-2">
        <div className="flex min-h-6 items-center gap-1">
          <div className="flex min-w-0 grow items-center gap-1.5 font-medium">{title}</div>
          <div className="pointer-events-auto -me-1.5 flex shrink-0">{controls}</div>
        </div>
        {excerpt}
        <div className="flex min-w-0 flex-wrap items-center gap-x-1.5 text-meta text-muted-foreground">{footer}</div>
      </div>
    </li>
  )
}

/**
 * With hasBack the detail stands in place of the list: it gets a back button, takes the focus and
 * hands onClose to useCloseOnBack.
 */
type EntryDetailProps = { backLabel: string; hasBack: boolean; meta: ReactNode; controls: ReactNode; onClose(): void; children: ReactNode }

/** One entry, in place of its list or beside it. */
export function EntryDetail({ backLabel, hasBack, meta, controls, onClose, children }: EntryDetailProps) {
  const frameRef = useRef<HTMLDivElement>(null)
  useCloseOnBack(frameRef, hasBack, onClose)
  // The pressed card has made room for it, and the focus would be nowhere. A text would bring up the keyboard of a phone.
  useLayoutEffect(() => {
    // A focus that is in use elsewhere is left alone: it moves only from the body or from
    // something inert. The frame can take it because of its tabIndex of -1.
    const { activeElement: focused, body } = document
    if (hasBack && (focused === body || focused?.closest('[inert]'))) frameRef.current?.focus({ preventScroll: true })
  }, [hasBack])
  const closeOnEscape = (event: KeyboardEvent) => {
    // Something inside that has already used the key, and prevented its default, keeps the detail
    // open. Stopping the event here keeps handlers further out from closing something as well.
    if (event.defaultPrevented || !isPlainEscape(event)) return
    event.preventDefault()
    event.stopPropagation()
    onClose()
  }
  return (
    <div ref={frameRef} tabIndex={-1} className="flex min-h-0 grow flex-col outline-none" onKeyDown={closeOnEscape}>
      <div className="mv-touch-buttons flex min-h-9 shrink-0 items-center gap-1 border-b px-2">
        {hasBack && <IconButton icon="arrow-left-s" label={backLabel} onClick={onClose} />}
        <div className="flex min-w-0 grow flex-wrap items-center gap-x-1.5 text-meta text-muted-foreground">{meta}</div>
        {controls}
      </div>
      {children}
    </div>
  )
}

/**
 * A pinned entry shows its pin all the time, as a mark. An unpinned one shows it with the entry,
 * unless isAlwaysShown is set.
 */
export function PinButton({ isPinned, isAlwaysShown = false, onToggle }: { isPinned: boolean; isAlwaysShown?: boolean; onToggle(): void }) {
  const { t } = useI18n()
  return (
    <IconButton
      icon={isPinned ? 'pushpin-2-fill' : 'pushpin-2'}
      label={t(isPinned ? 'rightSidebar.contextNotesTodo.pin.detach' : 'rightSidebar.contextNotesTodo.pin.attach')}
      aria-pressed={isPinned}
      iconClassName="size-3.5"
      className={mergeClassNames('size-6 pointer-coarse:size-touch', isPinned ? 'text-primary' : !isAlwaysShown && shownWithEntry)}
      onMouseDown={keepWriter}
      onClick={onToggle}
    />
  )
}

/**
 * The id serves as the React key and must be unique within one menu.
 */
export type EntryAction = { id: string; label: string; hint?: string; isDestructive?: boolean; onSelect(): void }

type EntryMenuProps = { actions: readonly EntryAction[]; isDisabled?: boolean; isAlwaysShown?: boolean }

/**
 * While the menu is open its trigger stays visible through data-popup-open in shownWithEntry, even
 * when the pointer has left the card.
 */
export function EntryMenu({ actions, isDisabled = false, isAlwaysShown = false }: EntryMenuProps) {
  const { t } = useI18n()
  return (
    <DropdownMenu>
      <DropdownMenuTrigger asChild>
        <IconButton
          icon="more"
          label={t('rightSidebar.contextNotesTodo.actions.more')}
          hasTooltip={false}
          disabled={isDisabled}
          className={mergeClassNames('size-6 pointer-coarse:size-touch', !isAlwaysShown && shownWithEntry)}
          onMouseDown={keepWriter}
        />
      </DropdownMenuTrigger>
      <DropdownMenuContent align="end" className="max-w-72">
        {actions.map(({ id, label, hint, isDestructive, onSelect }) => (
          <DropdownMenuItem key={id} variant={isDestructive ? 'destructive' : 'default'} onSelect={onSelect}>
            <span>
              {label}
              {hint && <span className="block text-meta text-muted-foreground">{hint}</span>}
            </span>
          </DropdownMenuItem>
        ))}
      </DropdownMenuContent>
    </DropdownMenu>
  )
}
