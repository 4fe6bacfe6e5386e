/*
 * Shows the page for whatever is selected in the commands store: the draft, a command that can be
 * changed, one that can only be read and copied, or an empty page. The store's selected name and
 * draft steer it, so creating, discarding and copying lead to another page just by setting these
 * two. A draft is written to the store with each change and becomes a command when it is created.
 * Changes to a stored command go through `useItemEdits`, which calls `save` with them.
 */
import { useMemo } from 'react'
import { type CommandRecord, isBuiltInCommand, useCommandsStore } from '../../../config/catalogues/commands-store'
import { useI18n } from '../../../i18n/i18n-provider'
import { Button } from '../../../ui/button'
import { Input } from '../../../ui/input'
import { isCoveredCommandName } from '../../../kit/editor/suggestions/built-in-commands'
import { fieldWidth } from '../../../kit/settings/field-width'
import { SettingsPageFrame } from '../../../kit/settings/page-frame'
import { SettingsCard, SettingsCardRow } from '../../../kit/settings/settings-card'
import { DraftActions } from '../kit/editing/draft-actions'
import { showNewItemPlace, useNewItemPlace } from '../kit/editing/new-item-place'
import { draftName, mayReplaceDraft } from '../kit/editing/drafts'
import { SaveNotice } from '../kit/editing/save-notice'
import { useItemEdits } from '../kit/editing/use-item-edits'
import { tellWriteResult } from '../kit/editing/write-result'
import { EmptyPage } from '../kit/empty-page'
import { ScopeChoice } from '../kit/fields/scope-choice'
import { toItemName } from '../kit/item-names'
import { ItemPath } from '../kit/item-path'
import { ScopeMark } from '../kit/scope-mark'
import { useSettingsDirectory, useSettingsProject } from '../kit/settings-directory'
import { beginCommand, canChangeCommand, copyCommand, findNameProblem, useListedCommands } from './command-actions'
import { CommandFields } from './command-fields'
import { commandEditsOf, type CommandValues, readCommandValues } from './command-values'

/** The command that is selected in the list, or the new one. */
export function CommandPage() {
  const { t } = useI18n()
  const directory = useSettingsDirectory()
  const name = useCommandsStore((state) => state.selectedCommandName)
  // The selection alone isn't enough: once the draft is null, a selection that still says
  // `draftName` must not open the page of a new command.
  const isDraft = useCommandsStore((state) => state.commandDraft !== null && name === draftName)
  // Looked up among the listed commands, so one that gives way to a skill of the same name isn't
  // found here and the empty page shows.
  const command = useListedCommands(directory).find((one) => one.name === name)
  if (isDraft) return <NewCommand />
  if (command && !canChangeCommand(command)) return <ForeignCommand command={command} directory={directory} />
  // The key gives another command, or the same name in another directory, a fresh component, so no
  // local state passes from one to the other.
  if (command) return <StoredCommand key={`${directory} ${command.name}`} command={command} directory={directory} />
  return (
    <EmptyPage
      icon="slash-commands-2"
      title={t('settings.commands.page.empty.title')}
      description={t('settings.commands.page.empty.description')}
    >
      <Button variant="outline" size="sm" onClick={() => beginCommand(directory)}>
        {t('settings.commands.sidebar.actions.create')}
      </Button>
    </EmptyPage>
  )
}

