/*
 * Draws what stands in the list where there are no session rows. `EmptyState` picks by the row's
 * kind, and for an empty sidebar `NoProjects` reads the project and session stores to tell apart
 * loading, failure and real emptiness.
 */
import { useI18n } from '../../i18n/i18n-provider'
import { useGlobalSessions } from '../../sessions/lists/global-sessions'
import { reloadSessions } from '../../sessions/lists/load-sessions'
import { areProjectsOfEditor, useProjectsStore } from '../../sessions/projects/projects-store'
import { syncSettings } from '../../shell/preferences/settings-sync'
import { lateView } from '../../ui/late-view'
import { LoadFailure } from '../../ui/load-failure'
import { Placeholder } from '../../ui/placeholder'
import type { EmptyRow } from '../model/sidebar-row'
import { textIndent } from './small-rows'

/**
 * Loaded apart from the list, since it is needed only for a search without matches.
 */
const SessionSearchEmptyState = lateView(() => import('./search-empty-state').then((module) => module.SessionSearchEmptyState))

export function EmptyState({ row: { emptyKind, depth } }: { row: EmptyRow }) {
  const { t } = useI18n()
  if (emptyKind === 'sidebar') return <NoProjects />
  if (emptyKind === 'search') return <SessionSearchEmptyState />
  // Any kind besides the two above gets the text about archived sessions.
  const text = t('sessions.sidebar.group.empty.noArchivedSessions')
  return (
    <p className="py-1.5 text-meta text-muted-foreground" style={textIndent(depth)}>
      {text}
    </p>
  )
}

function NoProjects() {
  const { t } = useI18n()
  // Projects that come from the editor don't wait for a server snapshot.
  const isKnown = useProjectsStore((state) => state.hasServerSnapshot) || areProjectsOfEditor
  const hasFailed = useProjectsStore((state) => state.serverSnapshotFailed)
  const hasSessions = useGlobalSessions((state) => state.hasLoaded)
  const status = useGlobalSessions((state) => state.status)
  // A failure counts only while no projects are known; a later one doesn't replace the list's own
  // state.
  if (!isKnown && hasFailed) {
    return <LoadFailure title={t('sessions.sidebar.empty.projectsFailed')} onTryAgain={syncSettings} />
  }
  if (!isKnown) return <Placeholder isBusy>{t('sessions.sidebar.empty.loadingProjects')}</Placeholder>
  // Sessions without a project may still come.
  if (!hasSessions && status === 'error')
    return <LoadFailure title={t('sessions.sidebar.group.empty.loadFailed')} onTryAgain={reloadSessions} />
  // Once sessions have loaded, a status of 'error' no longer matters here and the placeholder
  // below shows.
  if (!hasSessions) return <Placeholder isBusy>{t('sessions.sidebar.group.empty.loadingSessions')}</Placeholder>
  return (
    <Placeholder icon="folder" title={t('sessions.sidebar.empty.noSessions.title')}>
      {t('sessions.sidebar.empty.noSessions.description')}
    </Placeholder>
  )
}
