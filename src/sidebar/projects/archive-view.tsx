/*
 * Shows the archive as a page with a search field, the folders and the sessions found. The global
 * session store delivers the archived sessions, `buildArchive` sorts and groups them, and
 * `filterArchive` narrows them by the search or the chosen folder. Search, folder and number of
 * visible rows live in one state object, because a change of the first two has to reset the third.
 * The page also hands its lists a fallback for the focus and lets the arrow key lead from the
 * search field into the rows.
 */
import { useEffect, useMemo, useRef, useState, type KeyboardEvent } from 'react'
import { useI18n } from '../../i18n/i18n-provider'
import { byCount } from '../../i18n/plural-forms'
import { useDeviceInfo } from '../../runtime/platform'
import { useGlobalSessions, type GlobalSessionsStatus } from '../../sessions/lists/global-sessions'
import { refreshDeletedSpaces } from '../../sessions/spaces/deleted-spaces'
import { useUIStore } from '../../shell/ui-store'
import { Button } from '../../ui/button'
import { FullPage } from '../../ui/full-page'
import { isImeComposing } from '../../ui/ime-composing'
import { Placeholder } from '../../ui/placeholder'
import { moveThroughRows } from '../../ui/row-keys'
import { SearchInput } from '../../ui/search-input'
import { buildArchive, filterArchive } from './archive-list'
import { ArchivedRow, ArchiveFolders, findFirstArchived } from './archive-rows'

/**
 * Rows are added in steps of this size. Of 250 sessions found, 100 are shown and the button offers
 * 100 more, then the last 50.
 */
const pageSize = 100

const leave = () => useUIStore.getState().setArchivePageOpen(false)

/** The archived sessions of all projects, in the place of the chat. A phone has no room for the folders. */
export function ArchiveView() {
  const { t } = useI18n()
  const archived = useGlobalSessions((state) => state.archivedSessions)
  const status = useGlobalSessions((state) => state.status)
  const hasLoaded = useGlobalSessions((state) => state.hasLoaded)
  // The search is read from the UI store once, when the page mounts. Later typing stays in this
  // component and is not written back.
  const [view, setView] = useState(() => {
    return { search: useUIStore.getState().archivePageSearch, directory: null as string | null, shown: pageSize }
  })
  const archive = useMemo(() => buildArchive(archived), [archived])
  // A search looks in all folders, and a folder goes with its last session.
  const directory = !view.search && archive.groups.some((group) => group.directory === view.directory) ? view.directory : null
  // Works with the derived `directory`, not with `view.directory`. If the chosen folder has
  // vanished, that is null and the list falls back to all sessions instead of showing nothing.
  const found = useMemo(() => filterArchive(archive, view.search, directory), [archive, view.search, directory])

  useEffect(() => void refreshDeletedSpaces(), [])

  const searchRef = useRef<HTMLInputElement>(null)
  const { hasTouchOnlyPointer } = useDeviceInfo()
  useEffect(() => {
    // The on-screen keyboard would cover the list.
    if (!hasTouchOnlyPointer) searchRef.current?.focus()
  }, [hasTouchOnlyPointer])
  // With no row left, the focus goes to the search field rather than being lost.
  const findFocus = () => findFirstArchived() ?? searchRef.current

  // Listens on the whole page, so it has to make sure that the key came from the search field.
  // While an input method is composing, the arrow belongs to its list of candidates.
  const enterList = (event: KeyboardEvent) => {
    if (event.defaultPrevented || isImeComposing(event) || event.key !== 'ArrowDown' || event.target !== searchRef.current) return
    findFirstArchived()?.focus()
    event.preventDefault()
  }

  // Their place is kept for them from the beginning.
  const hasFolders = archive.groups.length > 0 || !hasLoaded
  // Both the search and the list take this padding, which leaves the column free that the folders
  // are laid over.
  const columnStart = hasFolders ? 'ps-[calc(var(--mv-page-edge)+var(--folders)+0.5rem)] @max-md:ps-page' : 'ps-page'
  return (
    <FullPage title={t('sessions.archivePage.title')} backLabel={t('sessions.archivePage.close')} onLeave={leave} onKeyDown={enterList}>
      <div className="relative flex min-h-0 grow flex-col gap-1 [--folders:clamp(11rem,100cqi/3,16rem)]">
        {archive.groups.length > 0 && (
          <ArchiveFolders
            archive={archive}
            selected={directory}
            onSelect={(chosen) => setView({ search: '', directory: chosen, shown: pageSize })}
            findFocus={findFocus}
          />
        )}
        <div className={`${columnStart} pe-page`}>
          <SearchInput
            ref={searchRef}
            value={view.search}
            label={t('sessions.archivePage.searchPlaceholder')}
            onValueChange={(search) => setView({ ...view, search, shown: pageSize })}
          />
          <p role="status" className="min-h-5 px-2 pt-1 text-micro text-muted-foreground">
            {found.length > 0 && t(`sessions.archivePage.${byCount(found.length, 'countSingle', 'countPlural')}`, { count: found.length })}
          </p>
        </div>
        <div className={`${columnStart} min-h-0 grow overflow-y-auto pe-page pb-[calc(1rem+var(--mv-safe-area-bottom,0px))]`}>
          {found.length === 0 && (
            <Nothing isSearch={view.search !== '' && archive.sessions.length > 0} status={archive.sessions.length > 0 ? 'ready' : status} />
          )}
          <ul aria-label={t('sessions.archivePage.sessions')} onKeyDown={moveThroughRows}>
            {found.slice(0, view.shown).map((session) => (
              <ArchivedRow key={session.id} session={session} findFocus={findFocus} />
            ))}
          </ul>
          {found.length > view.shown && (
            <Button variant="ghost" className="mt-1" onClick={() => setView({ ...view, shown: view.shown + pageSize })}>
              {t('sessions.sidebar.group.showMore', { count: Math.min(pageSize, found.length - view.shown) })}
            </Button>
          )}
        </div>
      </div>
    </FullPage>
  )
}

/**
 * A failure and loading come before the search, since "no matches" would be wrong while the
 * sessions are not there. The page passes 'ready' as soon as it has one archived session, so a
 * failed or running refresh does not hide that a search found nothing. In an empty archive
 * `isSearch` is false, and the text says that nothing is archived.
 */
function Nothing({ isSearch, status }: { isSearch: boolean; status: GlobalSessionsStatus }) {
  const { t } = useI18n()
  if (status === 'error') return <Placeholder isFailure>{t('sessions.sidebar.group.empty.loadFailed')}</Placeholder>
  if (status !== 'ready') return <Placeholder isBusy>{t('sessions.sidebar.group.empty.loadingSessions')}</Placeholder>
  if (isSearch) return <Placeholder icon="search" title={t('sessions.archivePage.empty.noMatches')} />
  return (
    <Placeholder icon="archive" title={t('sessions.archivePage.empty.title')}>
      {t('sessions.archivePage.empty.noArchived')}
    </Placeholder>
  )
}