function NewCommand() {
  const { t } = useI18n()
  const draft = useCommandsStore((state) => state.commandDraft)
  const place = useNewItemPlace(draft, 'user', useSettingsProject())
  const { scope, project, directory } = place
  const { setCommandDraft, setSelectedCommand, createCommand } = useCommandsStore.getState()
  // Stands after the hooks, which must run in the same order at each render. The draft becomes
  // null while this page is still mounted, when it has been created or discarded.
  if (!draft) return null
  // Takes off leading spaces and one slash before the name is normalised, so ` /review` goes on as
  // `review`. The input keeps showing the raw text; the hint below it shows the result.
  const name = toItemName(draft.name.replace(/^\s*\//, ''))
  // Merges into the draft as it is in the store now, not as it was at the last render, so two
  // changes in quick succession both survive.
  const change = (changes: Partial<CommandValues>) => setCommandDraft({ ...useCommandsStore.getState().commandDraft!, ...changes })
  const create = async () => {
    showNewItemPlace(place)
    // Checked on creation, against the directory the command will belong to. `DraftActions`
    // catches the error and shows its text, and the draft stays.
    const problem = findNameProblem(name, directory, t)
    if (problem) throw new Error(problem)
    const result = await createCommand({ ...draft, name, scope }, directory)
    // Cleared only after the command has been created: if `createCommand` rejects, what was typed
    // is still there.
    setCommandDraft(null)
    // The user may have gone on to another one.
    if (useCommandsStore.getState().selectedCommandName === draftName) setSelectedCommand(name)
    tellWriteResult(result, t)
  }
  // Names one thing at a time, the name first. A template of nothing but spaces counts as missing.
  const missing = !name
    ? t('settings.item.nameRequired')
    : !draft.template?.trim()
      ? t('settings.commands.page.toast.templateRequired')
      : null
  // Both are reset, as a selection without its draft would point to nothing. `CommandPage` then
  // shows the empty page.
  const discard = () => {
    setCommandDraft(null)
    setSelectedCommand(null)
  }
  return (
    <SettingsPageFrame title={t('settings.commands.page.title.new')}>
      <DraftActions problem={missing} draft={draft} onCreate={create} onDiscard={discard}>
        <CommandFields values={readCommandValues(draft)} directory={directory} edit={change} choose={change}>
          <SettingsCardRow
            label={t('settings.item.name')}
            description={t('settings.commands.page.field.name.hint', { name: name || '…' })}
            settingsItem="commands.name"
          >
            <Input
              value={draft.name}
              aria-label={t('settings.item.name')}
              className={fieldWidth}
              onChange={(event) => setCommandDraft({ ...draft, name: event.target.value })}
            />
          </SettingsCardRow>
          <ScopeChoice
            own="user"
            value={scope}
            project={project}
            onChange={(next, projectPath) => setCommandDraft({ ...draft, scope: next, projectPath })}
          />
        </CommandFields>
      </DraftActions>
    </SettingsPageFrame>
  )
}

type CommandProps = { command: CommandRecord; directory: string | null }

function StoredCommand({ command, directory }: CommandProps) {
  const { t } = useI18n()
  const { name, scope, path } = command
  // Keeps the same object for as long as the command record is the same, so a render for another
  // reason doesn't look like new stored values.
  const stored = useMemo(() => readCommandValues(command), [command])
  const edits = useItemEdits<CommandValues>({
    of: commandEditsOf(directory, name),
    name: `/${name}`,
    stored,
    lasting: ['description', 'template'],
    // Gets the changed fields only as a partial object. Without a `template` in it, the check
    // below passes, since `undefined` isn't `''`; a template of `'  '` is refused before anything
    // is written. A thrown error ends the save.
    async save(changes) {
      if (changes.template?.trim() === '') throw new Error(t('settings.commands.page.toast.templateRequired'))
      tellWriteResult(await useCommandsStore.getState().updateCommand(name, changes, directory), t)
    },
  })
  const isBuiltIn = isBuiltInCommand(command) && !scope
  return (
    <SettingsPageFrame
      title={`/${name}`}
      titleAccessory={<ScopeMark scope={isBuiltIn ? undefined : scope} />}
      description={path && <ItemPath path={path} />}
      onBlurCapture={edits.onBlurCapture}
    >
      <SaveNotice edits={edits} />
      {isCoveredCommandName(name) && (
        <p role="status" className="text-ui text-warning">
          {t('settings.commands.page.covered', { name })}
        </p>
      )}
      <CommandFields values={edits.values} directory={directory} edit={edits.edit} choose={edits.choose} />
    </SettingsPageFrame>
  )
}

/** A command that no file of the user defines can be read, and copied. */
function ForeignCommand({ command, directory }: CommandProps) {
  const { t } = useI18n()
  // Asks first, because the copy takes the place of the one draft the store holds. The draft is
  // read at the click, not at the render. After a yes, `copyCommand` selects the copy, and this
  // page gives way to that of a new command.
  const duplicate = async () => {
    if (await mayReplaceDraft(useCommandsStore.getState().commandDraft, t)) copyCommand(command, directory)
  }
  return (
    <SettingsPageFrame
      title={`/${command.name}`}
      description={command.description}
      headerEnd={
        <Button variant="outline" size="sm" onClick={() => void duplicate()}>
          {t('settings.common.actions.duplicate')}
        </Button>
      }
    >
      <SettingsCard title={t('settings.commands.page.section.template')} description={t('settings.commands.page.foreign')}>
        <pre dir="auto" className="px-3.5 py-2.5 font-mono text-code whitespace-pre-wrap">
          {command.template}
        </pre>
      </SettingsCard>
    </SettingsPageFrame>
  )
}
