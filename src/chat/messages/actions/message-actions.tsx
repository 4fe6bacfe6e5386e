/*
 * Shows a message's actions in two forms: a row of icon buttons with a menu for the others, and a
 * single button that opens a sheet with the whole list. Both run an action through its `onSelect`,
 * and only a result of exactly `true` counts as "copied". A row button answers that with a tick of
 * its own, while the menu and the sheet go through `selectFromList`, which raises a toast. The
 * actions come in as props; the state kept here is just the copied mark and whether the sheet is
 * open.
 */
import { useState } from 'react'
import { useI18n } from '../../../i18n/i18n-provider'
import { translateNow } from '../../../i18n/translate-now'
import { Button } from '../../../ui/button'
import { findFirstHalf } from '../../../ui/double-click'
import { DropdownMenu, DropdownMenuContent, DropdownMenuItem, DropdownMenuTrigger } from '../../../ui/popups/dropdown-menu'
import { EntryIcon } from '../../../ui/icons/entry-icon'
import { IconButton } from '../../../ui/icon-button'
import { MobileOverlay } from '../../../ui/dialogs/mobile-overlay'
import { toast } from '../../../ui/toast'
import { useCopied } from '../../../ui/use-copied'
import type { MessageAction } from '../../../shell/chat/message-actions'

/** For what shows only while its message is pointed at, touched or has the focus. The message has the class `group/message`. */
export const shownOnHoverClasses =
  'pointer-events-none opacity-0 transition-opacity duration-150 group-hover/message:pointer-events-auto group-hover/message:opacity-100 ' +
  'group-data-touched/message:pointer-events-auto group-data-touched/message:opacity-100 has-focus-visible:opacity-100 ' +
  'has-data-popup-open:opacity-100 has-data-[visible=true]:opacity-100'

/** Buttons for the common actions, and a menu for the rest. */
export function MessageActionRow({ actions }: { actions: readonly MessageAction[] }) {
  // Each action lands in exactly one place, since both filters test `onPointerRow`, and an action
  // without the flag goes to the menu. With five actions of which two have it, the row shows two
  // buttons and a menu of three.
  return (
    <div data-message-action-group="true" className="flex shrink-0 items-center">
      {actions
        .filter((action) => action.onPointerRow)
        .map((action) => (
          <ActionButton key={action.id} action={action} />
        ))}
      <MoreActionsMenu actions={actions.filter((action) => !action.onPointerRow)} />
    </div>
  )
}

function ActionButton({ action }: { action: MessageAction }) {
  // Every button has its own copied mark, so a tick on one leaves its neighbours as they are.
  const [isCopied, markCopied] = useCopied()
  const select = async () => {
    // The comparison is with `true` itself, because `onSelect` may return anything: an action that
    // resolves to undefined or to some object gets no tick. Awaiting also accepts a plain value,
    // so synchronous actions need no case of their own.
    if ((await action.onSelect()) === true) markCopied()
  }
  // Busy wins over copied, and copied over the action's own icon and the pressed colour.
  // `data-visible` ends in `|| undefined` so that the attribute is absent when nothing holds; it
  // is "true" while busy, copied or pressed, and that keeps a row with `shownOnHoverClasses`
  // visible without the pointer.
  return (
    <IconButton
      icon={action.isBusy ? 'loader-4' : isCopied ? 'check' : action.icon}
      label={action.label}
      tooltip={
        <>
          {action.label}
          {action.hint && <span className="block max-w-60 text-muted-foreground">{action.hint}</span>}
        </>
      }
      aria-label={action.ariaLabel ?? action.label}
      aria-pressed={action.pressed}
      aria-busy={action.isBusy}
      data-visible={action.isBusy || isCopied || action.pressed || undefined}
      disabled={action.disabled}
      className="size-6.5"
      iconClassName={`size-3.5 ${action.isBusy ? 'animate-spin' : isCopied ? 'text-success' : action.pressed ? 'text-info' : ''}`}
      // The second click of a double click may meet the same button of another message.
      onClick={(event) => !findFirstHalf(event) && void select()}
    />
  )
}

/** A menu closes, so it can't show a tick. */
async function selectFromList(action: MessageAction): Promise<void> {
  // `translateNow` stands in for `useI18n` here, as this is a plain function that runs after an
  // await, where hooks can't be called.
  if ((await action.onSelect()) === true) toast.success(translateNow('chat.messageBody.toast.copied'))
}

function MoreActionsMenu({ actions }: { actions: readonly MessageAction[] }) {
  const { t } = useI18n()
  // An empty list draws no trigger, so the row never ends in a button that opens an empty menu.
  // The check stands below `useI18n` because hooks must run on every render.
  if (actions.length === 0) return null
  return (
    <DropdownMenu>
      <DropdownMenuTrigger asChild>
        <IconButton icon="more-2" label={t('chat.messageBody.actions.moreActions')} className="size-6.5" iconClassName="size-3.5" />
      </DropdownMenuTrigger>
      <DropdownMenuContent>
        {actions.map((action) => (
          <DropdownMenuItem key={action.id} disabled={action.disabled} onSelect={() => void selectFromList(action)}>
            <EntryIcon icon={action.icon} iconSrc={action.iconSrc} />
            <span className="truncate">{action.label}</span>
          </DropdownMenuItem>
        ))}
      </DropdownMenuContent>
    </DropdownMenu>
  )
}

/** For fingers: one button, and a sheet with all actions. */
export function MessageActionSheet({ actions, heading }: { actions: readonly MessageAction[]; heading?: string }) {
  const { t } = useI18n()
  const [isOpen, setOpen] = useState(false)
  const title = t('chat.messageBody.actions.moreActions')
  // The sheet is closed while an action works, so its one button has to spin for whichever action
  // is busy.
  const isBusy = actions.some((action) => action.isBusy)
  const choose = (action: MessageAction) => {
    // The sheet closes first and doesn't wait for the action, so a slow one can't hold it open.
    // The result then shows as a toast or, for an action that sets `isBusy`, as the spinner on the
    // button.
    setOpen(false)
    void selectFromList(action)
  }
  return (
    <>
      <IconButton
        icon={isBusy ? 'loader-4' : 'more-2'}
        iconClassName={isBusy ? 'animate-spin' : undefined}
        label={title}
        hasTooltip={false}
        aria-busy={isBusy}
        className="mv-touch-target h-8 w-touch"
        onClick={() => setOpen(true)}
      />
      <MobileOverlay open={isOpen} title={title} onClose={() => setOpen(false)}>
        {heading && <p className="px-3 pb-1 text-meta text-muted-foreground">{heading}</p>}
        {actions.map((action) => (
          <Button
            key={action.id}
            variant="ghost"
            size="touch"
            disabled={action.disabled}
            className="h-auto min-h-touch w-full justify-start gap-3 px-3 py-2 font-normal text-foreground"
            onClick={() => choose(action)}
          >
            <EntryIcon icon={action.icon} iconSrc={action.iconSrc} className="text-muted-foreground" />
            <span className="min-w-0 text-start">
              {action.label}
              {action.hint && <span className="block text-meta whitespace-normal text-muted-foreground">{action.hint}</span>}
            </span>
          </Button>
        ))}
      </MobileOverlay>
    </>
  )
}
