/*
 * Shows the form for a new snippet, the editor of the selected one, or an empty page with a button
 * to create one. Both forms share `SnippetFields`, which works on plain strings and holds the
 * aliases as one text with commas; its users turn that text into a list. A new snippet lives as a
 * draft in the snippets store and is updated there with each change until it is created or
 * discarded. A stored one is edited through `useItemEdits`, which passes the changed values to
 * `save`.
 */
import { type ReactNode, useId, useMemo } from 'react'
import { type Snippet, selectSnippetsForDirectory, useSnippetsStore } from '../../../config/catalogues/snippets-store'
import { useI18n } from '../../../i18n/i18n-provider'
import { Button } from '../../../ui/button'
import { Input } from '../../../ui/input'
import { fieldWidth } from '../../../kit/settings/field-width'
import { SettingsPageFrame } from '../../../kit/settings/page-frame'
import { SettingsCard, SettingsCardRow } from '../../../kit/settings/settings-card'
import { DraftActions } from '../kit/editing/draft-actions'
import { draftName } from '../kit/editing/drafts'
import { showNewItemPlace, useNewItemPlace } from '../kit/editing/new-item-place'
import { SaveNotice } from '../kit/editing/save-notice'
import { useItemEdits } from '../kit/editing/use-item-edits'
import { EmptyPage } from '../kit/empty-page'
import { ScopeChoice } from '../kit/fields/scope-choice'
import { LongText } from '../kit/fields/text-fields'
import { toItemName } from '../kit/item-names'
import { ItemPath } from '../kit/item-path'
import { ScopeMark } from '../kit/scope-mark'
import { useSettingsDirectory, useSettingsProject } from '../kit/settings-directory'
import { beginSnippet, readAliases, snippetEditsOf } from './snippet-actions'

/** The snippet that is selected in the list, or the new one. */
export function SnippetPage() {
  const { t } = useI18n()
  const directory = useSettingsDirectory()
  const name = useSnippetsStore((state) => state.selectedSnippetName)
  const scope = useSnippetsStore((state) => state.selectedSnippetScope)
  // Both conditions are needed: a draft can wait in the store while a stored snippet is selected,
  // and then the stored one is shown.
  const isDraft = useSnippetsStore((state) => state.snippetDraft !== null && name === draftName)
  // Name and scope are compared together, since a global snippet and one of the project may share
  // a name.
  const snippet = useSnippetsStore((state) => {
    return selectSnippetsForDirectory(state, directory).find((one) => one.name === name && one.scope === scope)
  })
  // Selects a boolean, so changes to the list cause a render here only when it becomes empty or
  // stops being so.
  const hasSnippets = useSnippetsStore((state) => selectSnippetsForDirectory(state, directory).length > 0)
  if (isDraft) return <NewSnippet />
  // The file path as key gives each snippet its own component state. Without it, choosing another
  // snippet would reuse the state of the one before.
  if (snippet) return <StoredSnippet key={snippet.filePath} snippet={snippet} directory={directory} />
  return (
    <EmptyPage
      icon="file-text"
      title={t(hasSnippets ? 'settings.snippets.page.empty.title' : 'settings.snippets.page.empty.first')}
      description={t(hasSnippets ? 'settings.snippets.page.empty.description' : 'settings.snippets.sidebar.empty.description')}
    >
      <Button variant="outline" size="sm" onClick={() => beginSnippet(directory)}>
        {t('settings.snippets.sidebar.actions.create')}
      </Button>
    </EmptyPage>
  )
}

/**
 * Here the aliases are the text of the input. The draft and the stored snippet both hold them as a
 * list.
 */
type SnippetValues = { description: string; aliases: string; content: string }

