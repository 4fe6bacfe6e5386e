/*
 * Lets the user change the spec, options and scope of one stored plugin entry. The entry is turned
 * into form values, and an edits object, keyed by directory and entry id, holds what was changed
 * on top of them; the fields read their values from it and write back to it. Saving passes the
 * changes to the plugins store, which answers with a result that is either told to the user or
 * thrown.
 */
import { useMemo } from 'react'
import { type PluginEntry, usePluginsStore } from '../../../config/catalogues/plugins-store'
import { useI18n } from '../../../i18n/i18n-provider'
import { useProjectsStore } from '../../../sessions/projects/projects-store'
import { SettingsPageFrame } from '../../../kit/settings/page-frame'
import { SettingsCard } from '../../../kit/settings/settings-card'
import { ChangesForm } from '../kit/editing/changes-form'
import { useItemEdits } from '../kit/editing/use-item-edits'
import { tellWriteResult } from '../kit/editing/write-result'
import { ScopeChoice } from '../kit/fields/scope-choice'
import { findEntryProblem, pluginEditsOf, readEntryValues, readOptions, type StoredEntryValues } from './plugin-drafts'
import { EntryFields } from './plugin-fields'
import { pluginDisplayName } from './plugin-names'
import { StatusCard } from './status-card'

export function StoredEntry({ entry, directory }: { entry: PluginEntry; directory: string | null }) {
  const { t } = useI18n()
  // The window may have gone on to another one, whose list isn't there yet.
  const project = useProjectsStore(({ projects }) => projects.find(({ path }) => path === directory) ?? null)
  // Kept until the entry itself changes, so that typing, which renders this again, doesn't hand
  // the edits a new `stored` object each time.
  const stored = useMemo(() => readEntryValues(entry), [entry])
  const name = pluginDisplayName(entry.spec)
  const edits = useItemEdits<StoredEntryValues>({
    of: pluginEditsOf(directory, entry.id),
    name,
    stored,
    savesItself: false,
    // Each part may be undefined and is then passed on as undefined. The options are text in the
    // form and are parsed just here, the spec loses the spaces around it.
    async save({ spec, optionsJson, scope }) {
      const options = optionsJson === undefined ? undefined : readOptions(optionsJson)
      const result = await usePluginsStore.getState().updateEntry(entry.id, { spec: spec?.trim(), options, scope }, directory)
      // A refusal comes back as a result, not as an exception, so it is thrown here. The store's
      // own message goes before the general one, and nothing is told as written.
      if (!result.ok) throw new Error(result.message ?? t('settings.plugins.toast.saveFailed'))
      tellWriteResult(result, t)
    },
  })
  const { values } = edits
  // Worked out from the current values on each render, so the form learns of a problem while the
  // user types.
  const problem = findEntryProblem(values)
  return (
    <SettingsPageFrame title={name}>
      <ChangesForm edits={edits} problem={problem && t(problem)}>
        <StatusCard item={entry} />
        <SettingsCard title={t('settings.plugins.page.section.plugin')} settingsItem="plugins.spec">
          <EntryFields values={values} edit={edits.edit} />
          <ScopeChoice value={values.scope} own="user" project={project} onChange={(scope) => edits.edit({ scope })} />
        </SettingsCard>
      </ChangesForm>
    </SettingsPageFrame>
  )
}
