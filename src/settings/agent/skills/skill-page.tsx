/*
 * Chooses between the page of a new skill, that of a stored one and an empty page, going by the
 * selection in the skills store. A new skill lives as a draft in that store, not in component
 * state, so it outlasts a visit to another skill. Every field and file change is merged into the
 * draft. Creating checks the name, writes the skill, clears the draft and then moves the selection
 * to the new skill.
 */
import { type SkillDraft, selectSkillsForDirectory, useSkillsStore } from '../../../config/catalogues/skills-store'
import { useI18n } from '../../../i18n/i18n-provider'
import { Button } from '../../../ui/button'
import { Input } from '../../../ui/input'
import { fieldWidth } from '../../../kit/settings/field-width'
import { SettingsPageFrame } from '../../../kit/settings/page-frame'
import { SettingsCardRow } from '../../../kit/settings/settings-card'
import { DraftActions } from '../kit/editing/draft-actions'
import { draftName } from '../kit/editing/drafts'
import { showNewItemPlace, useNewItemPlace } from '../kit/editing/new-item-place'
import { tellWriteResult } from '../kit/editing/write-result'
import { EmptyPage } from '../kit/empty-page'
import { ScopeChoice } from '../kit/fields/scope-choice'
import { useSettingsDirectory, useSettingsProject } from '../kit/settings-directory'
import { FileText } from './file-text'
import { beginSkill, findNameProblem, toSkillName } from './skill-actions'
import { SkillFields } from './skill-fields'
import { SkillFilesCard } from './skill-files-card'
import { StoredSkill } from './stored-skill'

/** The skill that is selected in the list, or the new one. */
export function SkillPage() {
  const { t } = useI18n()
  const directory = useSettingsDirectory()
  const name = useSkillsStore((state) => state.selectedSkillName)
  // Both conditions count: a draft can wait in the store while another skill is selected, and the
  // selection alone doesn't prove that there is a draft.
  const isDraft = useSkillsStore((state) => state.skillDraft !== null && name === draftName)
  const skill = useSkillsStore((state) => selectSkillsForDirectory(state, directory).find((one) => one.name === name))
  if (isDraft) return <NewSkill />
  // The key makes React mount the page anew for another skill or directory, so state held for one
  // isn't carried over to the next.
  if (skill) return <StoredSkill key={`${directory} ${skill.path}`} skill={skill} directory={directory} />
  return (
    <EmptyPage icon="book-open" title={t('settings.skills.page.empty.title')} description={t('settings.skills.page.empty.description')}>
      <Button variant="outline" size="sm" onClick={() => beginSkill(directory)}>
        {t('settings.skills.sidebar.actions.create')}
      </Button>
    </EmptyPage>
  )
}

function NewSkill() {
  const { t } = useI18n()
  const draft = useSkillsStore((state) => state.skillDraft)
  const place = useNewItemPlace(draft, 'user', useSettingsProject())
  const { scope, project, directory } = place
  const { setSkillDraft, setSelectedSkill, createSkill } = useSkillsStore.getState()
  // Must stay below the hooks, which React needs in the same order on every render. The draft
  // becomes null on creating or discarding, possibly before this component is gone.
  if (!draft) return null
  // The draft is partial: one from `beginSkill` has only a name, a scope and a source.
  const { name: typedName = '', description = '', instructions = '', supportingFiles = [], disableModelInvocation = false } = draft
  // The field shows `typedName` as it was typed; checking and saving use this form, which is in
  // lower case.
  const name = toSkillName(typedName)
  // Merges into the draft as it is in the store now, not as it was at the last render, so two
  // changes to different fields in a row both stay.
  const change = (changes: Partial<SkillDraft>) => setSkillDraft({ ...useSkillsStore.getState().skillDraft, ...changes })
  const create = async () => {
    showNewItemPlace(place)
    // Checked only on creating, against the skills of the place chosen. "pdf-tools" passes,
    // "pdf--tools" and "-pdf" don't. Throwing hands the text to `DraftActions` and leaves the
    // draft as it is.
    const problem = findNameProblem(name, directory, t)
    if (problem) throw new Error(problem)
    // The draft is spread first, so that the cleaned name, the scope of the place and the trimmed
    // description win over its own values.
    const result = await createSkill({ ...draft, name, scope, description: description.trim() }, directory)
    // Comes after the wait: if `createSkill` rejects, this line isn't reached and the user's text
    // is still there.
    setSkillDraft(null)
    // The user may have gone on to another one.
    if (useSkillsStore.getState().selectedSkillName === draftName) setSelectedSkill(name)
    tellWriteResult(result, t)
  }
  // The skill's own text has that name. Any casing is refused, such as "SKILL.md", but only at the
  // top: "docs/skill.md" passes. It must run before `change`, so that a refusal leaves the draft
  // untouched; the card awaits the call and so catches the error.
  const refuseSkillFile = (path: string) => {
    if (path.toLowerCase() === 'skill.md') throw new Error(t('settings.skills.page.toast.ownFile'))
  }
  // Names one lack at a time, the name before the description. A description of blanks counts as
  // missing, as it is trimmed on creating.
  const missing = !name ? t('settings.item.nameRequired') : !description.trim() ? t('settings.skills.page.toast.descriptionRequired') : null
  const discard = () => {
    setSkillDraft(null)
    // The selection still points to the draft; with null the empty page appears.
    setSelectedSkill(null)
  }
  return (
    <SettingsPageFrame title={t('settings.skills.page.title.new')}>
      <DraftActions problem={missing} draft={draft} onCreate={create} onDiscard={discard}>
        <SkillFields values={{ description, instructions, disableModelInvocation }} edit={change} choose={change}>
          <SettingsCardRow
            label={t('settings.item.name')}
            description={t('settings.skills.page.field.name.hint')}
            settingsItem="skills.name"
          >
            <Input
              value={typedName}
              aria-label={t('settings.item.name')}
              className={fieldWidth}
              onChange={(event) => change({ name: event.target.value })}
            />
          </SettingsCardRow>
          <ScopeChoice own="user" value={scope} project={project} onChange={(next, projectPath) => change({ scope: next, projectPath })} />
        </SkillFields>
        <SkillFilesCard
          paths={supportingFiles.map(({ path }) => path)}
          onAdd={(path) => {
            refuseSkillFile(path)
            // Starts empty; the card then opens the file for writing. It has already refused a
            // path that is in the list.
            change({ supportingFiles: [...supportingFiles, { path, content: '' }] })
          }}
          onRename={(path, newPath) => {
            refuseSkillFile(newPath)
            // Replaces the entry in place, so the file keeps its content and its position in the
            // list.
            change({ supportingFiles: supportingFiles.map((file) => (file.path === path ? { ...file, path: newPath } : file)) })
          }}
          onRemove={(path) => change({ supportingFiles: supportingFiles.filter((file) => file.path !== path) })}
          renderFile={(path) => (
            <FileText
              path={path}
              value={supportingFiles.find((file) => file.path === path)?.content ?? ''}
              onChange={(content) =>
                change({ supportingFiles: supportingFiles.map((file) => (file.path === path ? { path, content } : file)) })
              }
            />
          )}
        />
        {draft.copyOf && (
          <p className="pt-3 text-meta text-muted-foreground">{t('settings.skills.page.copied', { name: draft.copyOf.name })}</p>
        )}
      </DraftActions>
    </SettingsPageFrame>
  )
}
