import type { ReactNode } from 'react'
import { useI18n } from '../../i18n/i18n-provider'
import { isVSCodeWebView } from '../../runtime/platform'
import { areProjectsOfEditor, useProjectsStore } from '../../sessions/projects/projects-store'
import { useLayoutViews } from '../../shell/layout-views'
import { syncDesktopSettings } from '../../shell/settings-sync'
import { useUIStore } from '../../shell/ui-store'
import { Button } from '../../ui/button'
import { Icon } from '../../ui/icons/icon'
import { LinkButton } from '../../ui/link-button'
import { Spinner } from '../../ui/spinner'
import type { EmptyRow } from '../model/sidebar-row'
import { openAddProjectDialog } from '../projects/add-project-request'
import { useSidebarOptions } from '../sidebar-options'
import { resetSessionSearch, useSidebarViewStore } from '../sidebar-view-store'
import { textIndent } from './small-rows'

export function EmptyState({ row: { emptyKind, depth } }: { row: EmptyRow }) {
  const { t } = useI18n()
  if (emptyKind === 'sidebar') return <NoProjects />
  if (emptyKind === 'search') return <SessionSearchEmptyState />
  const text = t('sessions.sidebar.group.empty.noArchivedSessions')
  return <p className="py-1.5 text-meta text-muted-foreground" style={textIndent(depth)}>{text}</p>
}

function Notice({ title, description, children }: { title: ReactNode; description?: string; children?: ReactNode }) {
  return (
    <div className="flex flex-col items-center gap-1 px-4 py-8 text-center text-balance">
      <p className="flex items-center gap-2 font-medium">{title}</p>
      {description && <p className="text-meta text-muted-foreground">{description}</p>}
      {children && <div className="mt-2">{children}</div>}
    </div>
  )
}

function NoProjects() {
  const { t } = useI18n()
  const { hideDirectoryControls } = useSidebarOptions()
  const isKnown = useProjectsStore((state) => state.hasServerSnapshot) || areProjectsOfEditor
  const hasFailed = useProjectsStore((state) => state.serverSnapshotFailed)
  if (!isKnown && hasFailed) {
    return (
      <Notice title={t('sessions.sidebar.empty.projectsFailed')}>
        <LinkButton onClick={() => void syncDesktopSettings()}>{t('sessions.sidebar.group.empty.retry')}</LinkButton>
      </Notice>
    )
  }
  if (!isKnown) return <Notice title={<><Spinner />{t('sessions.sidebar.empty.loadingProjects')}</>} />
  return (
    <Notice title={t('sessions.sidebar.empty.noSessions.title')} description={t('sessions.sidebar.empty.noSessions.description')}>
      {!hideDirectoryControls && (
        <Button variant="outline" size="sm" onClick={() => openAddProjectDialog()}>
          <Icon name="folder-add" />
          {t('sessions.sidebar.empty.noSessions.addProject')}
        </Button>
      )}
    </Notice>
  )
}

function SessionSearchEmptyState() {
  const { t } = useI18n()
  const hasArchive = useLayoutViews((state) => state.pages.isArchivePageOpen !== undefined) && !isVSCodeWebView()
  const searchArchive = () => {
    useUIStore.getState().setSessionSwitcherOpen(false)
    useUIStore.getState().setArchivePageOpen(true, useSidebarViewStore.getState().searchQuery)
    resetSessionSearch()
  }
  return (
    <Notice title={t('sessions.sidebar.empty.noMatches.title')} description={t('sessions.sidebar.empty.noMatches.description')}>
      {hasArchive && <LinkButton onClick={searchArchive}>{t('sessions.sidebar.empty.noMatches.searchArchive')}</LinkButton>}
    </Notice>
  )
}
