import { useCallback, useEffect, useRef, useState, useSyncExternalStore } from 'react'
import { useI18n } from '../../i18n/i18n-provider'
import { getRuntimeKey, onRuntimeEndpointChanged } from '../../runtime/endpoint'
import { useDeviceInfo } from '../../runtime/platform'
import { type SettingsPageSlug, useSettingsPages } from '../../shell/settings-pages'
import { getShortcutBinding } from '../../shell/shortcuts/actions'
import { formatShortcutBinding } from '../../shell/shortcuts/labels'
import { useUIStore } from '../../shell/ui-store'
import { ErrorBoundary } from '../../ui/error-boundary'
import { IconButton } from '../../ui/icon-button'
import { LateView } from '../../ui/late-view'
import { ScrollableOverlay } from '../../ui/scrolling/scroll-area'
import { PageScrollTrackStart } from '../kit/page-frame'
import { findSettingsPage, normalizeSettingsPageSlug } from '../page-registry'
import type { FoundItem } from '../search-items'
import { type OfferedPage, useOfferedPages } from '../use-offered-pages'
import { SettingsNavigation } from './settings-navigation'
import { SettingsSearch } from './settings-search'
import { useJumpTarget } from './use-jump-target'
import { usePageDetail } from './use-page-detail'

export type SettingsViewProps = {
  onClose?: () => void
  /** By default the interface store decides. */
  forceMobile?: boolean
  visiblePageSlugs?: readonly SettingsPageSlug[]
}

/** Whether there is room for only one of navigation and page: on a phone, and in a window as narrow as one. */
export function useHasOneColumn(): boolean {
  const { breakpoint } = useDeviceInfo()
  return useUIStore((state) => state.isMobile) || breakpoint === 'xs'
}

/** The settings: a navigation that can be searched, and the chosen page. Where there is little room, one after the other. */
export function SettingsView({ onClose, forceMobile, visiblePageSlugs }: SettingsViewProps) {
  const { t } = useI18n()
  const root = useRef<HTMLDivElement>(null)
  const isMobile = useUIStore((state) => forceMobile ?? state.isMobile)
  const hasOneColumn = useHasOneColumn() || isMobile
  const pages = useOfferedPages(isMobile, visiblePageSlugs)
  const stored = useUIStore((state) => normalizeSettingsPageSlug(state.settingsPage))
  const chosen = pages.find(({ slug }) => slug === stored) ?? null
  // Beside the navigation there is always a page.
  const page = chosen ?? (hasOneColumn ? null : (pages[0] ?? null))
  const detail = usePageDetail(page?.slug ?? null)
  const { open: openDetail } = detail
  const [target, setTarget] = useState(() => useUIStore.getState().settingsJumpRequest?.itemId ?? null)

  const select = useCallback((slug: string) => useUIStore.getState().setSettingsPage(slug), [])
  /** Its rows are never in the list. */
  const selectForRow = useCallback((slug: string) => {
    select(slug)
    if (isMobile && findSettingsPage(slug)?.kind === 'split') openDetail(slug)
  }, [select, isMobile, openDetail])
  // Other rooms lead to one of the rows.
  const request = useUIStore((state) => state.settingsJumpRequest)
  const [taken, setTaken] = useState(request)
  if (request !== taken) {
    setTaken(request)
    if (request) setTarget(request.itemId)
  }
  useEffect(() => {
    if (!request) return
    const slug = normalizeSettingsPageSlug(request.page)
    if (request.itemId) selectForRow(slug)
    else select(slug)
    useUIStore.getState().clearSettingsJumpRequest()
  }, [request, select, selectForRow])
  useJumpTarget(root, target, useCallback(() => setTarget(null), []))

  const open = ({ page: slug, id, prepare }: FoundItem) => {
    prepare?.()
    selectForRow(slug)
    setTarget(id)
  }
  const navigation = (
    <SettingsSearch pages={pages} onOpen={open}>
      <SettingsNavigation pages={pages} current={page?.slug ?? null} onSelect={select} />
    </SettingsSearch>
  )

  if (hasOneColumn) {
    const Title = page ? 'span' : 'h1'
    const isList = page?.kind === 'split' && !detail.isOpen
    const isDetail = page?.kind === 'split' && detail.isOpen
    return (
      <div ref={root} data-settings-view="true" className="flex h-full flex-col bg-background">
        <div className="flex h-(--mv-header-height,56px) shrink-0 items-center gap-1 border-b border-border px-2">
          {page && (
            <IconButton
              icon="arrow-left-s"
              label={t(isDetail ? 'settings.view.actions.back' : 'settings.view.actions.backToSettings')}
              className="size-touch"
              onClick={() => (isDetail ? detail.close() : select('home'))}
            />
          )}
          {/* A page has a heading of its own. */}
          <Title className="min-w-0 grow truncate px-2 text-ui-header font-semibold">{t('settings.view.home.title')}</Title>
          {onClose && <CloseButton className="size-touch" onClose={onClose} />}
        </div>
        <div className="min-h-0 grow">
          {isList && <PageList page={page} onItemSelect={() => openDetail(page.slug)} />}
          {page && !isList && <PageContent page={page} />}
          {!page && <ScrollableOverlay className="pt-2">{navigation}</ScrollableOverlay>}
        </div>
      </div>
    )
  }
  return (
    <div ref={root} data-settings-view="true" className="relative flex h-full min-h-0 bg-background">
      <div className="flex w-36 shrink-0 flex-col border-e border-border bg-sidebar pt-3 sm:w-60">
        <ErrorBoundary><ScrollableOverlay>{navigation}</ScrollableOverlay></ErrorBoundary>
      </div>
      {page?.kind === 'split' && (
        <div className="w-[min(280px,35%)] shrink-0 border-e border-border">
          <PageList page={page} />
        </div>
      )}
      <div className="min-w-0 grow">
        <PageScrollTrackStart value={onClose ? 32 : 0}>{page && <PageContent page={page} />}</PageScrollTrackStart>
      </div>
      {onClose && <CloseButton className="absolute end-2.5 top-2.5" onClose={onClose} />}
    </div>
  )
}

function PageList({ page: { slug }, onItemSelect }: { page: OfferedPage; onItemSelect?: () => void }) {
  const load = useSettingsPages((pages) => pages[slug]?.loadList)
  return <ErrorBoundary key={slug}>{load && <LateView load={load} props={{ onItemSelect }} />}</ErrorBoundary>
}

/** Made anew after a change of server: what was loaded or half typed belongs to the one the window has left. */
function PageContent({ page: { slug } }: { page: OfferedPage }) {
  const load = useSettingsPages((pages) => pages[slug]?.load)
  const runtimeKey = useSyncExternalStore(onRuntimeEndpointChanged, getRuntimeKey)
  return <ErrorBoundary key={`${slug} ${runtimeKey}`}>{load && <LateView load={load} props={{}} />}</ErrorBoundary>
}

function CloseButton({ className, onClose }: { className: string; onClose: () => void }) {
  const { t } = useI18n()
  const shortcut = useUIStore((state) => formatShortcutBinding(getShortcutBinding('open_settings', state.shortcutOverrides)))
  return (
    <IconButton
      icon="close"
      label={t('settings.view.actions.closeSettings')}
      tooltip={shortcut ? t('settings.view.actions.closeSettingsWithShortcut', { shortcut }) : undefined}
      className={className}
      onClick={onClose}
    />
  )
}
