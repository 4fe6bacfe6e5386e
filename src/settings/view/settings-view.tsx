import { useCallback, useEffect, useRef, useState } from 'react'
import { flushSync } from 'react-dom'
import { useI18n } from '../../i18n/i18n-provider'
import { useDeviceInfo } from '../../runtime/platform'
import { type SettingsPageSlug, useSettingsPages } from '../../shell/settings-pages'
import { cameFromSettingsPage } from '../../shell/settings-steps'
import { getShortcutBinding } from '../../shell/shortcuts/actions'
import { formatShortcutBinding } from '../../shell/shortcuts/labels'
import { useUIStore } from '../../shell/ui-store'
import { leaveForms } from '../../shell/unsaved-forms'
import { mergeClassNames } from '../../ui/class-names'
import { dropLostHalf } from '../../ui/double-click'
import { ErrorBoundary } from '../../ui/error-boundary'
import { IconButton } from '../../ui/icon-button'
import { ScrollableOverlay } from '../../ui/scrolling/scroll-area'
import { type PageBack, PageBackContext } from '../../kit/settings/page-back'
import { PageScrollTrackStart } from '../../kit/settings/page-frame'
import { useOfferedPages } from '../offered-pages'
import { findSettingsPage, normalizeSettingsPageSlug } from '../page-registry'
import { SettingsNavigation } from './settings-navigation'
import { MissingPage, PageContent, PageList } from './settings-page'
import { SettingsSearch } from './settings-search'
import { useFocusOnArrival } from './use-focus-on-arrival'
import { useJumpTarget } from './use-jump-target'
import { usePageDetail } from './use-page-detail'

/** Whether there is room for only one of navigation and page: on a phone, and in a window as narrow as one. */
export function useHasOneColumn(): boolean {
  const { breakpoint } = useDeviceInfo()
  return useUIStore((state) => state.isMobile) || breakpoint === 'xs'
}

