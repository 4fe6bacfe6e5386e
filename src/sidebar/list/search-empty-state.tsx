/*
 * Shows what the sidebar offers when a session search finds nothing: the same query tried in
 * messages or in the archive. Both buttons go through one helper, which takes the query from the
 * sidebar store at the moment of the press. Each button shows only where its kind of search is
 * available.
 */
import { useI18n } from '../../i18n/i18n-provider'
import { isVSCodeWebView } from '../../runtime/platform'
import { useLayoutViews } from '../../shell/layout-views'
import { useMessageSearch } from '../../shell/message-search'
import { resetSessionSearch, useSidebarViewStore } from '../../shell/sidebar-view-store'
import { useUIStore } from '../../shell/ui-store'
import { Button, type ButtonVariant } from '../../ui/button'
import { Placeholder } from '../../ui/placeholder'

function searchBy(open: 'setArchivePageOpen' | 'setCommandPaletteOpen'): void {
  // Closes the session switcher first, then opens the chosen surface with the query.
  useUIStore.getState().setSessionSwitcherOpen(false)
  useUIStore.getState()[open](true, useSidebarViewStore.getState().searchQuery)
}

/** The list is searched by titles alone. */
export function SearchMessagesButton({ variant, className }: { variant: ButtonVariant; className?: string }) {
  const { t } = useI18n()
  const isSearchOn = useUIStore((state) => state.messageSearchEnabled)
  // The hook stands left of the && so that it is called in every render, whatever the setting
  // says.
  const hasMessageSearch = useMessageSearch((state) => state.search !== null) && isSearchOn
  if (!hasMessageSearch) return null
  return (
    <Button variant={variant} size="sm" className={className} onClick={() => searchBy('setCommandPaletteOpen')}>
      {t('commandPalette.messages.placeholder')}
    </Button>
  )
}

export function SessionSearchEmptyState() {
  const { t } = useI18n()
  // A page that is merely closed still counts: only undefined means that the layout has no archive
  // page.
  const hasArchive = useLayoutViews((state) => state.pages.isArchivePageOpen !== undefined) && !isVSCodeWebView()
  const searchArchive = () => {
    // searchBy reads the query out of the store, so it has to run before the search is reset.
    searchBy('setArchivePageOpen')
    resetSessionSearch()
  }
  return (
    <Placeholder
      icon="search"
      title={t('sessions.sidebar.empty.noMatches.title')}
      action={
        <>
          <SearchMessagesButton variant="outline" />
          {hasArchive && (
            <Button variant="outline" size="sm" onClick={searchArchive}>
              {t('sessions.sidebar.empty.noMatches.searchArchive')}
            </Button>
          )}
        </>
      }
    >
      {t('sessions.sidebar.empty.noMatches.description')}
    </Placeholder>
  )
}
