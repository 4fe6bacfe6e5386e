/*
 * Fills the plugin page according to the selected id in the store: a form for the draft, an editor
 * for a stored entry or file, or an invitation if nothing matches. The form's values live in the
 * store, so they outlast the component. Creating asks about interruption first, then writes,
 * clears the draft, sets the selection and finally tells the outcome. A failed write throws before
 * the draft is touched, so the typed text stays.
 */
import { type PluginDraft, type PluginWriteResult, usePluginsStore } from '../../../config/catalogues/plugins-store'
import { useI18n } from '../../../i18n/i18n-provider'
import type { Translate } from '../../../i18n/translate'
import { projectName } from '../../../sessions/projects/project-records'
import { useProjectsStore } from '../../../sessions/projects/projects-store'
import { Button } from '../../../ui/button'
import { Input } from '../../../ui/input'
import { SettingsSegmentedControl } from '../../../ui/settings/settings-segmented-control'
import { toast } from '../../../ui/toast'
import { fieldWidth } from '../../../kit/settings/field-width'
import { SettingsPageFrame } from '../../../kit/settings/page-frame'
import { SettingsCard, SettingsCardRow } from '../../../kit/settings/settings-card'
import { DraftActions } from '../kit/editing/draft-actions'
import { type NewItemPlace, useNewItemPlace } from '../kit/editing/new-item-place'
import { mayInterrupt } from '../kit/editing/interruption'
import { tellWriteResult } from '../kit/editing/write-result'
import { EmptyPage } from '../kit/empty-page'
import { ScopeChoice } from '../kit/fields/scope-choice'
import {
  discardPluginDraft,
  draftId,
  editPluginDraft,
  findDraftProblem,
  isPluginDraftBegun,
  readOptions,
  startPluginDraft,
} from './plugin-drafts'
import { EntryFields, ProgramField } from './plugin-fields'
import { pluginDisplayName } from './plugin-names'
import { StoredEntry } from './stored-entry'
import { StoredFile } from './stored-file'
import { usePlugins } from './use-plugins'

export function PluginsPage() {
  const { t } = useI18n()
  const { entries, files, isLoading } = usePlugins()
  const selected = usePluginsStore((state) => state.selectedId)
  const draft = usePluginsStore((state) => state.draft)
  const directory = usePluginsStore((state) => state.loadedDirectory)
  // A draft alone isn't enough, since it can wait in the store while another plugin is chosen.
  if (selected === draftId && draft) return <NewPlugin draft={draft} />
  const entry = entries.find(({ id }) => id === selected)
  // The key makes React mount a new editor for another id, so local state of one plugin can't pass
  // to the next.
  if (entry) return <StoredEntry key={entry.id} entry={entry} directory={directory} />
  const file = files.find(({ id }) => id === selected)
  if (file) return <StoredFile key={file.id} file={file} directory={directory} />
  // Comes after the lookups, so a plugin that is already listed stays visible during a reload, and
  // the invitation doesn't show before the list is read.
  if (isLoading) return null
  const hasPlugins = entries.length + files.length > 0
  return (
    <EmptyPage
      icon="plug-2"
      title={t(hasPlugins ? 'settings.plugins.page.choose' : 'settings.plugins.page.first')}
      description={t(hasPlugins ? 'settings.plugins.page.chooseHint' : 'settings.plugins.grid.emptyHint')}
    >
      <Button variant="outline" size="sm" onClick={startPluginDraft}>
        {t('settings.plugins.sidebar.actions.addTitle')}
      </Button>
    </EmptyPage>
  )
}

