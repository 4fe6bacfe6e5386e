/*
 * Builds menu items from translation keys and gives them a tooltip beside the menu. MenuAction
 * translates both keys and passes the finished item to MenuItemHint, which can wrap other elements
 * too.
 */
import type { ComponentProps, ReactElement } from 'react'
import { useI18n } from '../../i18n/i18n-provider'
import type { TranslationKey } from '../../i18n/translate'
import { Icon, type IconName } from '../../ui/icons/icon'
import { DropdownMenuItem } from '../../ui/popups/dropdown-menu'
import { Tooltip, TooltipContent, TooltipTrigger } from '../../ui/popups/tooltip'

const hintDelay = 700

/** Explains an item to whoever rests the pointer on it, also a disabled one. Going through the menu with keys opens no hint. */
export function MenuItemHint({ hint, children }: { hint: string | undefined; children: ReactElement }) {
  const { direction } = useI18n()
  // Focus would open the tooltip as well, so an opening with that reason is cancelled. The div
  // takes the pointer for the item, and its role keeps it out of the menu's semantics. Without a
  // hint the child is still drawn.
  return (
    <Tooltip
      disabled={!hint}
      delayDuration={hintDelay}
      onOpenChange={(isOpen, details) => isOpen && details.reason === 'trigger-focus' && details.cancel()}
    >
      <TooltipTrigger render={<div role="none" />}>{children}</TooltipTrigger>
      <TooltipContent side={direction === 'rtl' ? 'left' : 'right'} sideOffset={4} className="max-w-64">
        {hint}
      </TooltipContent>
    </Tooltip>
  )
}

/**
 * The item's own `label` is omitted so that only a translation key fits here.
 */
type MenuActionProps = Omit<ComponentProps<typeof DropdownMenuItem>, 'label'> & {
  icon: IconName
  label: TranslationKey
  hint: TranslationKey
}

export function MenuAction({ icon, label, hint, ...props }: MenuActionProps) {
  const { t } = useI18n()
  return (
    <MenuItemHint hint={t(hint)}>
      <DropdownMenuItem {...props}>
        <Icon name={icon} />
        {t(label)}
      </DropdownMenuItem>
    </MenuItemHint>
  )
}