/** The settings: a navigation that can be searched, and the chosen page. Where there is little room, one after the other. */
export function SettingsView({ onClose }: { onClose: () => void }) {
  const { t } = useI18n()
  const root = useRef<HTMLDivElement>(null)
  const hasOneColumn = useHasOneColumn()
  const pages = useOfferedPages()
  const stored = useUIStore((state) => normalizeSettingsPageSlug(state.settingsPage))
  const chosen = pages.find(({ slug }) => slug === stored) ?? null
  // A link may lead to a page that only other devices have.
  const isMissing = !chosen && stored !== 'home'
  // Beside the navigation there is always a page.
  const page = chosen ?? (hasOneColumn || isMissing ? null : (pages[0] ?? null))
  const detail = usePageDetail(page?.slug ?? null, hasOneColumn)
  const { open: openDetail } = detail
  const [target, setTarget] = useState<string | null>(null)
  const [pageBack, setPageBack] = useState<PageBack | null>(null)
  const [visit, setVisit] = useState(0)

  /** `itemId`: the row to go to. Rows are never in the list beside a page. */
  const select = useCallback(
    (slug: SettingsPageSlug | 'home', itemId: string | null = null) =>
      leaveForms(() => {
        useUIStore.getState().setSettingsPage(slug)
        // The next key may be for the row already.
        flushSync(() => setTarget(itemId))
        if (slug === 'home' || !itemId) return
        void bringOntoPage(slug, itemId)
        if (hasOneColumn && findSettingsPage(slug)?.kind === 'split') openDetail(slug)
      }),
    [hasOneColumn, openDetail],
  )

  // Other rooms lead to a page or one of its rows.
  const request = useUIStore((state) => state.settingsJumpRequest)
  useEffect(() => {
    if (!request) return
    const { settingsPage, clearSettingsJumpRequest } = useUIStore.getState()
    clearSettingsJumpRequest()
    // A page that is shown already isn't left, and somebody may be writing in it.
    if (request.itemId || request.page !== settingsPage) void select(normalizeSettingsPageSlug(request.page), request.itemId)
  }, [request, select])
  useJumpTarget(
    root,
    target,
    useCallback(() => setTarget(null), []),
  )

  const isDetail = page?.kind === 'split' && hasOneColumn && detail.isOpen
  const isList = page?.kind === 'split' && hasOneColumn && !detail.isOpen
  const byKeyboardRef = useRef(false)
  useFocusOnArrival(root, { page: page?.slug ?? null, visit, isList, hasOneColumn, byKeyboardRef })

  useEffect(() => {
    document.documentElement.classList.toggle('mv-settings-fill-window', hasOneColumn)
    return () => document.documentElement.classList.remove('mv-settings-fill-window')
  }, [hasOneColumn])

  const navigation = (
    <SettingsSearch pages={pages} onOpen={(item) => void select(item.page.slug, item.id)}>
      <SettingsNavigation
        pages={pages}
        current={page?.slug ?? null}
        onSelect={async (slug, { detail: clicks }) => {
          byKeyboardRef.current = clicks === 0
          // Some pages have others below them: the entry leads back from there, but not with the second half of a double click.
          if ((await select(slug)) && slug === page?.slug && clicks < 2) setVisit(visit + 1)
        }}
      />
    </SettingsSearch>
  )

  const isNavigation = hasOneColumn && !page && !isMissing
  const goBack = () => {
    if (pageBack) pageBack.go()
    else if (isDetail) detail.close()
    else if (cameFromSettingsPage('home')) history.back()
    else void select('home')
  }
  const Title = page ? 'span' : 'h1'
  const header = (
    <div className="flex h-(--mv-header-height,56px) shrink-0 items-center gap-1 border-b border-border px-2">
      {!isNavigation && (
        <IconButton
          icon="arrow-left"
          label={pageBack?.label ?? t(isDetail ? 'settings.view.actions.back' : 'settings.view.actions.backToSettings')}
          className="size-touch"
          onClick={goBack}
        />
      )}
      {/* A page has a heading of its own. */}
      <Title className="min-w-0 grow truncate px-2 text-ui-header font-semibold">{t('settings.view.home.title')}</Title>
      <CloseButton className="size-touch" onClose={onClose} />
    </div>
  )
  const column = (
    <div className="flex w-36 shrink-0 flex-col border-e border-border bg-sidebar pt-3 sm:w-60">
      <ErrorBoundary>
        <ScrollableOverlay>{navigation}</ScrollableOverlay>
      </ErrorBoundary>
    </div>
  )
  // The page keeps its place among them all: what is typed in it outlives a change of the window's width.
  return (
    <div
      ref={root}
      data-settings-view="true"
      tabIndex={-1}
      className={mergeClassNames('relative flex h-full min-h-0 bg-background outline-none', hasOneColumn && 'flex-col')}
      onClickCapture={dropLostHalf}
    >
      {hasOneColumn ? header : column}
      {page?.kind === 'split' && !isDetail && (
        <div className={hasOneColumn ? 'min-h-0 grow' : 'w-[min(280px,35%)] shrink-0 border-e border-border'}>
          <PageList page={page} onItemSelect={hasOneColumn ? () => openDetail(page.slug) : undefined} />
        </div>
      )}
      {!isList && !isNavigation && (
        <div className="min-h-0 min-w-0 grow">
          <PageBackContext value={hasOneColumn ? setPageBack : null}>
            <PageScrollTrackStart value={hasOneColumn ? 0 : 32}>{page && <PageContent page={page} visit={visit} />}</PageScrollTrackStart>
          </PageBackContext>
          {isMissing && <MissingPage />}
        </div>
      )}
      {isNavigation && <ScrollableOverlay outerClassName="mt-2 min-h-0 grow">{navigation}</ScrollableOverlay>}
      {!hasOneColumn && <CloseButton className="absolute end-2.5 top-2.5 pointer-coarse:size-touch" onClose={onClose} />}
    </div>
  )
}

/** Pages that show only a part of themselves at a time turn to the part that has the row. */
async function bringOntoPage(slug: SettingsPageSlug, itemId: string): Promise<void> {
  const items = await useSettingsPages
    .getState()
    [slug]?.loadItems()
    .catch(() => [])
  items?.find(({ id }) => id === itemId)?.prepare?.()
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
