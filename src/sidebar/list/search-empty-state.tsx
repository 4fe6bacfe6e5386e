import { useI18n } from '../../i18n/i18n-provider'
import { isVSCodeWebView } from '../../runtime/platform'
import { useLayoutViews } from '../../shell/layout-views'
import { useMessageSearch } from '../../shell/message-search'
import { resetSessionSearch, useSidebarViewStore } from '../../shell/sidebar-view-store'
import { useUIStore } from '../../shell/ui-store'
import { Button } from '../../ui/button'
import { Placeholder } from '../../ui/placeholder'

export function SessionSearchEmptyState() {
  const { t } = useI18n()
  const hasArchive = useLayoutViews((state) => state.pages.isArchivePageOpen !== undefined) && !isVSCodeWebView()
  const isSearchOn = useUIStore((state) => state.messageSearchEnabled)
  const hasMessageSearch = useMessageSearch((state) => state.search !== null) && isSearchOn
  const searchBy = (open: 'setArchivePageOpen' | 'setCommandPaletteOpen') => {
    useUIStore.getState().setSessionSwitcherOpen(false)
    useUIStore.getState()[open](true, useSidebarViewStore.getState().searchQuery)
  }
  const searchArchive = () => {
    searchBy('setArchivePageOpen')
    resetSessionSearch()
  }
  return (
    <Placeholder
      icon="search"
      title={t('sessions.sidebar.empty.noMatches.title')}
      action={
        <>
          {hasMessageSearch && (
            <Button variant="outline" size="sm" onClick={() => searchBy('setCommandPaletteOpen')}>
              {t('commandPalette.messages.placeholder')}
            </Button>
          )}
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
