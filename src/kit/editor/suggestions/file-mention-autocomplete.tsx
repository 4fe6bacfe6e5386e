/*
 * Offers agents and files for the word being typed as a mention. The query goes two ways: agents
 * from the config store are filtered here, while files come from the open ones plus a search in
 * the composer's directory. Both end up as rows of one SuggestionList, which keeps the selection
 * and calls a row's choose. That only hands the agent's name or the file entry to the caller, who
 * writes the text.
 */
import { useContext, useMemo } from 'react'
import { useConfigStore } from '../../../config/config-store'
import { useI18n } from '../../../i18n/i18n-provider'
import { foldText } from '../../../lib/fold-text'
import { revealHiddenCharacters } from '../../../lib/hidden-characters'
import { FileIcon } from '../../../ui/icons/file-icon'
import { chatsProjectId } from '../../../sessions/directories/chat-directories'
import { useChatContentPlace } from '../../../sessions/drafts/content-place'
import { fuzzyFilter } from '../../../ui/fuzzy'
import { Icon } from '../../../ui/icons/icon'
import { Spinner } from '../../../ui/spinner'
import { MarqueeText } from '../../../ui/text/marquee-text'
import { type MentionFileEntry, mentionPathOf } from './mention-results'
import { mentionableAgents } from './mentionable-agents'
import { RowDescription } from './row-description'
import { type Suggestion, SuggestionList, type SuggestionListProps } from './suggestion-list'
import { SuggestionDirectoryContext, useComposerDirectory } from './use-composer-directory'
import { useMentionSearch } from './use-mention-search'
import { useOpenFiles } from './use-open-files'

/**
 * Caps the agents only while nothing is typed, so that files stay in reach: of seven agents five
 * get a row, and the note then says that typing finds more.
 */
const agentsWithoutQuery = 5

type FileMentionAutocompleteProps = SuggestionListProps & { onAgentSelect(name: string): void; onFileSelect(entry: MentionFileEntry): void }

export function FileMentionAutocomplete({ searchQuery, onAgentSelect, onFileSelect, ...list }: FileMentionAutocompleteProps) {
  const { t } = useI18n()
  const allAgents = useConfigStore((state) => state.agents)
  const directory = useComposerDirectory()
  const isGiven = useContext(SuggestionDirectoryContext) !== null
  // Without a project of its own, a message may well go out while another one is open.
  const isForWholePaths = useChatContentPlace().identity.directory === chatsProjectId && !isGiven
  const openFiles = useOpenFiles(directory, searchQuery)
  const { results: found, isSearching, searchNow } = useMentionSearch(directory, searchQuery)
  // Open files lead, and a search hit with the same path is dropped, or one file would stand in
  // the list twice. The spread keeps the entry objects themselves, which the group test below
  // needs, as it compares by identity.
  const results = [...openFiles, ...found.filter(({ path }) => !openFiles.some((open) => open.path === path))]
  const hasQuery = searchQuery.trim() !== ''
  // Up to three letters, a name passes only if one of its words begins with them, with "-", "_"
  // and "/" read as spaces: "re" keeps "code-review".
  const agents = useMemo(() => {
    // A description only counts by the beginnings of its words: almost any few letters resemble some long text.
    const wanted = ` ${foldText(searchQuery.trim())}`
    // Sorting in place is harmless here, because mentionableAgents answers with a new array and
    // not the store's own.
    const offered = mentionableAgents(allAgents).sort((one, other) => one.name.localeCompare(other.name))
    // The space in front counts, too: "rev" makes a length of 4 and searches no descriptions,
    // "revi" makes 5 and finds " reviews code".
    const described = offered.filter(({ description = '' }) => wanted.length > 4 && ` ${foldText(description)}`.includes(wanted))
    // Agents stand above the files: "@re" is on its way to a readme, not to "explore".
    const named = fuzzyFilter(offered, searchQuery, ({ name }) => [name]).filter(
      ({ name }) => wanted.length > 4 || ` ${foldText(name).replace(/[-_/]/g, ' ')}`.includes(wanted.replace(/[-_/]/g, ' ')),
    )
    // The Set keeps the first of two equals, so an agent found by name and description has one
    // row, at the place its name earned.
    return [...new Set([...named, ...described])]
  }, [allAgents, searchQuery])

  const rows: Suggestion[] = [
    ...(hasQuery ? agents : agents.slice(0, agentsWithoutQuery)).map(({ name, description }): Suggestion => ({
      key: `agent ${name}`,
      group: 'agents',
      render: (isSelected) => (
        <>
          <Icon name="ai-agent" className="size-3.5" />
          <bdi className="max-w-3/5 shrink-0 truncate font-medium">@{name}</bdi>
          <RowDescription description={description} isSelected={isSelected} />
        </>
      ),
      choose: () => onAgentSelect(name),
    })),
    ...results.map((entry): Suggestion => ({
      key: `${entry.kind} ${entry.path}`,
      group: openFiles.includes(entry) ? 'open' : undefined,
      render: (isSelected) => (
        <>
          {entry.kind === 'directory' ? (
            <Icon name="folder-3-fill" className="size-3.5" />
          ) : (
            <FileIcon filePath={entry.name} className="size-3.5" />
          )}
          <MentionedPath path={mentionPathOf(entry)} isSelected={isSelected} />
        </>
      ),
      // mentionPathOf prefers relativePath, so overwriting it gets the whole path written, while
      // the row still shows the short one.
      choose: () => onFileSelect(isForWholePaths ? { ...entry, relativePath: entry.path } : entry),
    })),
  ]

  // The spinner looks at files alone and may stand below agents already found. Once some files are
  // there, a running search says nothing. The empty note needs a finished search and no rows of
  // either sort.
  const note = !hasQuery
    ? t(agents.length > agentsWithoutQuery ? 'chat.fileMentionAutocomplete.searchMoreAgents' : 'chat.fileMentionAutocomplete.searchFiles')
    : isSearching
      ? results.length === 0 && (
          <>
            <Spinner className="size-3.5" />
            {t('chat.fileMentionAutocomplete.searching')}
          </>
        )
      : rows.length === 0 && t('chat.fileMentionAutocomplete.empty')
  return (
    <SuggestionList
      {...list}
      searchQuery={searchQuery}
      {...{ rows, isSearching, note }}
      onEarlyChoice={searchNow}
      label={t('chat.fileMentionAutocomplete.label')}
      footer={t('chat.autocomplete.keyboardHint')}
      className="max-w-[640px]"
    />
  )
}

/** Its end tells most: short of room, the folders lose their beginning, which comes by while the row is selected. */
function MentionedPath({ path, isSelected }: { path: string; isSelected: boolean }) {
  // Starting at length - 2 skips a folder's closing slash: "src/kit/" is searched from index 6,
  // finds the slash at 3 and splits into "src/" and "kit/". Without a folder, -1 + 1 gives 0 and
  // all of it is the name.
  const nameStart = path.lastIndexOf('/', path.length - 2) + 1
  return (
    <span dir="ltr" className="flex min-w-0">
      <MarqueeText
        dir="rtl"
        className="text-muted-foreground [&>span]:[direction:ltr] [&>span]:[unicode-bidi:isolate]"
        text={revealHiddenCharacters(path.slice(0, nameStart))}
        isActive={isSelected}
      />
      <span className="max-w-full shrink-0 truncate">{revealHiddenCharacters(path.slice(nameStart))}</span>
    </span>
  )
}
