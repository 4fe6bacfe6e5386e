import { useI18n } from '../../i18n/i18n-provider'
import { isVSCodeWebView } from '../../runtime/platform'
import { useGlobalSessions } from '../../sessions/lists/global-sessions'
import { reloadSessions } from '../../sessions/lists/load-sessions'
import { areProjectsOfEditor, useProjectsStore } from '../../sessions/projects/projects-store'
import { useLayoutViews } from '../../shell/layout-views'
import { syncSettings } from '../../shell/preferences/settings-sync'
import { useMessageSearch } from '../../shell/message-search'
import { useUIStore } from '../../shell/ui-store'
import { Button } from '../../ui/button'
import { LoadFailure } from '../../ui/load-failure'
import { Placeholder } from '../../ui/placeholder'
import type { EmptyRow } from '../model/sidebar-row'
import { resetSessionSearch, useSidebarViewStore } from '../../shell/sidebar-view-store'
import { textIndent } from './small-rows'

export function EmptyState({ row: { emptyKind, depth } }: { row: EmptyRow }) {
  const { t } = useI18n()
  if (emptyKind === 'sidebar') return <NoProjects />
  if (emptyKind === 'search') return <SessionSearchEmptyState />
  const text = t('sessions.sidebar.group.empty.noArchivedSessions')
  return (
    <p className="py-1.5 text-meta text-muted-foreground" style={textIndent(depth)}>
      {text}
    </p>
  )
}

function NoProjects() {
  const { t } = useI18n()
  const isKnown = useProjectsStore((state) => state.hasServerSnapshot) || areProjectsOfEditor
  const hasFailed = useProjectsStore((state) => state.serverSnapshotFailed)
  const hasSessions = useGlobalSessions((state) => state.hasLoaded)
  const status = useGlobalSessions((state) => state.status)
  if (!isKnown && hasFailed) {
    return <LoadFailure title={t('sessions.sidebar.empty.projectsFailed')} onTryAgain={syncSettings} />
  }
  if (!isKnown) return <Placeholder isBusy>{t('sessions.sidebar.empty.loadingProjects')}</Placeholder>
  // Sessions without a project may still come.
  if (!hasSessions && status === 'error')
    return <LoadFailure title={t('sessions.sidebar.group.empty.loadFailed')} onTryAgain={reloadSessions} />
  if (!hasSessions) return <Placeholder isBusy>{t('sessions.sidebar.group.empty.loadingSessions')}</Placeholder>
  return (
    <Placeholder icon="folder" title={t('sessions.sidebar.empty.noSessions.title')}>
      {t('sessions.sidebar.empty.noSessions.description')}
    </Placeholder>
  )
}

function SessionSearchEmptyState() {
  const { t } = useI18n()
  const hasArchive = useLayoutViews((state) => state.pages.isArchivePageOpen !== undefined) && !isVSCodeWebView()
  const isSearchOn = useUIStore((state) => state.messageSearchEnabled)
  const hasMessageSearch = useMessageSearch((state) => state.search !== null) && isSearchOn
  const searchBy = (open: 'setArchivePageOpen' | 'setCommandPaletteOpen') => () => {
    useUIStore.getState().setSessionSwitcherOpen(false)
    useUIStore.getState()[open](true, useSidebarViewStore.getState().searchQuery)
    resetSessionSearch()
  }
  return (
    <Placeholder
      icon="search"
      title={t('sessions.sidebar.empty.noMatches.title')}
      action={
        <>
          {hasMessageSearch && (
            <Button variant="outline" size="sm" onClick={searchBy('setCommandPaletteOpen')}>
              {t('commandPalette.messages.placeholder')}
            </Button>
          )}
          {hasArchive && (
            <Button variant="outline" size="sm" onClick={searchBy('setArchivePageOpen')}>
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
