/*
 * Supplies the settings entries that lead to single fields of a command's page, with words to find
 * them by. An entry's `id` equals the `settingsItem` of its row, and its `prepare` brings up a
 * page that has this row.
 */
import { selectCommandsForDirectory, useCommandsStore } from '../../../config/catalogues/commands-store'
import type { SettingsItem } from '../../../shell/settings-pages'
import { draftName } from '../kit/editing/drafts'
import { getSettingsDirectory } from '../kit/settings-directory'
import { beginCommand, canChangeCommand } from './command-actions'

/** The rows are there only while some command is shown. */
function showCommand(): void {
  // Read once, so the load and the choice after it are about the same directory.
  const directory = getSettingsDirectory()
  void useCommandsStore
    .getState()
    .loadCommands(directory)
    .then(() => {
      const state = useCommandsStore.getState()
      const listed = selectCommandsForDirectory(state, directory).filter(canChangeCommand)
      // A draft counts only while it is selected. A selected command that can't be changed doesn't
      // count, as its page lacks these rows, so the first changeable one replaces it.
      const isShown =
        (state.commandDraft && state.selectedCommandName === draftName) || listed.some(({ name }) => name === state.selectedCommandName)
      if (listed[0] && !isShown) state.setSelectedCommand(listed[0].name)
    })
}

export function listCommandItems(): SettingsItem[] {
  return [
    {
      id: 'commands.name',
      titleKey: 'settings.commands.sidebar.actions.create',
      keywords: 'create add own custom slash command macro prompt template',
      // The name has a field only on the page of a new command, so this begins one or goes on with
      // the draft.
      prepare: () => beginCommand(getSettingsDirectory()),
    },
    {
      id: 'commands.template',
      titleKey: 'settings.commands.page.section.template',
      keywords: 'command slash template arguments',
      prepare: showCommand,
    },
    { id: 'commands.agent', titleKey: 'settings.commands.page.field.overrideAgent', keywords: 'command agent', prepare: showCommand },
    { id: 'commands.model', titleKey: 'settings.item.model', keywords: 'command model llm provider', prepare: showCommand },
    {
      id: 'commands.subagent',
      titleKey: 'settings.commands.page.field.subagent',
      keywords: 'command subtask background',
      prepare: showCommand,
    },
  ]
}