function NewSnippet() {
  const { t } = useI18n()
  const draft = useSnippetsStore((state) => state.snippetDraft)
  const place = useNewItemPlace(draft, 'global', useSettingsProject())
  const { scope, project, directory } = place
  const { setSnippetDraft, setSelectedSnippet, createSnippet } = useSnippetsStore.getState()
  // Stands after all the hooks, which React needs to be called in the same order on each render,
  // with or without a draft.
  if (!draft) return null
  // The draft keeps the aliases as raw pieces, split at the commas, so that joining them gives
  // back exactly what was typed: "a, #b," is kept as "a", " #b" and "". Tidying them at this point
  // would remove a comma or a space while the user is still typing.
  const { description = '', aliases = [], content = '' } = draft
  const name = toItemName(draft.name.replace(/^\s*#/, ''))
  const create = async () => {
    showNewItemPlace(place)
    // The raw pieces are joined and read again as a whole, which trims them and drops empty ones:
    // "a", " #b" and "" become "a" and "b". If this throws, the lines below don't run and the
    // draft is kept.
    await createSnippet(name, content, { aliases: readAliases(aliases.join(',')), description, scope }, directory)
    setSnippetDraft(null)
    // The user may have gone on to another one.
    if (useSnippetsStore.getState().selectedSnippetName === draftName) setSelectedSnippet(name, scope)
  }
  // The name is checked before the content, so only one problem is reported at a time. Content
  // made only of white space counts as missing, and null means that nothing is missing.
  const missing = !name ? t('settings.item.nameRequired') : !content.trim() ? t('settings.snippets.page.toast.contentRequired') : null
  // Clears the selection as well, because it still points to the draft's name.
  const discard = () => {
    setSnippetDraft(null)
    setSelectedSnippet(null)
  }
  return (
    <SettingsPageFrame title={t('settings.snippets.page.title.new')}>
      <DraftActions problem={missing} draft={draft} onCreate={create} onDiscard={discard}>
        <SnippetFields
          values={{ description, aliases: aliases.join(','), content }}
          edit={({ aliases: typed, ...changes }) =>
            setSnippetDraft({ ...draft, ...changes, ...(typed !== undefined && { aliases: typed.split(',') }) })
          }
        >
          <SettingsCardRow
            label={t('settings.item.name')}
            description={t('settings.snippets.page.field.name.hint', { name: name || '…' })}
            settingsItem="snippets.name"
          >
            <Input
              value={draft.name}
              aria-label={t('settings.item.name')}
              className={fieldWidth}
              onChange={(event) => setSnippetDraft({ ...draft, name: event.target.value })}
            />
          </SettingsCardRow>
          <ScopeChoice
            own="global"
            value={scope}
            project={project}
            onChange={(next, projectPath) => setSnippetDraft({ ...draft, scope: next, projectPath })}
          />
        </SnippetFields>
      </DraftActions>
    </SettingsPageFrame>
  )
}

function StoredSnippet({ snippet, directory }: { snippet: Snippet; directory: string | null }) {
  const { t } = useI18n()
  const { name, scope, filePath, description = '', content } = snippet
  // Joined into a string so that the memo below compares by value. A new array with the same
  // aliases then leaves `stored` unchanged.
  const aliases = snippet.aliases.join(', ')
  const stored = useMemo(() => ({ description, aliases, content }), [description, aliases, content])
  const edits = useItemEdits<SnippetValues>({
    of: snippetEditsOf(directory, scope, name),
    name: `#${name}`,
    stored,
    // Written another way, they are the same.
    merges: ['aliases'],
    lasting: ['description', 'aliases', 'content'],
    save({ aliases: typed, ...changes }) {
      // Content that hasn't been changed is undefined and passes. Only content that was emptied,
      // or left with nothing but white space, is refused.
      if (changes.content?.trim() === '') throw new Error(t('settings.snippets.page.toast.contentRequired'))
      // Aliases are added to the patch only if they were changed. "x, #y" becomes "x" and "y", and
      // an emptied input becomes an empty list, which is different from leaving them out.
      const patch = { ...changes, ...(typed !== undefined && { aliases: readAliases(typed) }) }
      return useSnippetsStore.getState().updateSnippet(name, patch, { scope, directory })
    },
  })
  return (
    <SettingsPageFrame
      title={`#${name}`}
      titleAccessory={<ScopeMark scope={scope} />}
      description={<ItemPath path={filePath} />}
      onBlurCapture={edits.onBlurCapture}
    >
      <SaveNotice edits={edits} />
      <SnippetFields values={edits.values} edit={edits.edit} />
    </SettingsPageFrame>
  )
}

/**
 * `edit` receives only the fields that change. `children` are rows placed above the aliases, which
 * the form for a new snippet uses for its name and scope.
 */
type SnippetFieldsProps = { values: SnippetValues; edit(changes: Partial<SnippetValues>): void; children?: ReactNode }

function SnippetFields({ values: { description, aliases, content }, edit, children }: SnippetFieldsProps) {
  const { t } = useI18n()
  // A prefix for the label ids, so that they stay unique in the document if these fields are
  // rendered more than once.
  const id = useId()
  return (
    <>
      <SettingsCard title={t('settings.snippets.page.section.names')}>
        {children}
        <SettingsCardRow
          label={t('settings.snippets.page.field.aliases')}
          labelId={`${id}aliases`}
          description={t('settings.snippets.page.field.aliases.hint')}
        >
          <Input
            value={aliases}
            aria-labelledby={`${id}aliases`}
            className={fieldWidth}
            placeholder={t('settings.snippets.page.field.aliasesPlaceholder')}
            onChange={(event) => edit({ aliases: event.target.value })}
          />
        </SettingsCardRow>
        <SettingsCardRow label={t('settings.common.field.description')} labelId={`${id}description`}>
          <Input
            value={description}
            aria-labelledby={`${id}description`}
            className={fieldWidth}
            placeholder={t('settings.snippets.page.field.descriptionPlaceholder')}
            onChange={(event) => edit({ description: event.target.value })}
          />
        </SettingsCardRow>
      </SettingsCard>
      <SettingsCard
        title={t('settings.snippets.page.field.content')}
        description={t('settings.snippets.page.hint')}
        settingsItem="snippets.content"
      >
        <LongText
          label={t('settings.snippets.page.field.content')}
          value={content}
          className="min-h-40 font-mono text-code"
          placeholder={t('settings.snippets.page.field.contentPlaceholder')}
          onChange={(content) => edit({ content })}
        />
      </SettingsCard>
    </>
  )
}