function NewPlugin({ draft }: { draft: PluginDraft }) {
  const { t } = useI18n()
  // The same place feeds the scope choice and createPlugin, so the plugin is written where the
  // form says.
  const place = useNewItemPlace(
    draft,
    'user',
    useProjectsStore((state) => state.getActiveProject()),
  )
  const { mode, fileName } = draft
  // Worked out anew on each render, so the message follows the typing. Only the fields of the
  // chosen mode are checked.
  const problem = findDraftProblem(draft)
  // A refusal leaves the draft as it is. When createPlugin rejects, nothing is told here and the
  // error passes to the caller of onCreate.
  const create = async () => {
    if (await mayInterrupt(t, t('settings.common.actions.create'))) tellWriteResult(await createPlugin(draft, place, t), t)
  }
  // Switching the kind changes only the mode, so text typed for the other kind is kept and still
  // counts as begun.
  return (
    <SettingsPageFrame title={t('settings.plugins.dialog.add.title')}>
      <DraftActions
        draft={{ name: pluginDisplayName(draft.spec) || fileName || t('settings.plugins.dialog.add.title') }}
        isTouched={isPluginDraftBegun(draft)}
        problem={problem && t(problem)}
        onCreate={create}
        onDiscard={discardPluginDraft}
      >
        <SettingsCard settingsItem="plugins.spec">
          <SettingsCardRow label={t('settings.plugins.page.field.kind')}>
            <SettingsSegmentedControl
              aria-label={t('settings.plugins.page.field.kind')}
              value={mode}
              options={(['entry', 'file'] as const).map((value) => ({ value, label: t(`settings.plugins.dialog.add.tab.${value}`) }))}
              onChange={(next) => editPluginDraft({ mode: next })}
            />
          </SettingsCardRow>
          {mode === 'entry' ? (
            <EntryFields values={draft} edit={editPluginDraft} />
          ) : (
            <SettingsCardRow label={t('settings.plugins.page.field.fileName')}>
              <Input
                dir="ltr"
                aria-label={t('settings.plugins.page.field.fileName')}
                placeholder="my-plugin.ts"
                value={fileName}
                className={fieldWidth}
                onChange={(event) => editPluginDraft({ fileName: event.target.value })}
              />
            </SettingsCardRow>
          )}
          <ScopeChoice
            value={place.scope}
            own="user"
            project={place.project}
            onChange={(scope, projectPath) => editPluginDraft({ scope, projectPath })}
          />
        </SettingsCard>
        {mode === 'file' && <ProgramField value={draft.content} onChange={(content) => editPluginDraft({ content })} />}
      </DraftActions>
    </SettingsPageFrame>
  )
}

/** Rejects with a text for the user. */
async function createPlugin(
  { mode, spec, optionsJson, fileName, content }: PluginDraft,
  { scope, project }: NewItemPlace<'user'>,
  t: Translate,
): Promise<PluginWriteResult> {
  // Holds the getter and not a state, because the state must be read again after the write.
  const store = usePluginsStore.getState
  // Trimmed once for both the write and the search below; searching for " clock " wouldn't find a
  // stored "clock".
  const [name, address] = [fileName.trim(), spec.trim()]
  // Null for the user scope, so a project that happens to be at hand isn't passed as the place to
  // write.
  const owner = scope === 'project' ? project : null
  // Blank options are null and go out as undefined, meaning none. Text that is no JSON object
  // would end as undefined too, so findDraftProblem must have passed before.
  const result =
    mode === 'file'
      ? await store().createFile({ fileName: name, content, scope }, owner?.path)
      : await store().createEntry({ spec: address, options: readOptions(optionsJson) ?? undefined, scope }, owner?.path)
  if (!result.ok) throw new Error(result.message)
  // Read only now, so that the lists can contain the new plugin and selectedId is the user's
  // present choice.
  const { entries, files, loadedDirectory, selectedId, setDraft, setSelected } = store()
  // A plugin written to a project other than the loaded one isn't in these lists. A namesake there
  // could still match the search below, so its id must not be selected.
  const isListed = !owner || owner.path === loadedDirectory
  // The scope is compared too, since the user and a project can each have a plugin of the same
  // name.
  const created =
    mode === 'file'
      ? files.find((file) => file.fileName === name && file.scope === scope)
      : entries.find((entry) => entry.spec === address && entry.scope === scope)
  // Discards the typed text, so it must stay behind the check for failure.
  setDraft(null)
  // The user may have gone on to another one meanwhile.
  if (selectedId === draftId) setSelected((isListed && created?.id) || null)
  // The page has nothing to show for a plugin in a project that isn't loaded, so a message names
  // both.
  if (!isListed) {
    const label = mode === 'file' ? name : pluginDisplayName(address)
    toast.success(t('settings.plugins.toast.createdIn', { name: label, project: projectName(owner) }))
  }
  return result
}
