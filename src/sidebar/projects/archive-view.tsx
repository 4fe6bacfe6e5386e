import { useEffect, useMemo, useRef, useState, type KeyboardEvent } from 'react'
import { useI18n } from '../../i18n/i18n-provider'
import type { TranslationKey } from '../../i18n/translate'
import { useDeviceInfo } from '../../runtime/platform'
import { useGlobalSessions, type GlobalSessionsStatus } from '../../sessions/lists/global-sessions'
import { useUIStore } from '../../shell/ui-store'
import { Button } from '../../ui/button'
import { IconButton } from '../../ui/icon-button'
import { isImeComposing } from '../../ui/ime-composing'
import { SearchField } from '../search-field'
import { buildArchive, filterArchive } from './archive-list'
import { ArchivedRow, ArchiveFolders, findFirstArchived } from './archive-rows'

const pageSize = 100

const leave = () => useUIStore.getState().setArchivePageOpen(false)

/** The archived sessions of all projects, in the place of the chat. A phone has no room for the folders. */
export function ArchiveView() {
  const { t } = useI18n()
  const archived = useGlobalSessions((state) => state.archivedSessions)
  const status = useGlobalSessions((state) => state.status)
  const isMobile = useUIStore((state) => state.isMobile)
  const [view, setView] = useState(() => {
    return { search: useUIStore.getState().archivePageSearch, directory: null as string | null, shown: pageSize }
  })
  const archive = useMemo(() => buildArchive(archived), [archived])
  // A search looks in all folders, and a folder goes with its last session.
  const directory = !view.search && archive.groups.some((group) => group.directory === view.directory) ? view.directory : null
  const found = useMemo(() => filterArchive(archive, view.search, directory), [archive, view.search, directory])

  const searchRef = useRef<HTMLInputElement>(null)
  const { hasTouchOnlyPointer } = useDeviceInfo()
  useEffect(() => {
    // The on-screen keyboard would cover the list.
    if (!hasTouchOnlyPointer) searchRef.current?.focus()
  }, [hasTouchOnlyPointer])
  const findFocus = () => findFirstArchived() ?? searchRef.current

  const handleKey = (event: KeyboardEvent<HTMLElement>) => {
    if (event.defaultPrevented || isImeComposing(event)) return
    if (event.key === 'Escape') leave()
    else if (event.key === 'ArrowDown' && event.target === searchRef.current) findFirstArchived()?.focus()
    else return
    event.preventDefault()
  }

  return (
    <section aria-label={t('sessions.archivePage.title')} className="@container flex min-h-0 grow flex-col" onKeyDown={handleKey}>
      <div className="mx-auto flex min-h-0 w-full max-w-5xl grow flex-col px-2">
        <div className="flex h-11 shrink-0 items-center gap-2 px-2">
          {/* At the other end notices would lie over it, such as the one about what was just archived. */}
          <IconButton
            icon="arrow-left"
            iconClassName="rtl:-scale-x-100"
            label={t('sessions.archivePage.close')}
            className="pointer-coarse:size-10"
            onClick={leave}
          />
          <h1 className="text-ui-header font-semibold">{t('sessions.archivePage.title')}</h1>
        </div>
        <div className="flex min-h-0 grow gap-2">
          {archive.groups.length > 0 && (
            <ArchiveFolders
              archive={archive}
              selected={directory}
              onSelect={(chosen) => setView({ search: '', directory: chosen, shown: pageSize })}
              findFocus={findFocus}
            />
          )}
          <div className="flex min-w-0 flex-1 flex-col gap-1">
            <div className="px-2">
              <SearchField
                inputRef={searchRef}
                value={view.search}
                onSearch={(search) => setView({ ...view, search, shown: pageSize })}
                placeholder={t('sessions.archivePage.searchPlaceholder')}
                clearLabel={t('sessions.sidebar.header.search.clear')}
                mobile={isMobile}
                trailingHint={t(`sessions.archivePage.${found.length === 1 ? 'countSingle' : 'countPlural'}`, { count: found.length })}
                onClose={leave}
              />
            </div>
            <div className="min-h-0 grow overflow-y-auto px-2 pb-[calc(1rem+var(--mv-safe-area-bottom,0px))]">
              {found.length === 0 && (
                <p className="py-12 text-center text-muted-foreground">{t(emptyTextOf(archive.sessions.length, status, view.search))}</p>
              )}
              <ul aria-label={t('sessions.archivePage.sessions')}>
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
        </div>
      </div>
    </section>
  )
}

function emptyTextOf(archivedCount: number, status: GlobalSessionsStatus, search: string): TranslationKey {
  if (archivedCount === 0 && status === 'error') return 'sessions.sidebar.group.empty.loadFailed'
  if (archivedCount === 0 && status !== 'ready') return 'sessions.sidebar.group.empty.loadingSessions'
  return search ? 'sessions.archivePage.empty.noMatches' : 'sessions.archivePage.empty.noArchived'
}
