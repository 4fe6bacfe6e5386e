/*
 * Shows one component of a catalog entry as a row of a settings card, with a link to its source
 * and a button to its settings. `describeComponent` derives the texts from the catalog alone, and
 * the row replaces the detail of a server by its real configuration once there is one. The button
 * first selects the item in the store of its kind and then asks the settings to jump to the
 * matching page.
 */
import { usePluginsStore } from '../../config/catalogues/plugins-store'
import { useSkillsStore } from '../../config/catalogues/skills-store'
import { useI18n } from '../../i18n/i18n-provider'
import { SettingsCardRow } from '../../kit/settings/settings-card'
import { chooseMcpServer } from '../../settings/agent/mcp/mcp-selection'
import { pluginPackageName } from '../../settings/agent/plugins/plugin-names'
import { githubFolderUrl } from '../../settings/agent/skills-catalog/repository-names'
import { useUIStore } from '../../shell/ui-store'
import { Button } from '../../ui/button'
import { openExternalLink } from '../../ui/external-link'
import { IconButton } from '../../ui/icon-button'
import { sourcePageOf } from '../settings/source-page'
import type { CatalogComponent, CatalogEntry } from './catalog-entry'
import { buildCatalogMcpForm, noAnswers } from './catalog-servers'
import { type CatalogPart, skillNameOf } from './entry-state'
import { describeServer } from './install-entry'

/** One of the things that an entry consists of: what it is called, where it comes from, and the way to its settings once it is there. */
export function ComponentRow({ entry, part: { component, found } }: { entry: CatalogEntry; part: CatalogPart }) {
  const { t } = useI18n()
  const { name, detail, page } = describeComponent(entry, component)
  // 'taken' is a plain string and truthy, so it has to be ruled out by name before `found.kind`
  // can be read.
  const isThere = found !== null && found !== 'taken'
  const written = isThere && found.kind === 'mcp' ? describeServer(found.server) : detail
  return (
    <SettingsCardRow
      label={<bdi>{name}</bdi>}
      description={
        <code dir="ltr" className="font-mono text-code wrap-anywhere">
          {written}
        </code>
      }
    >
      {page && (
        <IconButton
          icon="external-link"
          label={t('integrationsCatalog.info.source', { name })}
          className="pointer-coarse:size-touch"
          onClick={() => void openExternalLink(page)}
        />
      )}
      {found && (
        <Button
          variant="outline"
          size="sm"
          aria-label={t('integrationsCatalog.action.manageNamed', { name })}
          onClick={() => openSettingsOf(entry.id, { component, found })}
        >
          {t('integrationsCatalog.action.manage')}
        </Button>
      )}
    </SettingsCardRow>
  )
}

export function describeComponent(
  { id, name }: CatalogEntry,
  component: CatalogComponent,
): { name: string; detail: string; page: string | null } {
  // Built without answers, so an option such as '--port={port}' keeps its place in braces.
  if (component.kind === 'mcp') return { name, detail: describeServer(buildCatalogMcpForm(id, component, noAnswers)), page: null }
  if (component.kind === 'skill') {
    const { source, subpath } = component
    return { name: skillNameOf(subpath), detail: `${source} · ${subpath}`, page: githubFolderUrl(source, subpath) }
  }
  if (component.kind === 'plugin') {
    const { spec, license } = component
    const packageName = pluginPackageName(spec)
    return { name: packageName, detail: [spec, license].filter(Boolean).join(' · '), page: `https://www.npmjs.com/package/${packageName}` }
  }
  const { guestId, gitUrl } = component
  return { name: guestId, detail: gitUrl, page: sourcePageOf({ source: 'git', origin: { url: gitUrl } }) }
}

function openSettingsOf(entryId: string, { component, found }: CatalogPart): void {
  const pages = { mcp: 'mcp', skill: 'skills.installed', plugin: 'plugins', extension: 'extensions' } as const
  // Also right for a 'taken' server: it bears the same name as the entry. A 'taken' skill or
  // plugin is not selected, and only its page opens.
  if (component.kind === 'mcp') chooseMcpServer(entryId)
  if (found && found !== 'taken' && found.kind === 'skill') useSkillsStore.getState().setSelectedSkill(found.skill.name)
  if (found && found !== 'taken' && found.kind === 'plugin') usePluginsStore.getState().setSelected(found.plugin.id)
  useUIStore.getState().requestSettingsJump(pages[component.kind])
}
