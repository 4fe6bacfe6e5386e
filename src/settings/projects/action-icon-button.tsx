/*
 * Shows an action's icon as a button that opens a grid of all icons in `actionIcons`. A pick
 * closes the grid and goes to `onChoose`. The choice isn't kept here, so the button changes only
 * once the parent passes an action with the new icon.
 */
import { useState } from 'react'
import { useI18n } from '../../i18n/i18n-provider'
import { actionIcon, type ActionIconName, actionIcons, isActionIcon, usualActionIcon } from '../../terminal/actions/action-icons'
import { IconButton } from '../../ui/icon-button'
import { Popover, PopoverContent, PopoverTrigger } from '../../ui/popups/popover'
import type { ProjectAction } from './action-entries'

const names = Object.keys(actionIcons) as ActionIconName[]

type ActionIconButtonProps = { action: ProjectAction; disabled: boolean; onChoose: (icon: ActionIconName) => void }

/** How an action looks in menus, in the header and on its terminal. */
export function ActionIconButton({ action, disabled, onChoose }: ActionIconButtonProps) {
  const { t } = useI18n()
  const [isOpen, setOpen] = useState(false)
  // A name that `isActionIcon` refuses counts as the usual icon. Picking the usual icon for such
  // an action therefore reports nothing.
  const chosen = isActionIcon(action.icon) ? action.icon : usualActionIcon
  const label = t('settings.projects.actions.iconAria', { name: action.name })
  return (
    <Popover open={isOpen} onOpenChange={setOpen}>
      <PopoverTrigger asChild>
        <IconButton icon={actionIcon(action)} label={label} hasTooltip={false} disabled={disabled} className="self-start" />
      </PopoverTrigger>
      <PopoverContent aria-label={label} className="grid grid-cols-6 gap-1 p-2">
        {names.map((name) => (
          <IconButton
            key={name}
            icon={actionIcons[name]}
            label={t(`projectActions.icon.${name}`)}
            aria-pressed={name === chosen}
            className="aria-pressed:bg-active aria-pressed:text-foreground pointer-coarse:size-11"
            onClick={() => {
              setOpen(false)
              // Picking the pressed icon again just closes the grid, without a needless save.
              if (name !== chosen) onChoose(name)
            }}
          />
        ))}
      </PopoverContent>
    </Popover>
  )
}
