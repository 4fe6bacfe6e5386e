/*
 * Removes the installed components of a catalog entry after the user has confirmed a list of them.
 * uninstallCatalogEntry narrows the parts to what was really found, describes each for the
 * question, and passes them one by one to remove, which picks the store or request for the kind.
 * Failures are gathered and shown together at the end, while results of config writes are told as
 * they come.
 */
import { useMcpConfigStore } from '../../config/catalogues/mcp-config-store'
import { usePluginsStore } from '../../config/catalogues/plugins-store'
import { useSkillsStore } from '../../config/catalogues/skills-store'
import type { ConfigWriteResult } from '../../config/config-writes'
import { translateNow as t } from '../../i18n/translate-now'
import { formatPathForDisplay, parentDirectory } from '../../lib/paths'
import { captureRuntime } from '../../runtime/runtime-guard'
import { explainFailure } from '../../sessions/describe-failure'
import { useDirectoryStore } from '../../sessions/directories/directory-store'
import { deleteItem, itemEditsKey } from '../../settings/agent/kit/editing/item-edits'
import { tellWriteResult } from '../../settings/agent/kit/editing/write-result'
import { mcpEditsOf } from '../../settings/agent/mcp/mcp-selection'
import { pluginEditsOf } from '../../settings/agent/plugins/plugin-drafts'
import { skillEditsOf } from '../../settings/agent/skills/stored-skill'
import { toast } from '../../ui/toast'
import { changeExtension } from '../settings/install'
import { reloadGuests } from '../state/guests-store'
import type { CatalogEntry } from './catalog-entry'
import type { CatalogPart } from './entry-state'
import { describeServer, mayChange } from './install-entry'

/**
 * Without "taken" and null, so describeFound and remove deal only with things that exist and
 * belong to the entry.
 */
type Found = Exclude<CatalogPart['found'], 'taken' | null>

/** Takes away what there is of an entry, once the user has seen what that is: somebody may have written a skill of the same name. */
export async function uninstallCatalogEntry(
  { name }: CatalogEntry,
  parts: readonly CatalogPart[],
  directory: string | null,
): Promise<void> {
  const runtime = captureRuntime()
  // Something else of the same name is "taken" and drops out here, so it is neither listed nor
  // deleted.
  const present = parts.flatMap(({ found }) => (found && found !== 'taken' ? [found] : []))
  const title = t('integrationsCatalog.uninstall.question', { name })
  const message = t('integrationsCatalog.uninstall.message', { list: present.map(describeFound).join('\n') })
  if (!(await mayChange(message, { title, action: t('integrationsCatalog.action.uninstall'), destructive: true }))) return
  const problems: string[] = []
  for (const found of present) {
    try {
      const result = await remove(found, directory)
      if (!runtime.isCurrent()) return
      // Removing an extension gives no result, as it is no config write, so there is nothing to
      // tell.
      if (result) tellWriteResult(result, t)
    } catch (error) {
      // Collected instead of rethrown, so one component that cannot be removed does not keep the
      // others in place.
      problems.push(explainFailure(error))
    }
  }
  if (problems.length > 0 && runtime.isCurrent())
    toast.error(t('integrationsCatalog.uninstall.failed', { name }), { description: problems.join('\n') })
}

function describeFound(found: Found): string {
  if (found.kind === 'mcp') return describeServer(found.server)
  if (found.kind === 'plugin') return found.plugin.spec
  // A skill is shown by its folder, which tells apart two of the same name: "/s/notes/SKILL.md" is
  // listed as the folder "/s/notes".
  return found.kind === 'skill'
    ? formatPathForDisplay(parentDirectory(found.skill.path), useDirectoryStore.getState().homeDirectory)
    : found.guest.name
}

async function remove(found: Found, directory: string | null): Promise<Partial<Omit<ConfigWriteResult, 'ok'>> | undefined> {
  if (found.kind === 'skill') {
    // Scope and source go along with the name, so the deletion aims at the very skill that was
    // found.
    const { name, scope, source } = found.skill
    return deleteItem(itemEditsKey(skillEditsOf(directory, name)), () =>
      useSkillsStore.getState().deleteSkill(name, directory, { scope, source }),
    )
  }
  if (found.kind === 'extension') {
    await changeExtension(found.guest.id, { method: 'DELETE' })
    // The guests store has to be read again, or the catalog would go on showing the extension as
    // installed.
    await reloadGuests()
    return undefined
  }
  const { loadedDirectory, deleteEntry } = usePluginsStore.getState()
  // The key names the item's edits. Plugins use the directory their store has loaded, servers the
  // one passed in.
  const edits = found.kind === 'mcp' ? mcpEditsOf(directory, found.server.name) : pluginEditsOf(loadedDirectory, found.plugin.id)
  return deleteItem(itemEditsKey(edits), async () => {
    const result = await (found.kind === 'mcp'
      ? useMcpConfigStore.getState().deleteMcp(found.server.name, directory, found.server.scope)
      : deleteEntry(found.plugin.id))
    // Turns a refused write into a rejection, with a general text when the result carries no
    // message.
    if (!result.ok) throw new Error(result.message ?? t('common.failure.noAnswer'))
    return result
  })
}
