/*
 * Holds the palette's input and switches between its two modes, one for everything and one for
 * messages. The typed text lives here, above both, so it survives the switch. Both modes report
 * their first row to the shared highlight and hand whatever is chosen to `choose`, which closes
 * the palette before running it.
 */
import { useRef, useState } from 'react'
import { useI18n } from '../../i18n/i18n-provider'
import { useMessageSearch } from '../../shell/message-search'
import { resetSessionSearch } from '../../shell/sidebar-view-store'
import { useUIStore } from '../../shell/ui-store'
import { Command, CommandInput } from '../../ui/popups/command'
import { useWindowViews } from '../keys/window-views'
import { EverythingMode } from './everything-mode'
import { MessageMode } from './messages/message-mode'
import { useHighlightedRow } from './use-highlighted-row'

export function PaletteBody() {
  const { t } = useI18n()
  const inputRef = useRef<HTMLInputElement>(null)
  // Read once, when the palette is mounted. Later changes in the store don't overwrite what is
  // typed.
  const [query, setQuery] = useState(() => useUIStore.getState().paletteMessageQuery)
  const highlighted = useHighlightedRow()
  // Words that were handed over lead straight to the messages; an empty query starts with
  // everything.
  const [isInMessages, setInMessages] = useState(query !== '')
  const isSearchOn = useUIStore((state) => state.messageSearchEnabled)
  const entered = useMessageSearch((state) => state.search)
  // Null when the setting is off or no search has been entered. Everything is shown then, even
  // while `isInMessages` is true.
  const search = isSearchOn ? entered : null
  const hasFiles = useWindowViews().hasSurface('file')

  // The store is asked at the moment of choosing, and before the palette closes.
  const choose = (run: () => unknown) => {
    // Whoever came from the search of sessions, and only looks, goes back to its words.
    if (useUIStore.getState().paletteMessageQuery) resetSessionSearch()
    useUIStore.getState().setCommandPaletteOpen(false)
    run()
  }
  /** The button that leads back goes, with the focus that it may have. */
  const searchIn = (isInMessages: boolean) => {
    setInMessages(isInMessages)
    inputRef.current?.focus()
  }
  const placeholder = hasFiles ? 'commandPalette.placeholderWithFiles' : 'commandPalette.placeholder'
  // `shouldFilter` is off because the modes choose and order their rows themselves; the command
  // menu's own filter would hide some of them again.
  return (
    <Command label={t('commandPalette.title')} shouldFilter={false} loop className="h-auto min-h-0" {...highlighted.props}>
      <CommandInput
        ref={inputRef}
        value={query}
        onValueChange={setQuery}
        placeholder={t(search && isInMessages ? 'commandPalette.messages.placeholder' : placeholder)}
      />
      {search && isInMessages ? (
        <MessageMode search={search} query={query} onBack={() => searchIn(false)} onFirstRow={highlighted.showFirst} onChoose={choose} />
      ) : (
        <EverythingMode
          query={query}
          hasFiles={hasFiles}
          search={search}
          onSearchMessages={() => searchIn(true)}
          onFirstRow={highlighted.showFirst}
          onChoose={choose}
        />
      )}
    </Command>
  )
}
