/*
 * Shows the permission mode of the composer's target and lets the user pick another from a menu.
 * `usePermissionMode` supplies the current mode, the choices and the way to change it; this
 * component holds only whether the menu is open. Label, short label and explanation are looked up
 * by the mode's name, so a new mode needs all three texts besides its icon.
 */
import { useState } from 'react'
import type { PermissionMode } from '../../../contract/permissions'
import { useI18n } from '../../../i18n/i18n-provider'
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuLabel,
  DropdownMenuRadioGroup,
  DropdownMenuRadioItem,
  DropdownMenuTrigger,
} from '../../../ui/popups/dropdown-menu'
import { useFocusReturn } from '../../../kit/pickers/use-focus-return'
import type { ComposerTarget } from '../composer-types'
import { FooterButton } from './footer-button'
import { PermissionModeIcon } from './permission-mode-icon'
import { usePermissionMode } from './use-permission-mode'

export function PermissionModeButton({ target }: { target: ComposerTarget }) {
  const { t } = useI18n()
  const [isOpen, setOpen] = useState(false)
  // The hook gets a way to open the menu from outside the button, which is why the open state is
  // controlled here and not left to the menu.
  const { mode, modes, choose, isAvailable } = usePermissionMode(target, () => setOpen(true))
  // With `finalFocus` off the menu leaves the focus alone when it closes; this hook deals with it
  // and returns a function that takes the reason for the change.
  const noteReason = useFocusReturn(isOpen)
  return (
    <DropdownMenu
      open={isOpen}
      onOpenChange={(open, { reason }) => {
        // Comes before the state change, so the reason is already noted when the hook sees the new
        // `isOpen`.
        noteReason(reason)
        setOpen(open)
      }}
    >
      <DropdownMenuTrigger asChild>
        <FooterButton
          label={t(`chat.chatInput.permissionMode.${mode}`)}
          className="w-auto min-w-7 px-1.25 font-normal"
          disabled={!isAvailable}
        >
          <PermissionModeIcon mode={mode} />
          <span className="hidden pe-0.5 @lg:inline">{t(`chat.chatInput.permissionMode.${mode}Short`)}</span>
        </FooterButton>
      </DropdownMenuTrigger>
      <DropdownMenuContent side="top" finalFocus={false} className="w-72">
        <DropdownMenuLabel>{t('chat.chatInput.permissionMode.title')}</DropdownMenuLabel>
        <DropdownMenuRadioGroup value={mode} onValueChange={(chosen) => void choose(chosen as PermissionMode)}>
          {modes.map((each) => (
            <DropdownMenuRadioItem key={each} value={each} closeOnClick>
              <PermissionModeIcon mode={each} />
              <span>
                {t(`chat.chatInput.permissionMode.${each}Short`)}
                <span className="block text-meta text-muted-foreground">{t(`settings.sessions.permissions.explain.${each}`)}</span>
              </span>
            </DropdownMenuRadioItem>
          ))}
        </DropdownMenuRadioGroup>
      </DropdownMenuContent>
    </DropdownMenu>
  )
}
