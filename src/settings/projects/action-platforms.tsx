/*
 * Names the systems an action is offered on, and lets the user tick them in the action's menu.
 * Both read `platformsOf`, and a tick goes through `offerAction` to `change`, so the boxes follow
 * the stored action.
 */
import { formatList } from '../../i18n/format-list'
import { useI18n } from '../../i18n/i18n-provider'
import { DropdownMenuCheckboxItem, DropdownMenuLabel, DropdownMenuSeparator } from '../../ui/popups/dropdown-menu'
import { type ActionEntry, actionPlatforms, offerAction, platformsOf, type ProjectAction } from './action-entries'
import type { ProjectSetupState } from './use-project-setup'

const systems = { darwin: 'macOS', linux: 'Linux', win32: 'Windows' } as const

/** Null: the action is offered everywhere. */
export function describePlatforms(action: ProjectAction): string | null {
  const offered = platformsOf(action)
  // Only the counts are compared, which relies on `platformsOf` giving distinct members of
  // `actionPlatforms`. With just `darwin` and `linux` offered, macOS and Linux go to `formatList`.
  return offered.length === actionPlatforms.length ? null : formatList(offered.map((platform) => systems[platform]))
}

/** Some commands exist on one system only. */
export function ActionPlatforms({ entry, change }: Pick<ProjectSetupState, 'change'> & { entry: ActionEntry }) {
  const { t } = useI18n()
  const offered = platformsOf(entry.action)
  return (
    <>
      <DropdownMenuLabel>{t('settings.projects.actions.platforms')}</DropdownMenuLabel>
      {actionPlatforms.map((platform) => (
        <DropdownMenuCheckboxItem
          key={platform}
          checked={offered.includes(platform)}
          onCheckedChange={(isOffered) => void change(offerAction(entry, platform, isOffered))}
        >
          {systems[platform]}
        </DropdownMenuCheckboxItem>
      ))}
      <DropdownMenuSeparator />
    </>
  )
}
