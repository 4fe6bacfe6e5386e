import { useMemo } from 'react'
import { type PluginEntry, usePluginsStore } from '../../../config/catalogues/plugins-store'
import { useI18n } from '../../../i18n/i18n-provider'
import { useProjectsStore } from '../../../sessions/projects/projects-store'
import { SettingsPageFrame } from '../../kit/page-frame'
import { SettingsCard } from '../../preferences/preference-section'
import { mayInterrupt } from '../interruption'
import { SaveNotice } from '../kit/save-notice'
import { ScopeChoice } from '../kit/scope-choice'
import { useItemEdits } from '../kit/use-item-edits'
import { clearOfSaveBar, SaveBar } from '../save-bar'
import { tellWriteResult } from '../write-result'
import { findEntryProblem, readEntryValues, readOptions, type StoredEntryValues } from './plugin-drafts'
import { EntryFields } from './plugin-fields'
import { pluginDisplayName } from './plugin-names'
import { StatusCard } from './status-card'

export function StoredEntry({ entry, directory }: { entry: PluginEntry; directory: string | null }) {
  const { t } = useI18n()
  const project = useProjectsStore((state) => state.getActiveProject())
  const stored = useMemo(() => readEntryValues(entry), [entry])
  const name = pluginDisplayName(entry.spec)
  const edits = useItemEdits<StoredEntryValues>({
    of: ['plugin', directory, entry.id],
    name,
    stored,
    savesItself: false,
    async save({ spec, optionsJson, scope }) {
      const options = optionsJson === undefined ? undefined : readOptions(optionsJson)
      const result = await usePluginsStore.getState().updateEntry(entry.id, { spec: spec?.trim(), options, scope })
      if (!result.ok) throw new Error(result.message ?? t('settings.plugins.toast.saveFailed'))
      tellWriteResult(result, t)
    },
  })
  const { values, isDirty, isSaving } = edits
  const problem = findEntryProblem(values)
  const save = async () => {
    if (!problem && (await mayInterrupt(t, t('settings.common.actions.saveChanges')))) await edits.save()
  }
  return (
    <SettingsPageFrame title={name}>
      <div data-unsaved={isDirty && 'kept'} className={clearOfSaveBar}>
        <SaveNotice edits={edits} />
        <StatusCard item={entry} />
        <SettingsCard title={t('settings.plugins.page.section.plugin')} settingsItem="plugins.spec">
          <EntryFields values={values} edit={edits.edit} />
          <ScopeChoice value={values.scope} own="user" project={project} onChange={(scope) => edits.edit({ scope })} />
        </SettingsCard>
        {isDirty && (
          <SaveBar
            action={t('settings.common.actions.saveChanges')}
            isSaving={isSaving}
            problem={problem && t(problem)}
            onSave={() => void save()}
            onDiscard={edits.drop}
          />
        )}
      </div>
    </SettingsPageFrame>
  )
}
