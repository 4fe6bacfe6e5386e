/*
 * Lists the skills of the current settings directory in three sections: the draft, the skills that
 * can be renamed, and the rest. The skills, the draft and the selection are read from the skills
 * store, and the row actions write back to it. Rename and delete share one item dialog, whose
 * element has to be rendered beside the list, while duplicate works without it. When
 * `onItemSelect` is given, it is called after the store has been changed, so whatever it leads to
 * finds the new selection or draft there.
 */
import type { SkillRecord } from '../../../config/catalogues/skill-records'
import { selectSkillsForDirectory, useSkillsStore } from '../../../config/catalogues/skills-store'
import { useI18n } from '../../../i18n/i18n-provider'
import { explainFailure } from '../../../sessions/describe-failure'
import { StatusBadge } from '../../../ui/badges'
import { toast } from '../../../ui/toast'
import { mayReplaceDraft } from '../kit/editing/drafts'
import { deleteItem, itemEditsKey, saveItem } from '../kit/editing/item-edits'
import { tellWriteResult } from '../kit/editing/write-result'
import { useItemDialog } from '../kit/lists/item-dialogs'
import { ItemList } from '../kit/lists/item-list'
import { type ListedItem, toDraftRow } from '../kit/lists/item-row'
import { useListLoad } from '../kit/lists/use-list-load'
import { SettingsProjectSelector } from '../kit/project-selector'
import { useSettingsDirectory } from '../kit/settings-directory'
import { beginSkill, copySkill, findNameProblem, toSkillName } from './skill-actions'
import { skillEditsOf } from './stored-skill'

export function SkillsList({ onItemSelect }: { onItemSelect?: () => void }) {
  const { t } = useI18n()
  const directory = useSettingsDirectory()
  const skills = useSkillsStore((state) => selectSkillsForDirectory(state, directory))
  const draft = useSkillsStore((state) => state.skillDraft)
  const selected = useSkillsStore((state) => state.selectedSkillName)
  const { ask, dialog } = useItemDialog()
  // The load function is taken from the store with `getState`, without a subscription. What the
  // hook returns is spread into `ItemList` at the end.
  const loading = useListLoad(useSkillsStore.getState().loadSkills, directory)

  const duplicate = async (skill: SkillRecord) => {
    // The draft is read at the moment of the click, not taken from the last render, which may be
    // older. A refusal ends here, before anything is copied.
    if (!(await mayReplaceDraft(useSkillsStore.getState().skillDraft, t))) return
    try {
      await copySkill(skill, directory)
      // Reached only when the copy has not thrown. After a failure the user stays on the list and
      // sees the toast.
      onItemSelect?.()
    } catch (error) {
      toast.error(explainFailure(error))
    }
  }
  const rename = ({ name }: SkillRecord) =>
    ask({
      kind: 'rename',
      title: t('settings.skills.sidebar.renameDialog.title', { name }),
      description: t('settings.skills.sidebar.renameDialog.description'),
      name,
      toName: toSkillName,
      findProblem: (next) => findNameProblem(next, directory, t),
      // The edits are saved under the old name first, because their key contains it: after the
      // rename they would be looked up under another key. When they can't be saved, the error
      // keeps `renameSkill` from running.
      async run(next) {
        // What is typed on its page belongs to it.
        if (!(await saveItem(itemEditsKey(skillEditsOf(directory, name))))) throw new Error(t('settings.item.unsavedFirst'))
        const result = await useSkillsStore.getState().renameSkill(name, next, directory)
        tellWriteResult(result, t)
      },
    })
  // The dialog shows the skill's folder instead of its file: the last separator and what follows
  // it are cut off, so "/a/review/SKILL.md" becomes "/a/review". Both kinds of slash count.
  const remove = ({ name, scope, source, path }: SkillRecord) =>
    ask({
      kind: 'remove',
      title: t('settings.skills.sidebar.dialog.deleteTitle', { name }),
      description: t('settings.skills.sidebar.dialog.deleteDescription'),
      path: path.replace(/[\\/][^\\/]*$/, ''),
      action: t('settings.common.actions.delete'),
      async run() {
        const { deleteSkill } = useSkillsStore.getState()
        const key = itemEditsKey(skillEditsOf(directory, name))
        // The deletion is passed as a callback together with the key of the unsaved edits, so
        // `deleteItem` handles both.
        tellWriteResult(await deleteItem(key, () => deleteSkill(name, directory, { scope, source })), t)
      },
    })
  // A missing `isForbidden` counts as false. Only a renamable skill gets actions, and only such a
  // one is marked as the project's, even if the scope of another is "project".
  const toRow = (skill: SkillRecord): ListedItem => {
    const { name, description, scope, renamable, isForbidden = false } = skill
    return {
      name,
      description,
      isMuted: isForbidden,
      marker: isForbidden && (
        <StatusBadge title={t('settings.skills.sidebar.forbiddenHint')}>{t('settings.skills.sidebar.forbidden')}</StatusBadge>
      ),
      isOfProject: renamable && scope === 'project',
      // Others come with OpenCode, a plugin or a folder that its configuration names.
      actions: renamable
        ? [
            { label: t('settings.common.actions.rename'), icon: 'edit', onSelect: () => rename(skill) },
            { label: t('settings.common.actions.duplicate'), icon: 'file-copy', onSelect: () => void duplicate(skill) },
            { label: t('settings.common.actions.delete'), icon: 'delete-bin', isDestructive: true, onSelect: () => remove(skill) },
          ]
        : [],
    }
  }
  // The comparison is strict, so a skill is in exactly one of the two sections as long as
  // `renamable` is a real boolean.
  const rowsOf = (isOwn: boolean) => {
    return skills
      .filter(({ renamable }) => renamable === isOwn)
      .toSorted((one, other) => one.name.localeCompare(other.name))
      .map(toRow)
  }
  return (
    <>
      <ItemList
        title={t('settings.skills.sidebar.title')}
        add={{
          label: t('settings.skills.sidebar.actions.create'),
          onAdd() {
            beginSkill(directory)
            onItemSelect?.()
          },
        }}
        header={<SettingsProjectSelector />}
        sections={[
          { id: 'draft', items: draft ? [toDraftRow(draft, t('settings.skills.page.title.new'))] : [] },
          { id: 'own', title: t('settings.skills.sidebar.section.own'), items: rowsOf(true) },
          { id: 'others', title: t('settings.skills.sidebar.section.others'), items: rowsOf(false) },
        ]}
        // Where a choice leads on, nothing is chosen yet.
        selected={onItemSelect ? null : selected}
        onSelect={(name) => {
          useSkillsStore.getState().setSelectedSkill(name)
          onItemSelect?.()
        }}
        empty={{
          icon: 'book-open',
          title: t('settings.skills.sidebar.empty.title'),
          description: t('settings.skills.sidebar.empty.description'),
        }}
        {...loading}
      />
      {dialog}
    </>
  )
}
