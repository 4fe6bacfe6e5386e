/*
 * Draws one skill of a catalog with its checkbox, its state and the one action that fits: deleting
 * when it is installed, installing otherwise. The row keeps no state; it reports clicks through
 * callbacks and learns from its props whether it is selected. It is memoized, so a long list stays
 * quick only as long as the parent passes the same callbacks and items from one draw to the next.
 */
import { memo } from 'react'
import type { SkillCatalogItem } from '../../../contract/config'
import { useI18n } from '../../../i18n/i18n-provider'
import { projectName } from '../../../sessions/projects/project-records'
import { StatusBadge } from '../../../ui/badges'
import { Button } from '../../../ui/button'
import { Checkbox } from '../../../ui/checkbox'
import { openExternalLink } from '../../../ui/external-link'
import { IconButton } from '../../../ui/icon-button'
import { useSettingsProject } from '../kit/settings-directory'
import { githubFolderUrl, hideCredentials } from './repository-names'

type CatalogItemRowProps = {
  item: SkillCatalogItem
  isSelected: boolean
  /**
   * False disables the checkbox only; the buttons for installing and deleting this one skill still
   * work.
   */
  canSelect: boolean
  /** Where skills of several are listed. */
  showsRepository: boolean
  onToggle(item: SkillCatalogItem): void
  /**
   * Takes a list so that the same handler serves a single row and a whole selection; the row
   * passes just its own item.
   */
  onInstall(items: readonly SkillCatalogItem[]): void
  onDelete(items: readonly SkillCatalogItem[]): void
}

/** A repository can have hundreds. */
export const CatalogItemRow = memo(function CatalogItemRow(props: CatalogItemRowProps) {
  const { item, isSelected, canSelect, showsRepository, onToggle, onInstall, onDelete } = props
  const { t } = useI18n()
  // `warnings` may be missing, and the empty default lets the length be read below.
  const { skillName: name, skillDir, description, repoSource, installable, installed, warnings = [] } = item
  // Without an address the link button is left out.
  const url = githubFolderUrl(repoSource, skillDir)
  // `content-visibility` lets the browser skip layout and painting for rows out of view. Until a
  // row has been drawn, 5rem stands in for its height, and afterwards its last real height does,
  // which keeps the scrollbar fairly steady. The line with the folder names the repository only
  // when `showsRepository` is set, and credentials in its address are hidden first.
  return (
    <li className="flex items-start gap-3 px-3.5 py-3 [contain-intrinsic-size:auto_5rem] [content-visibility:auto]">
      <Checkbox
        checked={isSelected}
        disabled={!canSelect}
        ariaLabel={t('settings.skills.catalog.page.actions.select', { name })}
        className="mt-0.5"
        onChange={() => onToggle(item)}
      />
      <div className="flex min-w-0 grow flex-col gap-0.5">
        <p className="flex flex-wrap items-center gap-x-2 gap-y-1 text-ui">
          <bdi className="min-w-0 font-medium break-words">{name}</bdi>
          {installed.isInstalled && <InstalledBadge scope={installed.scope} />}
          {!installable && <StatusBadge tone="warning">{t('settings.skills.catalog.page.badge.notInstallable')}</StatusBadge>}
        </p>
        <p className="line-clamp-2 text-meta break-words text-muted-foreground">
          <bdi>{description || t('settings.skills.catalog.shared.noDescription')}</bdi>
        </p>
        <p dir="ltr" className="truncate font-mono text-micro text-faint-foreground">
          {[showsRepository && hideCredentials(repoSource), skillDir].filter(Boolean).join(' · ')}
        </p>
        {warnings.length > 0 && <p className="text-meta text-warning">{warnings.join(' · ')}</p>}
      </div>
      <div className="flex shrink-0 items-center gap-1">
        {url && (
          <IconButton
            icon="external-link"
            label={t('settings.skills.catalog.page.skill.viewOnGithub')}
            className="pointer-coarse:size-touch"
            onClick={() => void openExternalLink(url)}
          />
        )}
        {installed.isInstalled ? (
          <IconButton
            icon="delete-bin"
            label={t('settings.skills.catalog.page.actions.deleteSkill', { name })}
            className="pointer-coarse:size-touch"
            onClick={() => onDelete([item])}
          />
        ) : (
          <Button
            variant="outline"
            size="sm"
            disabled={!installable}
            aria-label={t('settings.skills.catalog.page.actions.installSkill', { name })}
            className="pointer-coarse:h-touch"
            onClick={() => onInstall([item])}
          >
            {t('settings.skills.catalog.shared.actions.install')}
          </Button>
        )}
      </div>
    </li>
  )
})

/**
 * The project's name appears only if the skill is installed for a project and the settings have
 * one chosen. In every other case, including a project scope without a chosen project, the text
 * for the user's installation is shown.
 */
function InstalledBadge({ scope }: Pick<SkillCatalogItem['installed'], 'scope'>) {
  const { t } = useI18n()
  const project = useSettingsProject()
  return (
    <StatusBadge tone="success">
      {scope === 'project' && project
        ? t('settings.skills.catalog.page.badge.installed.project', { name: projectName(project) })
        : t('settings.skills.catalog.page.badge.installed.user')}
    </StatusBadge>
  )
}
