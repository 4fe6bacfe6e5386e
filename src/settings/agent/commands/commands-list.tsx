/*
 * Lists the commands of the chosen project in sections and offers what can be done with each:
 * rename, duplicate, reset or delete. Rows are built anew from the store at each render, so a
 * change there shows without further steps. Selecting, adding and duplicating set the selection in
 * the store, which the command's page reads, and then call `onItemSelect`. Renaming and removing
 * go through one shared dialog, and both deal with the unsaved changes of the command's page,
 * found by the same key.
 */
import { type CommandRecord, isBuiltInCommand, useCommandsStore } from '../../../config/catalogues/commands-store'
import { useSkillsStore } from '../../../config/catalogues/skills-store'
import { useI18n } from '../../../i18n/i18n-provider'
import { mayReplaceDraft } from '../kit/editing/drafts'
import { deleteItem, itemEditsKey, saveItem } from '../kit/editing/item-edits'
import { tellWriteResult } from '../kit/editing/write-result'
import { useItemDialog } from '../kit/lists/item-dialogs'
import { ItemList, type ItemSection } from '../kit/lists/item-list'
import { type ItemAction, type ListedItem, toDraftRow } from '../kit/lists/item-row'
import { useListLoad } from '../kit/lists/use-list-load'
import { SettingsProjectSelector } from '../kit/project-selector'
import { useSettingsDirectory } from '../kit/settings-directory'
import { beginCommand, canChangeCommand, copyCommand, findNameProblem, useListedCommands } from './command-actions'
import { commandEditsOf } from './command-values'

/**
 * `onItemSelect` is given where choosing a row leads on to another view. It also turns off the
 * mark on the selected row.
 */
