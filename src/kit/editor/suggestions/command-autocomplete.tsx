/*
 * Shows the slash commands that fit the query and hands the chosen one to onCommandSelect. The
 * directory decides which commands are read from the store, and the kind of chat which of them are
 * listed beside the composer's own; what the query leaves becomes the rows of SuggestionList.
 * Loading is started here but not awaited: the list is drawn from what the store has, and again
 * when that changes.
 */
import { useEffect, useMemo } from 'react'
import { selectCommandsForDirectory, useCommandsStore } from '../../../config/catalogues/commands-store'
import { useI18n } from '../../../i18n/i18n-provider'
import { useChatScope } from '../../../sessions/chat-scope'
import { useSessionUiStore } from '../../../sessions/session-ui-store'
import { StatusBadge } from '../../../ui/badges'
import { Icon } from '../../../ui/icons/icon'
import { commandIconFor, type CommandSuggestion, filterSuggestions, listCommandSuggestions } from './command-suggestions'
import { RowDescription } from './row-description'
import { SuggestionList, type SuggestionListProps } from './suggestion-list'
import { useSuggestionDirectory } from './use-composer-directory'

export function CommandAutocomplete({
  searchQuery,
  isSide,
  onCommandSelect,
  ...list
}: SuggestionListProps & { isSide: boolean; onCommandSelect(command: CommandSuggestion, completes: boolean): void }) {
  const { t } = useI18n()
  const directory = useSuggestionDirectory()
  const { sessionId } = useChatScope()
  const isDraft = useSessionUiStore(({ newSessionDraft }) => newSessionDraft.open)
  // The order matters: a side chat counts as one even with a session id, and an open draft only
  // without one. Under 'side' and 'none' listCommandSuggestions offers none of the composer's own
  // commands.
  const chat = isSide ? 'side' : sessionId ? 'session' : isDraft ? 'draft' : 'none'
  const commands = useCommandsStore((state) => selectCommandsForDirectory(state, directory))
  // The void keeps the effect from returning the result of loadCommands, which React would take
  // for a cleanup function.
  useEffect(() => void useCommandsStore.getState().loadCommands(directory), [directory])
  const found = useMemo(() => filterSuggestions(listCommandSuggestions(commands, chat, t), searchQuery), [commands, chat, t, searchQuery])
  return (
    <SuggestionList
      {...list}
      searchQuery={searchQuery}
      label={t('chat.commandAutocomplete.label')}
      rows={found.map((command) => ({
        key: command.id,
        render: (isSelected) => <CommandRow command={command} isSelected={isSelected} />,
        choose: (completes) => onCommandSelect(command, completes),
      }))}
      note={found.length === 0 && t('chat.commandAutocomplete.empty')}
      footer={t('chat.autocomplete.keyboardHint')}
    />
  )
}

function CommandRow({ command, isSelected }: { command: CommandSuggestion; isSelected: boolean }) {
  const { t } = useI18n()
  const { name, description, scope, agent } = command
  const icon = commandIconFor(command)
  // A served command whose name the composer answers itself comes without scope and agent, so its
  // row has no badges.
  return (
    <>
      <Icon name={icon} className={icon === 'terminal-box' ? 'size-3.5 text-info' : 'size-3.5'} />
      <span dir="ltr" className="max-w-3/5 shrink-0 truncate font-medium">
        /{name}
      </span>
      <span className="sr-only">{t('chat.commandAutocomplete.badge.command')}</span>
      <RowDescription description={description} isSelected={isSelected} />
      {scope && <StatusBadge tone={scope === 'project' ? 'info' : 'neutral'}>{scope}</StatusBadge>}
      {agent && <StatusBadge>{agent}</StatusBadge>}
    </>
  )
}
