import { useEffect, useMemo } from 'react'
import { useI18n } from '../../i18n/i18n-provider'
import type { TranslationKey } from '../../i18n/translate'
import { openFileToUse } from '../../kit/files/open-file-to-use'
import { useGlobalSessions } from '../../sessions/lists/global-sessions'
import type { MessageSearch } from '../../shell/message-search'
import { useUIStore } from '../../shell/ui-store'
import { CommandGroup, CommandItem, CommandList, CommandShortcut } from '../../ui/popups/command'
import { useDebouncedValue } from '../../ui/use-debounced-value'
import { isChatFolderAwaited } from '../panels/await-chat-folder'
import { usePanelDirectory } from '../panels/panel-directory'
import { FileRow, fileValue } from './file-row'
import { scoreWords } from './match-words'
import { MessageList, moreMessagesValue } from './messages/message-list'
import { messageValue } from './messages/message-row'
import { useMessageHits } from './messages/use-message-hits'
import { searchSections, type PaletteEntry, type PaletteSection } from './palette-sections'
import { useFoundFiles } from './use-found-files'
import { usePaletteSections } from './use-palette-sections'

const headings: Record<PaletteSection['id'], TranslationKey> = {
  recentSessions: 'commandPalette.group.recentSessions',
  sessions: 'commandPalette.group.sessions',
  commands: 'commandPalette.group.commands',
  moreCommands: 'commandPalette.group.moreCommands',
  projects: 'commandPalette.group.projects',
  settings: 'commandPalette.group.settings',
}

/** A taste of the messages that fit; the rest shows in a search of its own. */
const previewedMessages = 3

type EverythingModeProps = {
  query: string
  hasFiles: boolean
  search: MessageSearch | null
  onSearchMessages: () => void
  /** Told of the row at the top whenever it changes, and whether it stays there. */
  onFirstRow: (value: string, isKnown: boolean) => void
  onChoose: (run: () => unknown) => void
}

/** The palette as it opens: whatever has a name. */
export function EverythingMode(props: EverythingModeProps) {
  const { query, hasFiles, search, onSearchMessages, onFirstRow, onChoose } = props
  const { t } = useI18n()
  const directory = usePanelDirectory()
  // Until it is known where the session works, these would be the files of the last one.
  const isFolderAwaited = useGlobalSessions(isChatFolderAwaited)
  const { files, wanted, isSearching: isSearchingFiles } = useFoundFiles(hasFiles && !isFolderAwaited ? directory : null, query)
  const includeReasoning = useUIStore((state) => state.messageSearchReasoning)
  const messages = useMessageHits(search, {
    query: useDebouncedValue(query, 150),
    limit: previewedMessages,
    order: 'desc',
    includeReasoning,
  })
  const { offered, searched } = usePaletteSections()
  const text = query.trim()
  const isSearching = isSearchingFiles || (hasFiles && isFolderAwaited && text !== '')
  const sections = useMemo(() => (text ? searchSections(searched, text) : offered), [text, offered, searched])

  const canSearchMessages = search !== null && text !== ''
  const isEmpty = sections.length === 0 && files.length === 0 && !canSearchMessages
  const [file] = files
  const [hit] = messages.state.hits
  const first = sections[0]?.entries[0]
  // What only fits by further words, such as a setting, gives way to a file that has the name.
  const isNamed = first !== undefined && (!text || scoreWords(first.title, text) !== null)
  const areFilesFirst = file !== undefined && !isNamed && (!first || scoreWords(file.name, wanted.path) !== null)
  const firstRow = (areFilesFirst ? fileValue(file) : first?.value) ?? (hit ? messageValue(hit) : moreMessagesValue)
  const isKnown = !isSearching || isNamed || areFilesFirst
  useEffect(() => onFirstRow(firstRow, isKnown), [onFirstRow, firstRow, isKnown, text])
  // In a search of messages alone Enter waits for no files.
  useEffect(() => () => onFirstRow('', true), [onFirstRow])
  const found = sections.map(({ id, entries }) => (
    <CommandGroup key={id} heading={t(headings[id])}>
      {entries.map((entry) => (
        <EntryRow key={entry.value} entry={entry} onChoose={onChoose} />
      ))}
    </CommandGroup>
  ))
  const foundFiles = files.length > 0 && (
    <CommandGroup key="files" heading={t('commandPalette.group.files')}>
      {files.map((file) => (
        <FileRow key={file.path} file={file} onSelect={() => onChoose(() => openFileToUse(directory, file.path, wanted))} />
      ))}
    </CommandGroup>
  )
  return (
    <>
      <CommandList label={t('commandPalette.title')}>
        {areFilesFirst ? [foundFiles, found] : [found, foundFiles]}
        {canSearchMessages && (
          <MessageList
            search={search}
            state={messages.state}
            more={{ label: t('commandPalette.messages.searchFor', { query: text }), onSelect: onSearchMessages }}
            onChoose={onChoose}
          />
        )}
      </CommandList>
      {isEmpty && !isSearching && (
        <p role="status" className="px-3 py-6 text-center text-muted-foreground">
          {t('commandPalette.nothingFound', { query: text })}
        </p>
      )}
    </>
  )
}

function EntryRow({ entry, onChoose }: { entry: PaletteEntry; onChoose: (run: () => unknown) => void }) {
  const { value, title, detail, icon, keys, run } = entry
  return (
    <CommandItem value={value} onSelect={() => onChoose(run)}>
      {icon}
      <span dir="auto" className="truncate">
        {title}
      </span>
      {detail && (
        // The place of the detail follows the direction of the page, its text its own: that of what is around names.
        <span className="ms-auto flex max-w-2/5 shrink-0 ps-3 text-meta text-muted-foreground">
          <span className="truncate [unicode-bidi:plaintext]">{detail}</span>
        </span>
      )}
      {keys && <CommandShortcut>{keys}</CommandShortcut>}
    </CommandItem>
  )
}