export function CommandsList({ onItemSelect }: { onItemSelect?: () => void }) {
  const { t } = useI18n()
  const directory = useSettingsDirectory()
  const commands = useListedCommands(directory)
  const draft = useCommandsStore((state) => state.commandDraft)
  const selected = useCommandsStore((state) => state.selectedCommandName)
  const { ask, dialog } = useItemDialog()
  // `loadLists` stands outside the component, so it is the same function at each render and can't
  // by itself set off another load.
  const loading = useListLoad(loadLists, directory)

  // A no to the question leaves draft and selection as they are, and the list stays in view.
  const duplicate = async (command: CommandRecord) => {
    if (!(await mayReplaceDraft(useCommandsStore.getState().commandDraft, t))) return
    copyCommand(command, directory)
    onItemSelect?.()
  }
  const rename = ({ name }: CommandRecord) =>
    ask({
      kind: 'rename',
      title: t('settings.commands.sidebar.renameDialog.title', { name }),
      name,
      findProblem: (next) => findNameProblem(next, directory, t),
      async run(next) {
        // What is typed on its page belongs to it.
        if (!(await saveItem(itemEditsKey(commandEditsOf(directory, name))))) throw new Error(t('settings.item.unsavedFirst'))
        // Comes after the save, because unsaved changes are kept under the old name and would be
        // left behind under it.
        const result = await useCommandsStore.getState().renameCommand(name, next, directory)
        tellWriteResult(result, t)
      },
    })
  // `kind` changes only the texts. Resetting is a deletion too: without the user's file or entry,
  // the built-in command applies again.
  const remove = ({ name, scope, path }: CommandRecord, kind: 'delete' | 'reset') =>
    ask({
      kind: 'remove',
      title: t(`settings.commands.sidebar.dialog.${kind}Title`, { name }),
      description: [
        ...(kind === 'reset' ? [t('settings.commands.sidebar.dialog.resetDescription')] : []),
        t(path?.endsWith('.md') ? 'settings.item.file' : 'settings.item.entry'),
      ].join(' '),
      path,
      action: t(`settings.common.actions.${kind}`),
      async run() {
        const { deleteCommand } = useCommandsStore.getState()
        // Handed over with the deletion, so the command's unsaved changes are dealt with along
        // with it.
        const key = itemEditsKey(commandEditsOf(directory, name))
        tellWriteResult(await deleteItem(key, () => deleteCommand(name, directory, scope)), t)
      },
    })

  const toRow = (command: CommandRecord): ListedItem => {
    const { name, description, scope } = command
    const isBuiltIn = isBuiltInCommand(command)
    // What a row offers follows from two facts. A built-in command without a scope has just
    // duplicate; with scope `user` it adds reset, with `project` delete. One that isn't built in
    // has rename, duplicate and delete if it has a scope, otherwise just duplicate. `false`
    // entries are filtered out below.
    const actions: (ItemAction | false)[] = [
      !isBuiltIn && scope !== undefined && { label: t('settings.common.actions.rename'), icon: 'edit', onSelect: () => rename(command) },
      { label: t('settings.common.actions.duplicate'), icon: 'file-copy', onSelect: () => void duplicate(command) },
      // A version that everybody on the project has is deleted like any other command.
      isBuiltIn &&
        scope === 'user' && {
          label: t('settings.common.actions.reset'),
          icon: 'arrow-go-back',
          isDestructive: true,
          onSelect: () => remove(command, 'reset'),
        },
      scope !== undefined &&
        !(isBuiltIn && scope === 'user') && {
          label: t('settings.common.actions.delete'),
          icon: 'delete-bin',
          isDestructive: true,
          onSelect: () => remove(command, 'delete'),
        },
    ]
    return {
      name,
      description,
      label: `/${name}`,
      isOfProject: scope === 'project',
      actions: actions.filter((action) => action !== false),
    }
  }

  // Sorts a filtered copy, so the array from the store keeps its order.
  const rowsOf = (isWanted: (command: CommandRecord) => boolean) => {
    return commands
      .filter(isWanted)
      .toSorted((one, other) => one.name.localeCompare(other.name))
      .map(toRow)
  }
  const isOwn = (command: CommandRecord) => command.scope !== undefined && !isBuiltInCommand(command)
  // The three tests split the commands without overlap or gap. A built-in one with a scope of
  // `user` stands under `built-in`, not `own`; one that is neither built in nor has a scope goes
  // to `elsewhere`.
  const sections: ItemSection[] = [
    { id: 'draft', items: draft ? [toDraftRow(draft, t('settings.commands.page.title.new'))] : [] },
    { id: 'own', title: t('settings.commands.sidebar.section.custom'), items: rowsOf(isOwn) },
    { id: 'built-in', title: t('settings.commands.sidebar.section.builtIn'), items: rowsOf(isBuiltInCommand) },
    { id: 'elsewhere', title: t('settings.commands.sidebar.section.elsewhere'), items: rowsOf((command) => !canChangeCommand(command)) },
  ]
  return (
    <>
      <ItemList
        title={t('settings.commands.sidebar.title')}
        add={{
          label: t('settings.commands.sidebar.actions.create'),
          onAdd() {
            // Needs no question, unlike duplicating: a draft that exists is opened again, not
            // replaced.
            beginCommand(directory)
            onItemSelect?.()
          },
        }}
        header={<SettingsProjectSelector />}
        sections={sections}
        // Where a choice leads on, nothing is chosen yet.
        selected={onItemSelect ? null : selected}
        onSelect={(name) => {
          useCommandsStore.getState().setSelectedCommand(name)
          onItemSelect?.()
        }}
        empty={{
          icon: 'slash-commands-2',
          title: t('settings.commands.sidebar.empty.title'),
          description: t('settings.commands.sidebar.empty.description'),
        }}
        {...loading}
      />
      {dialog}
    </>
  )
}

/**
 * Skills are loaded as well, since `useListedCommands` leaves out commands that merely stand for a
 * skill. Both run at the same time, and the result tells of the commands alone. If either rejects,
 * so does this.
 */
async function loadLists(directory: string | null): Promise<boolean> {
  const [isLoaded] = await Promise.all([
    useCommandsStore.getState().loadCommands(directory),
    useSkillsStore.getState().loadSkills(directory),
  ])
  return isLoaded
}
