/*
 * Lists the snippets that fit the query by name or alias, with a row for a new one on top where
 * settings have a page for it. Snippets are loaded into their store once per mount and filtered
 * here. Choosing one hands it to the caller with the name to write, while the row for a new one
 * leaves the text alone and opens the settings.
 */
import { useEffect, useMemo } from 'react'
import { type Snippet, useSnippetsStore } from '../../../config/catalogues/snippets-store'
import { useI18n } from '../../../i18n/i18n-provider'
import { useSettingsPages } from '../../../shell/settings-pages'
import { useUIStore } from '../../../shell/ui-store'
import { StatusBadge } from '../../../ui/badges'
import { fuzzyFilter } from '../../../ui/fuzzy'
import { Icon } from '../../../ui/icons/icon'
import { RowDescription } from './row-description'
import { type Suggestion, SuggestionList, type SuggestionListProps } from './suggestion-list'

type SnippetAutocompleteProps = SuggestionListProps & {
  /** `name` is the alias, when the user typed one in full. */
  onSnippetSelect(snippet: Snippet, name: string): void
}

export function SnippetAutocomplete({ searchQuery, onSnippetSelect, ...list }: SnippetAutocompleteProps) {
  const { t } = useI18n()
  const snippets = useSnippetsStore((state) => state.snippets)
  const canCreate = useSettingsPages(({ snippets }) => snippets !== undefined)
  useEffect(() => void useSnippetsStore.getState().loadSnippets(), [])
  const query = searchQuery.trim()
  const found = useMemo(() => {
    // Copied first, because sort works in place and would reorder the store's own array.
    const sorted = [...snippets].sort((one, other) => one.name.localeCompare(other.name))
    return fuzzyFilter(sorted, query, ({ name, aliases }) => [name, ...aliases])
  }, [snippets, query])

  const addNew: Suggestion = {
    key: 'new',
    group: 'new',
    render: () => (
      <>
        <Icon name="add" className="size-3.5" />
        {t('chat.snippetAutocomplete.action.addNew')}
      </>
    ),
    // Nothing is written here that would close the list on the way, so it has to be closed
    // explicitly.
    choose() {
      useUIStore.getState().requestSettingsJump('snippets', 'snippets.name')
      list.onClose()
    },
  }
  const rows = found.map((snippet): Suggestion => ({
    key: `${snippet.source} ${snippet.filePath}`,
    render: (isSelected) => (
      <>
        <bdi className="max-w-3/5 shrink-0 truncate font-medium">#{snippet.name}</bdi>
        <RowDescription description={snippet.description || snippet.content.slice(0, 300)} isSelected={isSelected} />
        <StatusBadge tone={snippet.source === 'project' ? 'info' : 'neutral'}>{t(`snippets.source.${snippet.source}`)}</StatusBadge>
      </>
    ),
    // Only an alias typed in full, in the same case, is kept. With the alias "hi" for "greeting",
    // "hi" stays "hi", but "h" becomes "greeting".
    choose: () => onSnippetSelect(snippet, snippet.aliases.includes(query) ? query : snippet.name),
  }))
  // The row for a new snippet takes index 0, so the first real match is at 1. With a query but no
  // match the choice is -1, which is no row, and the list leaves Enter to the editor.
  return (
    <SuggestionList
      {...list}
      searchQuery={searchQuery}
      label={t('chat.snippetAutocomplete.label')}
      wantedHeight={240}
      rows={canCreate ? [addNew, ...rows] : rows}
      // A colour or a channel names no snippet: with nothing selected, Enter sends it as it is.
      firstChoice={!canCreate ? 0 : rows.length > 0 ? 1 : query ? -1 : 0}
      note={rows.length === 0 && t('chat.snippetAutocomplete.empty')}
      footer={t('chat.snippetAutocomplete.footer')}
    />
  )
}
