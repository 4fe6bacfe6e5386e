import { useEffect, useState } from 'react'
import { useI18n } from '../../i18n/i18n-provider'
import { listSshForwards, type SshForward } from '../../runtime/hosts/ssh-forwards'
import { isDesktopShell } from '../../runtime/platform'
import { DropdownMenuCheckboxItem, DropdownMenuLabel, DropdownMenuSeparator } from '../../ui/popups/dropdown-menu'
import { type ActionEntry, editAction } from './action-entries'
import type { ProjectSetupState } from './use-project-setup'

/** What an action serves on another machine is opened by the port that SSH brings from there. */
export function ActionForward({ entry, change }: Pick<ProjectSetupState, 'change'> & { entry: ActionEntry }) {
  const { t } = useI18n()
  const [forwards, setForwards] = useState<readonly SshForward[] | null>(null)
  useEffect(() => void listSshForwards().then(setForwards), [])
  const chosen = entry.action.desktopOpenSshForward
  // Elsewhere nobody can tell, and nothing is opened.
  if (!isDesktopShell() || !forwards) return null
  // Deleted, or of another computer that works with this server.
  const isUnknown = chosen !== undefined && !forwards.some(({ id }) => id === chosen)
  const offered = isUnknown ? [...forwards, { id: chosen, label: t('settings.projects.actions.forwardUnknown') }] : forwards
  if (offered.length === 0) return null
  return (
    <>
      <DropdownMenuSeparator />
      <DropdownMenuLabel>{t('settings.projects.actions.openForward')}</DropdownMenuLabel>
      {offered.map(({ id, label }) => (
        <DropdownMenuCheckboxItem
          key={id}
          checked={id === chosen}
          onCheckedChange={(isOn) => void change(editAction(entry, { desktopOpenSshForward: isOn ? id : undefined }))}
        >
          <bdi>{label}</bdi>
        </DropdownMenuCheckboxItem>
      ))}
    </>
  )
}
