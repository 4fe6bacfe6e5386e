import { useEffect, useMemo, useState } from 'react'
import { useI18n } from '../../i18n/i18n-provider'
import type { TranslationKey } from '../../i18n/translate'
import { openFileToUse } from '../../kit/files/open-file-to-use'
import { foldText } from '../../lib/fold-text'
import type { FileSearchHit } from '../../runtime/opencode/file-system'
import { useGlobalSessions } from '../../sessions/lists/global-sessions'
import { useSessionUiStore } from '../../sessions/session-ui-store'
import type { MessageSearch } from '../../shell/message-search'
import { useUIStore } from '../../shell/ui-store'
import { holdsWords } from '../../ui/fuzzy'
import { CommandGroup, CommandItem, CommandList, CommandShortcut } from '../../ui/popups/command'
import { useDebouncedValue } from '../../ui/use-debounced-value'
import { isChatFolderAwaited } from '../panels/await-chat-folder'
import { usePanelDirectory } from '../panels/panel-directory'
import { FileRow, fileValue } from './file-row'
import { scoreWords } from './match-words'
import { MessageList, MoreMessagesRow, moreMessagesValue } from './messages/message-list'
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
  /** Told of the best row, and whether it stays the best. */
  onFirstRow: (value: string, isKnown: boolean) => void
  onChoose: (run: () => unknown) => void
}

/** The palette as it opens: whatever has a name. */
export function EverythingMode(props: EverythingModeProps) {
  const { query, hasFiles, search, onSearchMessages, onFirstRow, onChoose } = props
  const { t } = useI18n()
  const directory = usePanelDirectory()
  // Until it is known where the session works, these would be the files of the last one.
  const isSessionUnplaced = useSessionUiStore(isChatFolderAwaited)
  const isFolderAwaited = useGlobalSessions(isChatFolderAwaited) && isSessionUnplaced
  const fileSearch = useFoundFiles(hasFiles && !isFolderAwaited ? directory : null, query)
  const { files, lateFiles, wanted, isLate } = fileSearch
  const isSearching = fileSearch.isSearching || (hasFiles && isFolderAwaited && query.trim() !== '')
  const includeReasoning = useUIStore((state) => state.messageSearchReasoning)
  // The messages come after the files, which stand above them.
  const [foundQuery, setFoundQuery] = useState(query)
  if (!isSearching && foundQuery !== query) setFoundQuery(query)
  const messageQuery = useDebouncedValue(foundQuery, 150)
  const { state: messages } = useMessageHits(search, {
    query: messageQuery,
    limit: previewedMessages,
    order: 'desc',
    includeReasoning,
  })
  const { offered, searched } = usePaletteSections()
  const text = query.trim()
  const sections = useMemo(() => (text ? searchSections(searched, text) : offered), [text, offered, searched])

  // Those of the letters before are no answer any more when the files take long, which would push them down.
  const areMessagesShown = !isLate || (messageQuery === query && messages.status !== 'loading')
  const canSearchMessages = search !== null && text !== ''
  const isEmpty = sections.length === 0 && files.length === 0 && lateFiles.length === 0 && !canSearchMessages
  const file = files[0] ?? lateFiles[0]
  const first = sections[0]?.entries[0]
  // What only fits by further words, such as a setting, gives way to a file that has the name. So does a title that merely mentions it.
  const score = first && text ? scoreWords(first.title, text) : null
  const isContested = score !== null && score >= leastContested(wanted.path, sections[0]?.id === 'settings')
  const isFileNamed = file !== undefined && isNameOf(file, wanted.path)
  const isNamed = first !== undefined && (!text || score !== null) && !(isContested && isFileNamed)
  // A session found by a part of a word gives way to a file found so.
  const isPart = first !== undefined && sections[0]?.id === 'sessions' && scoreWords(first.title, text, first.detail) === null
  const isFileFound =
    file !== undefined &&
    (isFileNamed || scoreWords(file.name, wanted.path) !== null || (isPart && holdsWords(file.relativePath || file.name, wanted.path)))
  const isFileBest = file !== undefined && !isNamed && (!first || isFileFound)
  const isKnown = !isSearching || (isNamed && !isContested) || isFileBest
  // Enter runs nothing that only stood there in the meantime.
  const bestRow = !isKnown && isLate ? 'awaited' : ((isFileBest ? fileValue(file) : first?.value) ?? moreMessagesValue)
  useEffect(() => onFirstRow(bestRow, isKnown))
  const found = sections.map(({ id, entries }) => (
    <CommandGroup key={id} heading={t(headings[id])}>
      {entries.map((entry) => (
        <EntryRow key={entry.value} entry={entry} onChoose={onChoose} />
      ))}
    </CommandGroup>
  ))
  const drawFiles = (files: readonly FileSearchHit[], key: string) =>
    files.length > 0 && (
      <CommandGroup key={key} heading={t('commandPalette.group.files')}>
        {files.map((file) => (
          <FileRow key={file.path} file={file} onSelect={() => onChoose(() => openFileToUse(directory, file.path, wanted))} />
        ))}
      </CommandGroup>
    )
  const foundFiles = drawFiles(files, 'files')
  return (
    <>
      <CommandList label={t('commandPalette.title')}>
        {isFileBest ? [foundFiles, found] : [found, foundFiles]}
        {canSearchMessages && (
          <CommandGroup>
            <MoreMessagesRow label={t('commandPalette.messages.searchFor', { query: text })} onSelect={onSearchMessages} />
          </CommandGroup>
        )}
        {drawFiles(lateFiles, 'late')}
        {canSearchMessages && areMessagesShown && <MessageList search={search} state={messages} onChoose={onChoose} />}
      </CommandList>
      {isEmpty && !isSearching && (
        <p role="status" className="px-3 py-6 text-center text-muted-foreground">
          {t('commandPalette.nothingFound', { query: text })}
        </p>
      )}
    </>
  )
}

/**
 * From which score on a title gives way to a file of this name. Who types the ending, too, means the file, whatever begins like it.
 * A setting always does: "index" and "style" are words of the settings, and files of many projects.
 */
function leastContested(query: string, isSetting: boolean): number {
  if (/\.[^\s./]+$/.test(query)) return 1
  if (/\s/.test(query)) return Infinity
  return isSetting ? 0 : 2
}

/** Whether a query is the name of a file, with or without its ending, maybe with folders before it. */
function isNameOf({ relativePath, name }: FileSearchHit, query: string): boolean {
  const path = foldText(`/${relativePath || name}`)
  const wanted = `/${foldText(query)}`
  return path.endsWith(wanted) || path.replace(/\.[^./]+$/, '').endsWith(wanted)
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
